import { useIntervalFn } from '@vueuse/core'
import { ref, watch, type Ref } from 'vue'

/** The time in milliseconds since 1970, which moves on while it is wanted, for as long as the component lives. */
export function useClock(everyMs: number, isWanted: () => boolean | undefined = () => true): Readonly<Ref<number>> {
  const now = ref(Date.now())
  const tick = () => {
    now.value = Date.now()
  }
  const { pause, resume } = useIntervalFn(tick, everyMs, { immediate: false, immediateCallback: true })
  watch(isWanted, (wanted) => (wanted ? resume() : pause()), { immediate: true })
  return now
}
