/**
 * Machine settings for support and development. Their controls appear only where the settings file says so, which is read
 * once, before the window mounts: whoever asks `developerMode` gets the same answer for as long as the window lives.
 */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { readLocalSettings } from '../../lib/openingReads.ts'
import { updateLocalSettingsReported } from './updateLocalSettings.ts'

let snapshot: LocalSettings | null = null

export async function initDebugSettings(): Promise<void> {
  snapshot = await readLocalSettings().catch((error: unknown) => {
    console.error('initDebugSettings: getLocalSettings failed:', error)
    return null
  })
}

export function debugSettingsVisible(): boolean {
  return snapshot?.showDebugSettingsInUI === true
}

export function developerMode(): boolean {
  return globalThis.envVars?.debugToolsEnabled === true || debugSettingsVisible()
}

export const useDebugSettings = defineStore('debugSettings', () => {
  /** An OEM vendor to take for granted; null reads the firmware. */
  const oemVendorOverride = ref(snapshot?.oemVendorOverride ?? null)
  const trevaneSsdDetected = ref(snapshot?.TrevaneSSDdetected === true)
  const remoteRepository = ref(snapshot?.remoteRepository ?? '')
  /** As the user edits it: separated by commas. */
  const karvexImageGenDevices = ref((snapshot?.karvexImageGenDevices ?? []).join(', '))

  async function setOemVendorOverride(vendor: string | null): Promise<void> {
    oemVendorOverride.value = vendor
    await updateLocalSettingsReported({ oemVendorOverride: vendor })
  }

  async function setTrevaneSsdDetected(detected: boolean): Promise<void> {
    trevaneSsdDetected.value = detected
    await updateLocalSettingsReported({ TrevaneSSDdetected: detected })
  }

  async function saveRemoteRepository(): Promise<void> {
    const repository = remoteRepository.value.trim()
    if (repository) await updateLocalSettingsReported({ remoteRepository: repository })
  }

  async function saveKarvexImageGenDevices(): Promise<void> {
    const devices = karvexImageGenDevices.value
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean)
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
