import { ref, watch, type Ref } from 'vue'

/** The time in milliseconds since 1970, which moves on while it is wanted, for as long as the component lives. */
export function useClock(everyMs: number, isWanted: () => boolean | undefined = () => true): Readonly<Ref<number>> {
  const now = ref(Date.now())
  const tick = () => {
    now.value = Date.now()
  }
  // Without a library: the first view needs it.
  watch(
    isWanted,
    (wanted, _, onCleanup) => {
      if (!wanted) return
      tick()
      const timer = setInterval(tick, everyMs)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
  return now
}

/** Minutes and seconds, as a stopwatch shows them. */
export function stopwatch(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
