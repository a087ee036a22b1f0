import { onScopeDispose, ref, watch, type Ref } from 'vue'

/** The time in milliseconds since 1970, which moves on while it is wanted, for as long as the component lives. */
export function useClock(everyMs: number, isWanted: () => boolean | undefined = () => true): Readonly<Ref<number>> {
  const now = ref(Date.now())
  let timer: ReturnType<typeof setInterval> | undefined

  function tick(): void {
    now.value = Date.now()
  }

  watch(
    isWanted,
    (wanted) => {
      clearInterval(timer)
      if (!wanted) return
      tick()
      timer = setInterval(tick, everyMs)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearInterval(timer))
  return now
}
