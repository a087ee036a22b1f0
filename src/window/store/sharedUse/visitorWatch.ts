/**
 * Notices that a visitor has walked away from a Shared Use station. The browser still counts a page as used after a
 * reload, so this keeps its own record: a station that nobody has touched since its last reset never resets.
 */
interface VisitorWatchOptions {
  /** null: never. */
  resetInSeconds(): number | null
  /** The visitor is there, though nothing moves. */
  isTalking(): boolean
  /** The visitor is being asked whether they are still there. */
  isAsking(): boolean
  onIdle(): void
}

/** In the session's storage, which each reset empties: a page that comes back after a crash still has the visitor's chats. */
const TOUCHED = 'stationTouched'
const CHECK_MS = 1000
/** The page's own load and focus events are over by then. */
const LISTEN_AFTER_MS = 1000
const USER_IDLE_THRESHOLD_MS = 5000
/** Browsers end a longer one at once, and some write a huge number for "never". */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The station has something to reset, also after a reload. */
export function noteVisitor(): void {
  sessionStorage.setItem(TOUCHED, 'yes')
}

/** Answers what ends it. */
export function watchVisitor({ resetInSeconds, isTalking, isAsking, onIdle }: VisitorWatchOptions): () => void {
  const listening = new AbortController()
  let isTouched = sessionStorage.getItem(TOUCHED) !== null
  let movedAt = -Infinity
  let place = ''
  let waiting: ReturnType<typeof setTimeout> | undefined

  const listenLater = setTimeout(() => {
    const { signal } = listening
    const touch = ({ isTrusted }: Event) => {
      if (!isTrusted || isTouched) return
      isTouched = true
      noteVisitor()
    }
    addEventListener('click', touch, { signal, capture: true })
    addEventListener('keydown', touch, { signal, capture: true })
    // To the browser, reading on is no use of the page.
    const scroll = () => {
      movedAt = performance.now()
    }
    addEventListener('wheel', scroll, { signal, passive: true })
    addEventListener('touchmove', scroll, { signal, passive: true })
    addEventListener(
      'mousemove',
      ({ screenX, screenY }) => {
        // The browser reports a mouse that lies still, too, when the page moves below it, as a growing answer does.
        const here = `${screenX} ${screenY}`
        if (here !== place) movedAt = performance.now()
        place = here
      },
      { signal, passive: true },
    )
  }, LISTEN_AFTER_MS)

  function stopWaiting() {
    clearTimeout(waiting)
    waiting = undefined
  }

  const checks = setInterval(() => {
    if (!isTouched) return
    const isMoving = performance.now() - movedAt < USER_IDLE_THRESHOLD_MS
    const isActive = navigator.userActivation.isActive || isMoving || isTalking()
    const seconds = resetInSeconds()
    if (isActive) stopWaiting()
    else if (waiting === undefined && seconds !== null && !isAsking()) {
      const patienceMs = Math.min(seconds * 1000, LONGEST_TIMER_MS)
      waiting = setTimeout(() => {
        waiting = undefined
        onIdle()
      }, patienceMs)
    }
  }, CHECK_MS)

  return () => {
    listening.abort()
    clearTimeout(listenLater)
    clearInterval(checks)
    stopWaiting()
  }
}
