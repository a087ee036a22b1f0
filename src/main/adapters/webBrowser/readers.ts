interface Place {
  address: string
  /** Where its text goes on. */
  nextPart: number
}

/**
 * All who read the web share one page. Whoever has a name finds it again where they left it: links, "back" and a picture of the
 * page mean something else on another one.
 */
export function createReaders() {
  /** Where each has been, the latest last. */
  const trails = new Map<string, Place[]>()
  let last: string | undefined

  return {
    /** Where the page has to go first; nothing when it is there, or when this reader takes it as it is. */
    placeOf(reader: string | undefined): Place | undefined {
      return reader === undefined || reader === last ? undefined : trails.get(reader)?.at(-1)
    },
    /** The page was closed: whoever goes on needs it again. */
    leave(): void {
      last = undefined
    },
    /** Forgets the latest address, and tells the one before. */
    stepBack(reader: string): string | undefined {
      const trail = trails.get(reader) ?? []
      if (trail.length < 2) return undefined
      trail.pop()
      return trail.at(-1)?.address
    },
    /** Whoever has led the page to this place. */
    note(reader: string | undefined, place: Place): void {
      last = reader
      if (reader === undefined || place.address === '') return
      const trail = trails.get(reader) ?? []
      if (trail.at(-1)?.address === place.address) trail.pop()
      trail.push(place)
      trails.set(reader, trail)
    },
  }
}
