/** Tells the main process each time the user has paused: whatever was scrolled by has left hundreds of megabytes behind. */
const ALONE_MS = 10_000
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
