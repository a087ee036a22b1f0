/** Whether the phone serves as a webcam, through an app that one maker's Windows machines have. Asked only while somebody shows it. */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { useOemBranding } from '../oemBranding.ts'

const POLL_MS = 3000

export const useOskirPhoneWebcam = defineStore('oskirPhoneWebcam', () => {
  const branding = useOemBranding()
  const directActive = ref(false)
  let viewers = 0
  let timer: ReturnType<typeof setInterval> | undefined

  async function refresh(): Promise<void> {
    const isRunning = await hostApi.cameraCapture.isDirectRunning().catch(() => false)
    directActive.value = isRunning && viewers > 0
  }

  async function poll(): Promise<void> {
    await branding.initialize()
    if (!branding.isOskir || (await hostApi.getPlatform()) !== 'win32') return
    await refresh()
    if (viewers > 0) timer ??= setInterval(refresh, POLL_MS)
  }

  return {
    directActive,
    acquire(): void {
      viewers += 1
      if (viewers === 1) void poll()
    },
    release(): void {
      viewers = Math.max(0, viewers - 1)
      if (viewers > 0) return
      clearInterval(timer)
      timer = undefined
      directActive.value = false
    },
  }
})
