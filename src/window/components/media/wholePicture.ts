/** The address under which the browser shows a picture, however large: what doesn't arrive at once is put together here. */
import { computed, onBeforeUnmount, ref, watch } from 'vue'
import { readMedia } from '../../lib/images/readMedia.ts'

export function useWholePicture(url: () => string) {
  const whole = ref<string>()
  /** Who tidies the folder by hand leaves the record: then it is gone. */
  const state = ref<'shown' | 'coming' | 'gone' | 'damaged'>('shown')
  let isLeft = false

  watch(url, forget)
  onBeforeUnmount(() => {
    isLeft = true
    forget()
  })

  function forget(): void {
    if (whole.value) URL.revokeObjectURL(whole.value)
    whole.value = undefined
    state.value = 'shown'
  }

  /** For when the browser has failed to show it. */
  async function putTogether(): Promise<void> {
    const wanted = url()
    if (whole.value || !wanted.startsWith('zmbx-media:')) {
      state.value = 'damaged'
      return
    }
    state.value = 'coming'
    const picture = await readMedia(wanted).catch((error: unknown) => console.warn(`${wanted} can't be shown:`, error))
    if (wanted !== url() || isLeft) return
    if (picture) whole.value = URL.createObjectURL(picture)
    state.value = picture ? 'shown' : 'gone'
  }

  return { source: computed(() => whole.value ?? url()), state, putTogether }
}
