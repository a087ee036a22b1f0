/**
 * Tells the main process each time the user has left the window alone for a while. What was read at the start came as
 * text, which the browser doesn't clear away while there is memory.
 */
const ALONE_MS = 60_000
const SIGNS_OF_LIFE = ['pointermove', 'pointerdown', 'keydown', 'wheel']

export function followUser(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(() => hostApi.leftAlone(), ALONE_MS)
  }
  for (const type of SIGNS_OF_LIFE) addEventListener(type, wait, { passive: true, capture: true })
  wait()
}
