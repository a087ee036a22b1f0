/**
 * Who built the machine: on those of one firm the application carries its branding. A wrong answer is only cosmetic, so a
 * probe that fails finds nobody.
 */
import { succeeds } from '../../../../common/lib/succeeds.ts'
import type { OemInfo } from '../../../../common/types/hardware.ts'
import { appLoggerInstance } from '../../../observability/appLogger.ts'
import { spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'
import { OSKIR_COMPANY_NAME } from '../makerData.ts'

interface OemSystem {
  platform: NodeJS.Platform
  /** The output of a PowerShell command. */
  powerShell(command: string): Promise<string>
  hasRegistryKey(key: string): Promise<boolean>
}

const KNOWN_VENDORS = ['oskir', 'asus', 'dell', 'hp', 'lenovo', 'msi', 'samsung', 'dravix']
/** Left by the firm's own software; some of its machines name a reseller, or nobody, as their maker. */
const OSKIR_REGISTRY_KEYS = ['HKLM\\SOFTWARE\\Oskir', `HKLM\\SOFTWARE\\${OSKIR_COMPANY_NAME}`]
const UNKNOWN: OemInfo = { vendor: 'unknown', manufacturer: '', overridden: false }

const thisMachine: OemSystem = {
  platform: process.platform,
  powerShell: (command) => spawnProcessAsync('powershell', ['-NoProfile', '-Command', command], { timeoutMs: 20_000 }),
  // Many times quicker than PowerShell.
  hasRegistryKey: (key) => succeeds(spawnProcessAsync('reg.exe', ['query', key, '/reg:64'], { timeoutMs: 20_000 })),
}

export function createOemDetection({ platform, powerShell, hasRegistryKey }: OemSystem = thisMachine) {
  let detection: Promise<OemInfo> | undefined

  async function probe(): Promise<OemInfo> {
    if (platform !== 'win32') return UNKNOWN
    const manufacturer = await readManufacturer()
    const named = KNOWN_VENDORS.find((vendor) => manufacturer.toLowerCase().includes(vendor))
    const vendor = named ?? ((await hasOskirRegistryHive()) ? 'oskir' : 'unknown')
    appLoggerInstance.info(`OEM: ${vendor} (manufacturer: '${manufacturer}')`, 'oemDetection')
    return { vendor, manufacturer, overridden: false }
  }

  async function readManufacturer(): Promise<string> {
    try {
      return (await powerShell('(Get-CimInstance Win32_ComputerSystem).Manufacturer')).trim()
    } catch (error) {
      appLoggerInstance.warn(`could not read the system manufacturer: ${error}`, 'oemDetection')
      return ''
    }
  }

  async function hasOskirRegistryHive(): Promise<boolean> {
    for (const key of OSKIR_REGISTRY_KEYS) {
      if (await hasRegistryKey(key)) return true
    }
    return false
  }

  /** The hardware is asked once a run; the settings can name another vendor at any time. */
  return async (override?: string | null): Promise<OemInfo> =>
    override ? { vendor: override.toLowerCase(), manufacturer: override, overridden: true } : (detection ??= probe())
}
