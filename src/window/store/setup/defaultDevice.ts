/**
 * The GPU that backends run on unless told otherwise, chosen before any of them is there to list its devices. On request a
 * commit also moves every chat preset and every chat backend to it. Part of the set-up store.
 */
import { computed, ref } from 'vue'
import { namesOverlap } from '../../../common/lib/compute/figures.ts'
import { deviceCategories, type DeviceCategory } from '../../../common/types/hardware.ts'
import type { ChatPreset } from '../../../common/types/preset.ts'
import type { BackendServiceName, InferenceDevice } from '../../../common/types/services.ts'
import type { PreferredDevice } from '../../../common/types/settings.ts'
import { useBackendServices } from '../backendServices.ts'
import { backendToService } from '../chat/backends.ts'
import { useTextInference } from '../chat/textInference.ts'
import { usePresets } from '../presets.ts'
import { useProductMode } from '../productMode.ts'

interface PreferredDeviceOption {
  key: string
  label: string
  category: DeviceCategory
  value: PreferredDevice
}

/** By the strongest mark of identity, so that two GPUs of one name stay apart. */
export function preferredDeviceKey(device: PreferredDevice | null): string | null {
  return device && `gpu:${device.uuid ?? device.instanceId ?? device.gpuDeviceId ?? device.name}`
}

export function setUpDefaultDevice() {
  const backends = useBackendServices()
  const presets = usePresets()
  const product = useProductMode()
  const pendingPreferredDevice = ref<PreferredDevice | null>(null)
  const overrideExistingDeviceSelection = ref(false)

  const preferredDeviceOptions = computed(() =>
    (product.hardwareRecommendation?.detectedDevices ?? [])
      .map(({ name, gpuDeviceId, uuid = null, device, category = 'igpu' }): PreferredDeviceOption => {
        const value = { name, gpuDeviceId, uuid, instanceId: device }
        return { key: preferredDeviceKey(value) ?? name, label: name, category, value }
      })
      .toSorted((a, b) => deviceCategories.indexOf(a.category) - deviceCategories.indexOf(b.category)),
  )

  async function initPendingPreferredDevice(): Promise<void> {
    const stored = await hostApi.getLocalSettings().then(
      ({ preferredDevice }) => preferredDevice,
      () => null,
    )
    const isOffered = preferredDeviceOptions.value.some(({ key }) => key === preferredDeviceKey(stored))
    pendingPreferredDevice.value = isOffered ? stored : (preferredDeviceOptions.value[0]?.value ?? null)
  }

  /** Chat settings are kept by preset, or by preset and variant; then those of the preset may hold a device only. */
  function savedBackendOf(name: string): unknown {
    const saved = useTextInference().settingsPerPreset
    return saved[`${name}:${presets.activeVariantName[name]}`]?.backend ?? saved[name]?.backend
  }

  async function overwritePresetDeviceSelections(preferred: PreferredDevice): Promise<void> {
    const chatPresets = presets.presets.filter((preset) => preset.type === 'chat')
    const services = new Set(
      chatPresets.flatMap((preset) => preset.backends.flatMap((backend) => backendToService[backend] ?? [])),
    )
    for (const name of services) {
      const service = backends.find(name)
      if (service?.isSetUp && service.devices.length === 0) {
        await backends
          .detectDevices(name)
          .catch((error: unknown) => console.warn(`The devices of ${name} are unknown:`, error))
      }
    }
    for (const preset of chatPresets) {
      const service = serviceOfPreset(preset, savedBackendOf(preset.name))
      if (!service) continue
      const match = matchDevice(backends.find(service)?.devices ?? [], preferred)
      const uuid = match?.uuid ?? preferred.uuid
      // The UUID alone binds the preset to its device as soon as the backend lists it.
      if (match) presets.saveSettingsForPreset(preset.name, { selectedDeviceId: match.id, selectedDeviceUuid: uuid })
      else if (uuid) presets.saveSettingsForPreset(preset.name, { selectedDeviceUuid: uuid })
    }
    for (const name of services) {
      const match = matchDevice(backends.find(name)?.devices ?? [], preferred)
      if (match && !match.selected) await backends.switchDevice(name, match.id)
    }
  }

  return {
    pendingPreferredDevice,
    overrideExistingDeviceSelection,
    preferredDeviceOptions,
    preferredDeviceKey,
    setPendingPreferredDevice: (device: PreferredDevice) => void (pendingPreferredDevice.value = device),
    initPendingPreferredDevice,
    overwritePresetDeviceSelections,
  }
}

function serviceOfPreset({ backends }: ChatPreset, saved: unknown): BackendServiceName | undefined {
  const chosen = backends.find((backend) => backend === saved) ?? backends.find((backend) => backend !== 'cloud')
  return chosen && backendToService[chosen]
}

/** A backend names devices its own way; its first GPU will do when nothing tells more. */
export function matchDevice(
  devices: readonly InferenceDevice[],
  { uuid, name }: PreferredDevice,
): InferenceDevice | undefined {
  return (
    (uuid ? devices.find((device) => device.uuid === uuid) : undefined) ??
    devices.find((device) => device.name === name) ??
    devices.find((device) => namesOverlap(device.name, name)) ??
    devices.find(({ id }) => id.toUpperCase().includes('GPU')) ??
    devices[0]
  )
}
