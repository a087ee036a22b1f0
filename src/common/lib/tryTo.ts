/** What the work gives; nothing when it fails. */
export function tryTo<Answer>(work: () => Answer): Answer | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}
