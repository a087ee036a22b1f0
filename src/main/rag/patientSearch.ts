/**
 * The one embedding server has one model at a time, and it ends when a picture begins. So a search that fails is made once
 * more, after those that need another model: of chats and of agents alike.
 */
export type SearchPatiently = ReturnType<typeof createPatientSearch>

export function createPatientSearch() {
  /** With the embedding model that each needs. */
  const running = new Map<Promise<unknown>, string>()

  function once<Found>(embeddingModel: string, search: () => Promise<Found>): Promise<Found> {
    const searching = search()
    running.set(searching, embeddingModel)
    return searching.finally(() => running.delete(searching))
  }

  return <Found>(embeddingModel: string, search: () => Promise<Found>, signal?: AbortSignal): Promise<Found> =>
    once(embeddingModel, search).catch(async (error: unknown) => {
      const others = [...running].filter(([, model]) => model !== embeddingModel)
      await Promise.allSettled(others.map(([searching]) => searching))
      if (signal?.aborted) throw error
      return once(embeddingModel, search)
    })
}
