/**
 * The devices that the model server can run on. The maker's toolkit knows their full names; where it isn't there, the
 * server itself lists them.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type { InferenceDevice } from '../../../../common/types/services.ts'
import type { Log } from '../../../observability/log.ts'
import { resolveDefaultDevice } from '../../hardware/defaultDeviceSelection.ts'
import { findFreePort } from '../../install/freePort.ts'
import { modelServer } from '../../install/outsideAddresses.ts'
import { runCommand, spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'
import { spawnBackend } from '../../install/processes/ownedProcesses.ts'
import { terminateProcessTree } from '../../install/processes/processLifecycle.ts'
import { venvInterpreterPath } from '../../install/python/venv.ts'
import { selectOnly, type BackendHost } from '../apiService.ts'
import { ServerOutput } from '../llamaCpp/serverOutput.ts'
import { detectionEnvironment, inPlaceOfInherited } from './environment.ts'

export const AUTO_DEVICE: InferenceDevice = { id: 'AUTO', name: 'Auto select device', selected: true }
const NAMES: Record<string, string> = { CPU: 'CPU', GPU: 'GPU (Dravix)', NPU: 'NPU (Dravix)' }
const PROCESSING_ACCELERATOR = 'Processing accelerators [1200]'

interface KarvexDevice {
  id: string
  name: string
}

interface DeviceDetection {
  service: string
  serviceFolder: string
  executable: string
  tree: string
  serverEnvironment(): Promise<NodeJS.ProcessEnv>
  log: Log
}

/** Fails when neither way finds any. */
export async function findDevices(detection: DeviceDetection): Promise<KarvexDevice[]> {
  const { log, service } = detection
  const named = await askToolkit(detection).catch((error) =>
    log.warn(`Python-based device detection failed: ${error}. Falling back to KSRV detection.`, service),
  )
  const devices = named || (await askServer(detection)).map((id) => ({ id, name: NAMES[id] ?? id }))
  if (process.platform === 'linux' && !devices.some(({ id }) => isDevice(id, 'NPU'))) await warnOfSilentNpu(detection)
  return devices
}

/** `GPU` is also `GPU.0`. */
function isDevice(id: string, kind: string): boolean {
  return id === kind || id.startsWith(`${kind}.`)
}

export function selectDevice(
  devices: KarvexDevice[],
  stored: string | undefined,
  priorities: string[],
): InferenceDevice[] {
  const list = [AUTO_DEVICE, ...devices.map(({ id, name }) => ({ id, name, selected: false }))]
  const preferred = priorities.flatMap((kind) => list.filter(({ id }) => isDevice(id, kind)))[0]
  const chosen = list.find(({ id }) => id === stored) ?? preferred ?? AUTO_DEVICE
  return selectOnly(list, chosen.id)
}

/** One choice for models that write, one for the model that writes down speech. */
export async function chooseDevices(
  devices: KarvexDevice[],
  service: string,
  host: Pick<BackendHost, 'settings' | 'persistSettings'>,
): Promise<{ devices: InferenceDevice[]; sttDevices: InferenceDevice[] }> {
  const { lastSelectedDevicePerBackend: ids } = host.settings
  const best = await resolveDefaultDevice(devices, service, host)
  return {
    devices: selectDevice(devices, ids[service], [best ?? 'GPU']),
    sttDevices: selectDevice(devices, ids[`${service}:stt`], ['NPU', 'CPU', 'GPU']),
  }
}

const ToolkitAnswerSchema = z.object({
  success: z.boolean(),
  devices: z.array(z.object({ id: z.string(), name: z.string() })).optional(),
  error: z.string().optional(),
})

/** Nothing where its environment isn't installed. */
async function askToolkit({ serviceFolder, log, service }: DeviceDetection): Promise<KarvexDevice[] | undefined> {
  const venv = join(serviceFolder, '.venv')
  const [interpreter, script] = [venvInterpreterPath(venv), join(serviceFolder, 'detect_devices.py')]
  if (!existsSync(interpreter) || !existsSync(script)) {
    log.info('Karvex Python environment not available', service)
    return undefined
  }
  const env = detectionEnvironment({ platform: process.platform, inherited: process.env, venv })
  const { stdout } = await runCommand(interpreter, [script], {
    cwd: serviceFolder,
    env: inPlaceOfInherited(env),
    timeoutMs: 30_000,
  })
  const { success, devices, error } = ToolkitAnswerSchema.parse(JSON.parse(stdout.trim()))
  if (!success || !devices) throw new Error(error ?? 'Unknown error')
  log.info(`Python detected devices: ${JSON.stringify(devices)}`, service)
  return devices
}

export function devicesInLine(line: string): string[] | undefined {
  const [, list] = /Available devices for Karvex:\s*(.*)/.exec(line) ?? []
  return list
    ?.split(',')
    .map((id) => id.trim())
    .filter(Boolean)
}

/** Ports of earlier runs, which are taken again: each is given out once. */
const idlePorts: number[] = []

/** It writes the list while it starts, and has done its work then. */
async function askServer({ executable, tree, serverEnvironment, log, service }: DeviceDetection): Promise<string[]> {
  const port = await findFreePort(57300, 57399, idlePorts.pop())
  const args = ['--config_path', '.', '--rest_port', String(port)]
  log.info(`Running device detection: ${executable} ${args.join(' ')}`, service)
  const child = spawnBackend(executable, args, {
    owner: service,
    cwd: tree,
    env: await serverEnvironment(),
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  try {
    return await new Promise<string[]>((resolve, reject) => {
      const output = new ServerOutput(log, service, '[KSRV devices]', (line) => {
        const ids = devicesInLine(line)
        if (ids) resolve(ids)
      })
      output.follow(child)
      child.once('error', reject)
      child.once('close', (code) => {
        output.flush()
        reject(new Error(`Process exited with code ${code} before detecting devices`))
      })
      setTimeout(() => reject(new Error('Device detection timed out')), 10_000).unref()
    })
  } finally {
    await terminateProcessTree(child, { name: service, label: 'device detection', log })
    idlePorts.push(port)
  }
}

/** The kernel sees it, but the part of its driver that programs use is missing. */
async function warnOfSilentNpu({ log, service }: DeviceDetection): Promise<void> {
  const { pciVendor, npuDriver } = modelServer
  if (!pciVendor) return
  try {
    const listed = await spawnProcessAsync('lspci', ['-nn', '-d', `${pciVendor}:`], { timeoutMs: 2000 })
    if (!listed.includes(PROCESSING_ACCELERATOR)) return
    log.warn(
      `Dravix NPU detected on PCI bus but not enumerated by Karvex. Install the maker's NPU driver (compiler, firmware and driver interface): ${npuDriver}`,
      service,
      true,
    )
  } catch (error) {
    log.warn(`NPU PCI probe skipped (lspci unavailable, timed out, or failed): ${error}`, service)
  }
}
