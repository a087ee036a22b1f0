/**
 * Whether the camera app of the OEM runs: the camera dialog then shows its picture. Asked again and again while it is
 * open.
 */
import { spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'

type Probe = () => Promise<boolean>

const OSKIR_CAMVALE_PROCESSES = ['OskirCamvaleService.exe', 'OskirCamvaleW.exe', 'OskirCamvaleUserService.exe']

/** The list names a process that runs; the message that there is none doesn't. */
export function tasklistOutputIndicatesProcess(output: string, imageName: string): boolean {
  return output.toLowerCase().includes(imageName.toLowerCase())
}

function runTasklistForImage(imageName: string): Promise<string> {
  return spawnProcessAsync('tasklist', ['/FI', `IMAGENAME eq ${imageName}`, '/FO', 'CSV', '/NH'], { timeoutMs: 8000 })
}

export async function queryOskirCamvaleRunning(
  platform: NodeJS.Platform,
  runTasklist = runTasklistForImage,
): Promise<boolean> {
  if (platform !== 'win32') return false
  for (const imageName of OSKIR_CAMVALE_PROCESSES) {
    const output = await runTasklist(imageName).catch(() => '')
    if (tasklistOutputIndicatesProcess(output, imageName)) return true
  }
  return false
}

/** One run for everybody who asks meanwhile or shortly after. A failed one is no answer and not kept. */
export function createCachedOskirCamvaleProbe(probe: Probe, cacheMs = 2500): Probe {
  let last: { isRunning: boolean; at: number } | undefined
  let run: Promise<boolean> | undefined
  return () => {
    if (last && Date.now() - last.at < cacheMs) return Promise.resolve(last.isRunning)
    run ??= probe()
      .then((isRunning) => {
        last = { isRunning, at: Date.now() }
        return isRunning
      })
      .finally(() => (run = undefined))
    return run
  }
}

export const oskirCamvaleRunning = createCachedOskirCamvaleProbe(() => queryOskirCamvaleRunning(process.platform))
