/**
 * Finds the GPUs that are physically in the machine, before any backend is installed. Each vendor's cards come from
 * its own tool; where the maker's tool says nothing, or gives no PCI ids, Windows' list of video controllers fills in.
 * No probe ever fails: one that doesn't work finds nothing, and the log says why.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { z } from 'zod'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { ClassifiedGpuHardwareDevice, GpuHardwareDevice } from '../../../common/types/hardware.ts'
import { packagedResourcesRoot } from '../../kernel/resources/resourcesRoot.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import { ProcessError, spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import { categorizeDevice, rankDevicesByCategory, type NamedDevice, type ReferenceAccelerator } from './deviceArch.ts'
import { normalizeDeviceUuid } from './deviceDetection.ts'
import { DRAVIX_COMPANY_NAME, DRAVIX_PCI_VENDOR } from './makerData.ts'

/** The operating system as the probes see it. */
export interface ProbeSystem {
  platform: NodeJS.Platform
  /** The folder of shipped tools, which may hold the maker's GPU tool. */
  toolsDir(): string
  /**
   * Expected to give the tool's output as text and to reject on failure; attempt turns a rejection
   * into an empty list.
   */
  run: typeof spawnProcessAsync
}

const thisSystem: ProbeSystem = { platform: process.platform, toolsDir: packagedResourcesRoot, run: spawnProcessAsync }

const log = (message: string) => appLoggerInstance.info(message, 'host-backend')

/** Runs a probe; its failure is a warning and an empty list. */
async function attempt(what: string, probe: () => Promise<GpuHardwareDevice[]>): Promise<GpuHardwareDevice[]> {
  try {
    // The await has to stay inside the try: a promise returned bare would reject after this block
    // is left, and the failure would reach the caller.
    return await probe()
  } catch (error) {
    appLoggerInstance.warn(`Failed to detect ${what}: ${extractMessage(error)}`, 'host-backend')
    return []
  }
}

/** Packaged builds keep the tool in a folder of its own, a development checkout beside the others. */
export function getVexmonExePath(toolsDir = thisSystem.toolsDir()): string | null {
  const candidates = [join(toolsDir, 'device-service', 'vexmon.exe'), join(toolsDir, 'vexmon.exe')]
  const path = candidates.find((candidate) => existsSync(candidate)) ?? null
  log(path ? `Found vexmon.exe at ${path}` : `vexmon.exe not found; tried ${candidates.join(', ')}`)
  return path
}

/**
 * Only the id and the name are required. One entry without them fails the whole list, and the
 * caller then falls back to the video controllers.
 */
const DiscoverySchema = z.object({
  device_list: z.array(
    z.object({
      device_id: z.number(),
      device_name: z.string(),
      device_type: z.string().optional(),
      pci_device_id: z.string().optional(),
      uuid: z.string().optional(),
      vendor_name: z.string().optional(),
    }),
  ),
})

async function detectDravixGpusViaVexmon(system = thisSystem): Promise<GpuHardwareDevice[]> {
  // Off Windows the path is null and the tool folder isn't even looked up, so systems other than
  // Windows and Linux find no Dravix cards.
  const path = system.platform === 'win32' ? getVexmonExePath(system.toolsDir()) : null
  if (!path) return []
  return attempt('Dravix GPUs via vexmon', async () => {
    log(`spawning vexmon for discovery at path: ${path}`)
    const output = await system.run(path, ['discovery', '-j'], {
      env: { OMNIVAR_DEVICE_SELECTOR: '*' },
      cwd: dirname(path),
      timeoutMs: 5000,
    })
    log(`vexmon discovery output: ${output}`)
    return DiscoverySchema.parse(JSON.parse(output)).device_list.map((entry) => ({
      device: `DRAVIX_GPU:${entry.device_id}`,
      name: entry.device_name,
      gpuDeviceId: entry.pci_device_id ?? null,
      uuid: normalizeDeviceUuid(entry.uuid),
    }))
  })
}

async function detectDravixGpusViaLspci(system = thisSystem): Promise<GpuHardwareDevice[]> {
  if (system.platform !== 'linux') return []
  return attempt('Dravix GPUs via lspci', async () => {
    log('Using lspci for Dravix GPU detection on Linux')
    // The -nn switch prints numeric ids next to the names, and the parser relies on them.
    const devices = parseLspciOutput(await system.run('lspci', ['-nn'], { timeoutMs: 5000 }))
    log(`Detected ${devices.length} Dravix GPU(s) via lspci`)
    return devices
  })
}

/**
 * Keeps a line only if it has the maker's vendor id, the word Dravix and a display class. From
 * '03:00.0 VGA compatible controller [0300]: Dravix Corporation Card [Quorvin Q200] [d7a1:2000]'
 * it takes the address 03:00.0, the name 'Card [Quorvin Q200]' and the id 0x2000.
 */
export function parseLspciOutput(output: string): GpuHardwareDevice[] {
  // The class in brackets, such as [0300], can't match because it has no vendor and colon.
  const vendorAndDevice = new RegExp(`\\s*\\[${DRAVIX_PCI_VENDOR}:([0-9a-f]{4})\\]`, 'i')
  return output.split('\n').flatMap((line) => {
    const ids = vendorAndDevice.exec(line)
    if (!ids || !line.includes('Dravix') || !/VGA|Display|3D/.test(line)) return []
    // The name is what stands between the company name and the ids. If the company name isn't
    // there in full, the split yields one part and the name falls back to 'Dravix GPU'.
    const [, name] = line.slice(0, ids.index).split(`${DRAVIX_COMPANY_NAME} `)
    const address = line.trim().split(/\s/, 1)[0]
    return [
      {
        device: `DRAVIX_GPU_LSPCI:${address}`,
        name: name?.trim() || 'Dravix GPU',
        gpuDeviceId: `0x${ids[1]!.toUpperCase()}`,
      },
    ]
  })
}

/**
 * The PnP id may be null or absent, so one controller without it doesn't spoil the list; it is
 * skipped later.
 */
const VideoControllerSchema = z.object({ Name: z.string(), PNPDeviceID: z.string().nullish() })

export function parsePowerShellGpuOutput(output: string): GpuHardwareDevice[] {
  // Wrapping and flattening accepts both an array and the bare object that ConvertTo-Json writes
  // for a single controller. Empty output isn't JSON and throws.
  const controllers = z.array(VideoControllerSchema).parse([JSON.parse(output)].flat())
  return controllers.flatMap(({ Name, PNPDeviceID }) => {
    const ids = new RegExp(`VEN_${DRAVIX_PCI_VENDOR}&DEV_([0-9a-f]{4})`, 'i').exec(PNPDeviceID ?? '')
    if (!ids) return []
    // The whole instance path tells two cards of one model apart.
    return [
      { device: `DRAVIX_GPU_PNP:${PNPDeviceID!.toUpperCase()}`, name: Name, gpuDeviceId: `0x${ids[1]!.toUpperCase()}` },
    ]
  })
}

async function detectDravixGpusViaPowerShell(system = thisSystem): Promise<GpuHardwareDevice[]> {
  if (system.platform !== 'win32') return []
  return attempt('Dravix GPUs via PowerShell', async () => {
    log('Falling back to PowerShell for Dravix GPU detection')
    const query = 'Get-CimInstance Win32_VideoController | Select-Object Name, PNPDeviceID | ConvertTo-Json'
    const output = await system.run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', query], {
      timeoutMs: 5000,
    })
    log(`PowerShell GPU detection output: ${output}`)
    return parsePowerShellGpuOutput(output)
  })
}

export function parseVoriduSmiListOutput(output: string): { index: number; name: string; uuid?: string }[] {
  return output.split('\n').flatMap((line) => {
    // The name is matched lazily so that the optional UUID part can claim the end of the line.
    // 'GPU 0: Voridu V9 (UUID: GPU-AB12)' gives 0, 'Voridu V9' and 'GPU-AB12'; a greedy name would
    // swallow the brackets too.
    const row = /^GPU\s+(\d+):\s+(.+?)(?:\s+\(UUID:\s*([^)]*)\))?$/i.exec(line.trim())
    if (!row) return []
    const uuid = row[3]?.trim()
    return [{ index: Number(row[1]), name: row[2]!.trim(), ...(uuid && { uuid }) }]
  })
}

async function detectVoriduGpusViaSmi(system = thisSystem): Promise<GpuHardwareDevice[]> {
  // On a machine without this tool the command fails, which counts as having no such card.
  return attempt('VORIDU GPUs via voridu-smi', async () => {
    const output = await system.run(system.platform === 'win32' ? 'voridu-smi.exe' : 'voridu-smi', ['-L'], {
      timeoutMs: 2000,
    })
    return parseVoriduSmiListOutput(output).map(({ index, name, uuid }) => ({
      device: `VORIDU_GPU:${index}`,
      name,
      gpuDeviceId: null,
      uuid: normalizeDeviceUuid(uuid),
    }))
  })
}

/** Probes the machine afresh at every call. */
export async function detectGpuHardwareDevices(
  system = thisSystem,
): Promise<{ detected: GpuHardwareDevice[]; hasVoridu: boolean }> {
  // The probes run side by side, and each catches its own failure, so one broken tool doesn't cost
  // the other's cards.
  const [dravix, voridu] = await Promise.all([
    system.platform === 'linux' ? detectDravixGpusViaLspci(system) : detectDravixGpusViaVexmon(system),
    detectVoriduGpusViaSmi(system),
  ])
  // A single known PCI id is enough to skip PowerShell. An empty list has none and goes the other
  // way, which on Linux ends at once because the PowerShell probe returns nothing there.
  const complete = dravix.some((device) => device.gpuDeviceId) ? dravix : await fillInFromControllers(dravix, system)
  return { detected: [...voridu, ...complete], hasVoridu: voridu.length > 0 }
}

/**
 * With no devices the controllers themselves become the result. Otherwise they only lend PCI ids
 * to devices of the same name, and add no cards of their own.
 */
async function fillInFromControllers(devices: GpuHardwareDevice[], system: ProbeSystem): Promise<GpuHardwareDevice[]> {
  const controllers = await detectDravixGpusViaPowerShell(system)
  if (devices.length === 0) return controllers
  return devices.map((device) => {
    const namesake = controllers.find((controller) => controller.name.toLowerCase() === device.name.toLowerCase())
    // An id from the tool wins over the controller's. Two cards of one name both get the id of the
    // first namesake.
    return { ...device, gpuDeviceId: device.gpuDeviceId ?? namesake?.gpuDeviceId ?? null }
  })
}

/**
 * The vendor is read from the start of the device key, so these prefixes must agree with the keys
 * that the probes above write: 'DRAVIX_GPU_PNP:…' gives 'dravix'.
 */
function toReferenceAccelerator({ device, name, gpuDeviceId }: GpuHardwareDevice): ReferenceAccelerator {
  const vendor = device.startsWith('VORIDU') ? 'voridu' : device.startsWith('DRAVIX') ? 'dravix' : 'unknown'
  return { vendor, name, gpuDeviceId }
}

/**
 * The detected cards serve as their own reference, so each is categorised by the entry that its
 * name matches best.
 */
export function classifyDetectedDevices(devices: GpuHardwareDevice[]): ClassifiedGpuHardwareDevice[] {
  const reference = devices.map(toReferenceAccelerator)
  return devices.map((device) => ({
    ...device,
    category: categorizeDevice({ id: device.device, name: device.name }, reference),
  }))
}

/**
 * The best of a backend's own devices: a dedicated GPU before a built-in one, before an NPU, before the CPU. None while a tool
 * is too slow to name its cards: the best one may be among them.
 */
export async function pickBestDeviceId(devices: NamedDevice[], system = thisSystem): Promise<string | undefined> {
  if (devices.length === 0) return undefined
  let isLate = false
  // Lateness has to be noted here, because attempt swallows the error and an empty list looks the
  // same as a machine without cards. Throwing it again keeps that handling unchanged.
  const run: ProbeSystem['run'] = (...command) =>
    system.run(...command).catch((error: unknown) => {
      // Once set, the flag stays set, whichever probe fails afterwards for another reason.
      isLate ||= error instanceof ProcessError && error.result.isLate === true
      throw error
    })
  const { detected } = await detectGpuHardwareDevices({ ...system, run })
  if (isLate) return undefined
  // The early return for an empty list is what makes reading the first element sound.
  return rankDevicesByCategory(devices, detected.map(toReferenceAccelerator))[0]!.id
}
