/** What an installed llama-server tells about itself: its build and the devices it can use. */
import type { BackendVersionWire } from '../../../../common/types/services.ts'
import type { Log } from '../../../observability/log.ts'
import { runCommand } from '../../install/processes/osProcessHelper.ts'

const LLAMACPP_CPU_DEVICE_ID = 'cpu'
export const CPU_DEVICE = { id: LLAMACPP_CPU_DEVICE_ID, name: 'CPU' }

export interface ListedDevice {
  id: string
  name: string
}

/** The release tag of the build, in the form in which releases are named. */
export function parseLlamaCppBuildNumber(output: string): string | undefined {
  // The current form first: its leading version number is no build.
  const build = /\(\s*build\s+(\d+)/.exec(output) ?? /version:\s*(\d+)\s*\(/.exec(output)
  return build ? `b${build[1]}` : undefined
}

/** Builds write the list to one output stream or the other, with log lines around it. */
export function parseDeviceList(output: string): ListedDevice[] {
  const lines = output
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const header = lines.findIndex((line) => line.startsWith('Available devices:'))
  if (header < 0) return []
  return lines.slice(header + 1).flatMap((line) => {
    const colon = line.indexOf(':')
    const description = line.slice(colon + 1).trim()
    const memory = description.lastIndexOf('(')
    // Only device rows end with an account of their memory.
    if (colon < 1 || memory < 1 || !/MiB|GiB|free/.test(description.slice(memory))) return []
    const id = line.slice(0, colon).trim()
    return [{ id: /^[a-z]+(\d+)$/i.exec(id)?.[1] ?? id, name: description.slice(0, memory).trim() }]
  })
}

export function isCpuDevice({ id, name }: ListedDevice): boolean {
  return id.toLowerCase() === 'cpu' || name.toUpperCase() === 'CPU'
}

/** llama-server doesn't list the CPU, but it can be chosen all the same. */
export function withCpuDevice(devices: ListedDevice[]): ListedDevice[] {
  const cpu = devices.findIndex(isCpuDevice)
  if (cpu >= 0) return devices.with(cpu, { ...devices[cpu]!, id: LLAMACPP_CPU_DEVICE_ID })
  return [...(devices.length > 0 ? devices : [{ id: '0', name: 'Auto select device' }]), CPU_DEVICE]
}

/** A freshly downloaded build can take long to answer: the system checks every new program at its first run. */
const ANSWER_MS = 30_000

export async function probeInstalledVersion(
  executable: string,
  folder: string,
  log: Log,
  source: string,
): Promise<BackendVersionWire | undefined> {
  try {
    const output = await runAndRead(executable, '--version', folder)
    const version = parseLlamaCppBuildNumber(output)
    log.info(`probeInstalledVersionInDir: ${output.trim()}, ${version}`, source)
    return version ? { version } : undefined
  } catch (error) {
    log.warn(`probeInstalledVersionInDir failed: ${error}`, source)
    return undefined
  }
}

export async function listDevices(executable: string, folder: string): Promise<ListedDevice[]> {
  return parseDeviceList(await runAndRead(executable, '--list-devices', folder))
}

async function runAndRead(executable: string, flag: string, cwd: string): Promise<string> {
  const { stdout, stderr } = await runCommand(executable, [flag], { cwd, timeoutMs: ANSWER_MS })
  return `${stdout}\n${stderr}`
}
