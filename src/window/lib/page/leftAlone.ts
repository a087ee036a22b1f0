/**
 * Tells the main process each time the user has paused for a while: whatever was scrolled by has left hundreds of megabytes
 * behind. The window may stand still for a moment then, so it isn't done at each short pause.
 */
const ALONE_MS = 30_000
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
