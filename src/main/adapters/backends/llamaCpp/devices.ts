/** The devices that llama.cpp can run on, with the one selected that the user or the automatic choice picked. */
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { InferenceDevice } from '../../../../common/types/services.ts'
import { resolveDefaultDevice } from '../../hardware/defaultDeviceSelection.ts'
import { withSelectedDevice } from '../../hardware/deviceDetection.ts'
import type { BackendHost } from '../apiService.ts'
import { CPU_DEVICE, listDevices, withCpuDevice, type ListedDevice } from './probes.ts'

/**
 * Never fails: when the server can't be asked, the automatic choice and the CPU are offered. `isCertain`: whoever had to
 * answer has done so, and nobody needs to ask again.
 */
export async function detectDevices(
  executable: string,
  service: string,
  host: Pick<BackendHost, 'settings' | 'persistSettings' | 'log'>,
): Promise<{ devices: InferenceDevice[]; isCertain: boolean }> {
  const { settings, log } = host
  const { lastSelectedDevicePerBackend: ids, lastSelectedDeviceUuidPerBackend: uuids } = settings
  const choose = (devices: ListedDevice[], defaultId?: string) => {
    const pickDefault = (choices: ListedDevice[]) => choices.find(({ id }) => id === defaultId) ?? choices[0]
    return withSelectedDevice(withCpuDevice(devices), ids[service], pickDefault, uuids[service])
  }
  try {
    if (!existsSync(executable)) throw new Error(`${executable} not found`)
    const detected = await listDevices(executable, dirname(executable))
    log.info(`detected devices: ${JSON.stringify(detected)}`, service)
    // It was asked, and there is no graphics card: an automatic choice would pass for one.
    if (detected.length === 0) return { devices: [{ ...CPU_DEVICE, selected: true }], isCertain: true }
    const best = await resolveDefaultDevice(detected, service, host)
    return { devices: choose(detected, best), isCertain: best !== undefined }
  } catch (error) {
    log.warn(`Failed to detect devices, using default device: ${error}`, service)
    return { devices: choose([]), isCertain: false }
  }
}
