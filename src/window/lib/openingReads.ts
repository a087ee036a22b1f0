/**
 * While the window opens, several stores read the same files of the main process, and the window waits for each of them.
 * They share one answer then. Whoever asks later learns what holds by then.
 */
let isOpening = false
let opened = Promise.withResolvers<void>()
opened.resolve()

export function setOpening(opening: boolean): void {
  isOpening = opening
  if (opening) opened = Promise.withResolvers()
  else opened.resolve()
}

/** Its stores have their data then. */
export function whenOpen(): Promise<void> {
  return opened.promise
}

function shared<Answer>(read: () => Promise<Answer>): () => Promise<Answer> {
  let first: Promise<Answer> | undefined
  return () => (isOpening ? (first ??= read()) : read())
}

export const readLocalSettings = shared(() => hostApi.getLocalSettings())
export const readPreferences = shared(() => hostApi.preferences.read())
