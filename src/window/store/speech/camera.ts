/**
 * The camera that the user has chosen, open from its choice until it is stopped. One that opens only after the stop is closed
 * at once.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { whyNoDevice } from '../../lib/speech/whyNoDevice.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'

interface CameraDevice {
  deviceId: string
  label: string
}

export const useCameraStore = defineStore('camera', () => {
  const devices = shallowRef<CameraDevice[]>([])
  const selectedDeviceId = ref<string | null>(null)
  persistPick('camera', { selectedDeviceId })
  const stream = shallowRef<MediaStream | null>(null)
  const error = ref<string | null>(null)
  // A count and not a flag, because attempts can overlap: with two under way, the end of the first
  // leaves 1, and isLoading stays true.
  const busy = ref(0)
  /** Changes with every stop. */
  let wanted = {}

  // Never rejects: a failure ends up in error, so callers go on after it and must check for
  // themselves what they got.
  async function attempt(work: () => Promise<void>, otherwise: string): Promise<void> {
    busy.value += 1
    error.value = null
    try {
      await work()
    } catch (failure) {
      console.error(`${otherwise}:`, failure)
      error.value = whyNoDevice(failure) ?? otherwise
    } finally {
      busy.value -= 1
    }
  }

  const getDevices = () =>
    attempt(async () => {
      // Without it the system may hide their names.
      end(await navigator.mediaDevices.getUserMedia({ video: true }))
      const inputs = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'videoinput')
      devices.value = inputs.map(({ deviceId, label }, index) => ({
        deviceId,
        label: label || t('CAMERA_NUMBER', { number: index + 1 }),
      }))
    }, t('CAMERA_LIST_FAILED'))

  // The stop comes first, as it replaces wanted and so outdates any opening still under way. Only
  // then is wanted remembered; taken before the stop, it would never match and every stream would
  // be closed.
  async function selectDevice(deviceId: string): Promise<void> {
    stopCamera()
    selectedDeviceId.value = deviceId
    const opening = wanted
    await attempt(async () => {
      const opened = await navigator.mediaDevices.getUserMedia({ video: { deviceId: { exact: deviceId } } })
      if (opening !== wanted) return end(opened)
      stream.value = opened
      // Unplugged: its last picture would stay.
      opened.getVideoTracks()[0]?.addEventListener('ended', () => stream.value === opened && stopCamera())
    }, t('CAMERA_START_FAILED'))
  }

  // Steps through the list in a circle: of three cameras, index 2 is followed by (2 + 1) % 3 = 0.
  // A chosen camera that is no longer listed gives -1, and so the first. A stop or another choice
  // while the list loads ends it.
  async function selectNextDevice(): Promise<void> {
    const opening = wanted
    await getDevices()
    const { length } = devices.value
    if (length === 0 || opening !== wanted) return
    const at = devices.value.findIndex(({ deviceId }) => deviceId === selectedDeviceId.value)
    await selectDevice(devices.value[(at + 1) % length]!.deviceId)
  }

  // A new object equals no earlier one, so each opening that began before can tell it is outdated.
  // Stopping a track this way fires no ended event, so the listener in selectDevice is not set
  // off.
  function stopCamera(): void {
    wanted = {}
    if (stream.value) end(stream.value)
    stream.value = null
  }

  /** The picture that the element shows, as a PNG file; nothing, with a reason in `error`, when there is none. */
  async function captureImage(video: HTMLVideoElement): Promise<File | undefined> {
    const { videoWidth: width, videoHeight: height } = video
    if (!stream.value) error.value = t('CAMERA_NOT_ACTIVE')
    else if (width === 0 || height === 0) error.value = t('CAMERA_NOT_READY')
    else {
      // The canvas takes the size of the video's own picture, not the size at which the element is
      // shown.
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      canvas.getContext('2d')?.drawImage(video, 0, 0)
      // toBlob calls back with null when it can't make a picture, which ends in the error below.
      const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
      if (picture) return new File([picture], 'camera-capture.png', { type: 'image/png' })
      error.value = t('CAMERA_CAPTURE_FAILED')
    }
    return undefined
  }

  return {
    devices,
    selectedDeviceId,
    stream,
    error,
    isLoading: computed(() => busy.value > 0),
    isActive: computed(() => stream.value !== null),
    getDevices,
    selectDevice,
    selectNextDevice,
    stopCamera,
    captureImage,
    clearError: () => void (error.value = null),
  }
})

function end(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}
