/** The machine settings that the controls for support and development change. */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { debugSettingsVisible, settingsAtStart } from './debugSettings.ts'
import { updateLocalSettingsReported } from './updateLocalSettings.ts'

/**
 * The refs start from the settings read at the start and are what the controls show afterwards.
 * Create this store only once `initDebugSettings` has finished: before that, or after a failed
 * read, the snapshot is null and the fields start from their defaults.
 */
export const useDebugSettings = defineStore('debugSettings', () => {
  const snapshot = settingsAtStart()
  /** An OEM vendor to take for granted; null reads the firmware. */
  const oemVendorOverride = ref(snapshot?.oemVendorOverride ?? null)
  const trevaneSsdDetected = ref(snapshot?.TrevaneSSDdetected === true)
  const remoteRepository = ref(snapshot?.remoteRepository ?? '')
  /** The devices as the user edits them: separated by commas. */
  const karvexImageGenDevices = ref((snapshot?.karvexImageGenDevices ?? []).join(', '))

  // The ref changes before the write is awaited, so the control shows the choice at once. Null is
  // written too, not skipped.
  async function setOemVendorOverride(vendor: string | null): Promise<void> {
    oemVendorOverride.value = vendor
    await updateLocalSettingsReported({ oemVendorOverride: vendor })
  }

  async function setTrevaneSsdDetected(detected: boolean): Promise<void> {
    trevaneSsdDetected.value = detected
    await updateLocalSettingsReported({ TrevaneSSDdetected: detected })
  }

  // A blank field writes nothing, so the stored repository stays. Trimming affects only what is
  // written, not the text in the field.
  async function saveRemoteRepository(): Promise<void> {
    const repository = remoteRepository.value.trim()
    if (repository) await updateLocalSettingsReported({ remoteRepository: repository })
  }

  async function saveKarvexImageGenDevices(): Promise<void> {
    // "a, ,b," splits into four pieces, of which "a" and "b" remain.
    const devices = karvexImageGenDevices.value
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean)
    // Clearing the field doesn't clear the setting: an empty list isn't written.
    if (devices.length > 0) await updateLocalSettingsReported({ karvexImageGenDevices: devices })
  }

  return {
    visible: debugSettingsVisible(),
    oemVendorOverride,
    trevaneSsdDetected,
    remoteRepository,
    karvexImageGenDevices,
    setOemVendorOverride,
    setTrevaneSsdDetected,
    saveRemoteRepository,
    saveKarvexImageGenDevices,
  }
})
