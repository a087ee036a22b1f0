/**
 * The partner's Windows service, without which its image server doesn't work. It must run the very program that the package
 * has brought; changing it takes the administrator's consent.
 */
import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join, win32 } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { Log } from '../../../observability/log.ts'
import { runElevatedBatch } from '../../install/elevated/elevatedBatch.ts'
import type { runCommand } from '../../install/processes/osProcessHelper.ts'
import { sha256 } from '../../install/tools.ts'

const SDCPP_NMB_SERVICE_NAME = 'nmb_dit_service'
const SDCPP_NMB_EXE = 'nmb_dit.exe'
export const SDCPP_NMB_READY_MARKER = 'nmb-dit-service.ok'

interface NmbDitServiceInfo {
  running: boolean
  /** The program that it runs. */
  binary?: string
}

/** Nothing when there is no such service. */
export function parseNmbDitServiceQuery(output: string): NmbDitServiceInfo | undefined {
  const [state = '', path = ''] = output.split(/\r?\n/).map((line) => line.trim())
  if (!state) return undefined
  const binary = /^"([^"]*)"/.exec(path)?.[1] ?? /^.*?\.exe(?=\s|$)/i.exec(path)?.[0] ?? path
  return { running: state === 'Running', ...(binary && { binary }) }
}

export function isInsideWindowsDir(path: string, folder: string): boolean {
  const way = win32.relative(folder.toLowerCase(), path.toLowerCase())
  return way !== '' && !way.startsWith('..') && !win32.isAbsolute(way)
}

/** Without quotes Windows would start whatever program somebody puts where the path has its first blank. */
export function quoteServiceBinaryCommand(service: string, program: string): string {
  const escaped = program.replace(/[\^&|<>]/g, '^$&').replaceAll('%', '%%')
  return `sc.exe config ${service} binPath= "\\"${escaped}\\""`
}

/** Windows creates no service while one of that name is still being removed. */
function waitForServiceRemovalCommand(service: string): string {
  return `for /l %%i in (1,1,30) do @(sc.exe query ${service} >nul 2>&1 && ping -n 2 127.0.0.1 >nul)`
}

interface PartnerServiceOptions {
  installFolder: string
  /** The package's own scripts, which register the service and remove it. */
  createScript: string
  deleteScript: string
  name: string
  log: Log
  run: typeof runCommand
  pause?(ms: number): Promise<unknown>
}

const QUERY = `$service = Get-CimInstance Win32_Service -Filter "Name='${SDCPP_NMB_SERVICE_NAME}'"; if ($service) { $service.State; $service.PathName }`

export function createPartnerService(options: PartnerServiceOptions) {
  const { installFolder, createScript, deleteScript, name, log, run, pause = delay } = options
  const program = join(installFolder, SDCPP_NMB_EXE)
  const marker = join(installFolder, SDCPP_NMB_READY_MARKER)
  const call = (script: string) => `call "${join(installFolder, 'scripts', script)}"`

  async function query(): Promise<NmbDitServiceInfo | undefined> {
    const args = ['-NoProfile', '-NonInteractive', '-Command', QUERY]
    return parseNmbDitServiceQuery((await run('powershell.exe', args, { timeoutMs: 30_000 })).stdout)
  }

  async function runsOwnProgram(service: NmbDitServiceInfo | undefined, wanted: string): Promise<boolean> {
    if (!service?.running || !service.binary) return false
    return (await sha256(service.binary).catch(() => undefined)) === wanted
  }

  return {
    /** It is ready only when the service has been seen running the package's program. */
    isReady: () =>
      existsSync(program) && existsSync(join(installFolder, 'scripts', createScript)) && existsSync(marker),

    async switchToOwnProgram(): Promise<void> {
      const wanted = await sha256(program)
      if (await runsOwnProgram(await query(), wanted)) log.info('nmb_dit_service already runs this nmb_dit.exe', name)
      else {
        const lines = [
          call(deleteScript),
          waitForServiceRemovalCommand(SDCPP_NMB_SERVICE_NAME),
          call(createScript),
          quoteServiceBinaryCommand(SDCPP_NMB_SERVICE_NAME, program),
        ]
        await runElevatedBatch(lines, installFolder, { name, log, run }).catch((error) => {
          throw new Error(
            `nmb_dit_service was not switched to the packaged nmb_dit.exe: the administrator prompt was declined or failed (${extractMessage(error)})`,
            { cause: error },
          )
        })
        if (!(await runsOwnProgram(await query(), wanted)))
          throw new Error('nmb_dit_service does not run the packaged nmb_dit.exe after the switch')
      }
      await writeFile(marker, wanted)
    },

    /** Fails with what to do about it. */
    async check(): Promise<void> {
      const service = await query()
      if (await runsOwnProgram(service, await sha256(program))) return
      const state = !service ? 'not installed' : service.running ? 'running another nmb_dit.exe' : 'not running'
      throw new Error(`nmb_dit_service is ${state}. Repair sd.cpp with Trevane Solvane Nimbrel from the Setup page.`)
    },

    /** Windows deletes no program that runs, so the service goes first. A refusal leaves everything in place. */
    async removeFolder(folder: string, serviceFolder: string): Promise<void> {
      const service = await query().catch(() => undefined)
      if (service?.binary && isInsideWindowsDir(service.binary, installFolder)) {
        const hasScript = existsSync(join(installFolder, 'scripts', deleteScript))
        const removal = ['stop', 'delete'].map((verb) => `sc.exe ${verb} ${SDCPP_NMB_SERVICE_NAME}`)
        const lines = [
          ...(hasScript ? [call(deleteScript)] : removal),
          waitForServiceRemovalCommand(SDCPP_NMB_SERVICE_NAME),
        ]
        await runElevatedBatch(lines, serviceFolder, { name, log, run }).catch((error) => {
          throw new Error(
            `nmb_dit_service runs nmb_dit.exe from ${installFolder} and the administrator prompt to stop it was declined or failed, so nothing was removed (${extractMessage(error)})`,
            { cause: error },
          )
        })
      }
      for (let attempt = 1; ; attempt += 1) {
        try {
          return await rm(folder, { recursive: true, force: true })
        } catch (error) {
          if (attempt === 5) throw new Error(`Could not remove ${folder}: ${extractMessage(error)}`, { cause: error })
          await pause(1000)
        }
      }
    },
  }
}
