/** Tells the main process each time the user has left the window alone for a while. */
import { useIdle } from '@vueuse/core'
import { watch } from 'vue'

const ALONE_MS = 60_000

export function followUser(): void {
  const { idle } = useIdle(ALONE_MS)
  // What was read at the start came as text, which the browser doesn't clear away while there is memory.
  watch(idle, (isAlone) => isAlone && hostApi.leftAlone())
}
