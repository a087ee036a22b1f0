/**
 * While the window opens, several stores read the same files of the main process, and the window waits for each of them.
 * They share one answer then. Whoever asks later learns what holds by then.
 */
let isOpening = false

export function setOpening(opening: boolean): void {
  isOpening = opening
}

function shared<Answer>(read: () => Promise<Answer>): () => Promise<Answer> {
  let first: Promise<Answer> | undefined
  return () => (isOpening ? (first ??= read()) : read())
}

export const readLocalSettings = shared(() => hostApi.getLocalSettings())
export const readPreferences = shared(() => hostApi.preferences.read())
