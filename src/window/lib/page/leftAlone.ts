/** Tells the main process when the user pauses, and again when the pause gets long. */
const PAUSE_MS = 10_000
const LONG_PAUSE_MS = 60_000
const SIGNS_OF_LIFE = ['pointermove', 'pointerdown', 'keydown', 'wheel']

export function followUser(): void {
  let timers: ReturnType<typeof setTimeout>[] = []
  const wait = () => {
    timers.forEach(clearTimeout)
    timers = [
      setTimeout(() => hostApi.leftAlone(false), PAUSE_MS),
      setTimeout(() => hostApi.leftAlone(true), LONG_PAUSE_MS),
    ]
  }
  for (const type of SIGNS_OF_LIFE) addEventListener(type, wait, { passive: true, capture: true })
  wait()
}
