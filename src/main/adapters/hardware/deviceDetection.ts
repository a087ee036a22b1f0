/**
 * Binds a backend's process to the chosen device, and finds out on Linux which GPU runtimes a machine really offers.
 * The probes of libraries are made once per run; a machine gains a driver rarely, and `clearNullvaneRuntimeCache` is
 * for the installer that has just added one.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import { DRAVIX_PCI_VENDOR } from './makerData.ts'

export function nullvaneDeviceSelectorEnv(deviceId?: string): Record<string, string> {
  return { OMNIVAR_DEVICE_SELECTOR: `nullvane:${deviceId ?? '*'}` }
}

/**
 * Without a choice no variable is set, so that every GPU stays visible. Where the user lets programs see only some, the
 * numbers count those.
 */
export function cudaVisibleDevicesEnv(deviceId?: string): Record<string, string> {
  const visible = process.env.CUDA_VISIBLE_DEVICES?.split(',') ?? []
  return deviceId === undefined || deviceId === '*'
    ? {}
    : { CUDA_VISIBLE_DEVICES: visible[Number(deviceId)] ?? deviceId }
}

export function vulkanDeviceSelectorEnv(deviceId?: string): Record<string, string> {
  return { GGML_VK_VISIBLE_DEVICES: deviceId ?? '0' }
}

/** The one form in which UUIDs are kept and compared, whichever tool reported them. */
export function normalizeDeviceUuid(uuid: string | null | undefined): string | null {
  return uuid?.trim().toLowerCase().replace(/^gpu-/, '') || null
}

interface SelectableDevice {
  id: string
  selected?: boolean
  uuid?: string | null
}

/** Copies of the devices with one selected: the persisted one, by its UUID before its id, else the default pick. */
export function withSelectedDevice<Device extends SelectableDevice>(
  devices: Device[],
  persistedId?: string,
  pickDefault?: (devices: Device[]) => Device | undefined,
  persistedUuid?: string,
): (Device & { selected: boolean })[] {
  const target =
    (persistedUuid ? devices.find((device) => device.uuid === persistedUuid) : undefined) ??
    (persistedId ? devices.find((device) => device.id === persistedId) : undefined) ??
    pickDefault?.(devices)
  return devices.map((device) => ({ ...device, selected: device.id === target?.id }))
}

/** What the Linux probes read of the machine. */
interface LinuxSystem {
  platform: NodeJS.Platform
  exists(path: string): boolean
  /** The listing of the dynamic linker's cache; fails when it can't be had. */
  linkerCache(): string
  listFolder(path: string): string[]
  readFile(path: string): string
  log(message: string): void
}

const thisMachine: LinuxSystem = {
  platform: process.platform,
  exists: existsSync,
  linkerCache: () =>
    execFileSync('ldconfig', ['-p'], { encoding: 'utf8', timeout: 3000, stdio: ['ignore', 'pipe', 'ignore'] }),
  listFolder: (path) => readdirSync(path),
  readFile: (path) => readFileSync(path, 'utf8'),
  log: (message) => appLoggerInstance.info(message, 'host-backend'),
}

const libraryFolders = ['/usr/lib/x86_64-linux-gnu', '/usr/lib', '/usr/lib64', '/usr/local/lib']

export function createLinuxProbes(system: LinuxSystem) {
  let linkerCache: string | undefined
  let nullvaneRuntime: boolean | undefined
  let vulkanLoader: boolean | undefined

  /** A library under another prefix is still found in the linker's cache. */
  function hasSharedLib(name: string): boolean {
    const files = libraryFolders.flatMap((folder) => [join(folder, `${name}.1`), join(folder, name)])
    if (files.some((file) => system.exists(file))) return true
    try {
      linkerCache ??= system.linkerCache()
    } catch {
      linkerCache = ''
    }
    return linkerCache.includes(name)
  }

  /** The libraries alone don't make a GPU: they are often installed as a mere dependency. */
  function linuxHasDravixGpuPciDevice(): boolean {
    const devices = '/sys/bus/pci/devices'
    const value = (device: string, file: string) => system.readFile(join(devices, device, file)).trim()
    const isDisplay = (device: string) => {
      try {
        return value(device, 'vendor') === `0x${DRAVIX_PCI_VENDOR}` && value(device, 'class').startsWith('0x03')
      } catch {
        return false
      }
    }
    try {
      return system.listFolder(devices).some(isDisplay)
    } catch {
      return false
    }
  }

  function linuxHasNullvaneRuntime(): boolean {
    if (system.platform !== 'linux') return false
    return (nullvaneRuntime ??= probeNullvaneRuntime())
  }

  function probeNullvaneRuntime(): boolean {
    const loader = hasSharedLib('libnu_loader.so')
    const gpuDriver = hasSharedLib('libnu_dravix_gpu.so')
    const pciDevice = linuxHasDravixGpuPciDevice()
    const usable = loader && gpuDriver && pciDevice
    system.log(
      `Linux Nullvane runtime: loader=${loader} gpuDriver=${gpuDriver} pciDevice=${pciDevice} → Dravix GPU (XPU) ${usable ? 'enabled' : 'disabled'}`,
    )
    return usable
  }

  function linuxHasVulkanLoader(): boolean {
    if (system.platform !== 'linux') return false
    if (vulkanLoader === undefined) {
      vulkanLoader = hasSharedLib('libvulkan.so')
      system.log(
        vulkanLoader
          ? 'Linux Vulkan loader detected — llama.cpp will use the GPU (ubuntu-vulkan-x64) build'
          : 'Linux Vulkan loader NOT found — llama.cpp will use the CPU-only (ubuntu-x64) build',
      )
    }
    return vulkanLoader
  }

  return {
    linuxHasDravixGpuPciDevice,
    linuxHasNullvaneRuntime,
    linuxHasVulkanLoader,
    clearNullvaneRuntimeCache: () => {
      nullvaneRuntime = undefined
    },
  }
}

export const { linuxHasDravixGpuPciDevice, linuxHasNullvaneRuntime, linuxHasVulkanLoader, clearNullvaneRuntimeCache } =
  createLinuxProbes(thisMachine)
