/**
 * Decides which of its own devices a backend uses while the user hasn't chosen one, and keeps the decision in the
 * machine settings, so that a later change of the hardware probe doesn't move a backend to another card.
 */
import type { LocalSettings, PreferredDevice } from '../../../common/types/settings.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import { bestNameMatch } from './deviceArch.ts'
import { pickBestDeviceId } from './hardwareDiscovery.ts'

interface DetectedDevice {
  id: string
  name: string
  uuid?: string | null
  /** "0x" and four hexadecimal digits; tells models apart, not two cards of one model. */
  pciId?: string | null
}

interface DeviceChoices {
  settings: Pick<LocalSettings, 'lastSelectedDevicePerBackend' | 'lastSelectedDeviceUuidPerBackend' | 'preferredDevice'>
  persistSettings(): void
}

/**
 * The device id kept under the key, even when its device has gone; else the wizard's preferred GPU, else the best by
 * the automatic ranking, which is then kept with its UUID.
 */
export async function resolveDefaultDevice(
  devices: DetectedDevice[],
  key: string,
  { settings, persistSettings }: DeviceChoices,
  pickBest = pickBestDeviceId,
): Promise<string | undefined> {
  const { lastSelectedDevicePerBackend: ids, lastSelectedDeviceUuidPerBackend: uuids, preferredDevice } = settings
  const persisted = ids[key]
  if (persisted !== undefined) {
    const uuid = uuids[key]
    return (uuid ? devices.find((device) => device.uuid === uuid)?.id : undefined) ?? persisted
  }
  if (devices.length === 0) return undefined

  const wished = preferredDevice ? findPreferred(devices, preferredDevice) : undefined
  const id = wished?.device.id ?? (await pickBest(devices))
  if (id === undefined) return undefined
  ids[key] = id
  const uuid = devices.find((device) => device.id === id)?.uuid
  if (uuid) uuids[key] = uuid
  else delete uuids[key]
  persistSettings()
  appLoggerInstance.info(
    `Selected default device '${id}' for '${key}' (${wished?.label ?? 'auto-ranked'}, no prior selection)`,
    'host-backend',
  )
  return id
}

function findPreferred(devices: DetectedDevice[], { uuid, gpuDeviceId, name }: PreferredDevice) {
  const found: [string, DetectedDevice | undefined][] = [
    ['wizard preference (uuid)', uuid ? devices.find((device) => device.uuid === uuid) : undefined],
    ['wizard preference (pci)', gpuDeviceId ? devices.find((device) => device.pciId === gpuDeviceId) : undefined],
    ['wizard preference (name)', bestNameMatch(name, devices)],
  ]
  const [label, device] = found.find(([, match]) => match) ?? []
  return device && { label, device }
}
