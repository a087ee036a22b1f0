/** ComfyUI as a run needs it: with the preset's nodes and packages in place, started, and watched for its end. */
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf, failure, type TextCode } from '../../../common/lib/codedTexts.ts'
import { parseCustomNodeSpec } from '../../../common/lib/media/customNodeSpecs.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type { ComfyUICustomNodeRepoId } from '../../../common/types/media.ts'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import type { ErrorDetails } from '../../../common/types/services.ts'
import type { ActiveRun } from './activeRun.ts'

export interface ComfyNodes {
  isCustomNodeInstalled(id: ComfyUICustomNodeRepoId): boolean
  /** A node that ships with the application and comes with ComfyUI's own installation. */
  isBuiltinCustomNodeInstalled(folder: string): boolean
  isPackageInstalled(specifier: string): Promise<boolean>
  installPypiPackage(specifier: string): Promise<void>
  installCustomNode(id: ComfyUICustomNodeRepoId): Promise<void>
}

/** What a run uses of the service. */
export interface RunnerComfyService {
  readonly currentStatus: string
  readonly baseUrl: string
  start(): Promise<string>
  stop(): Promise<string>
  getLoopbackAuthToken(): string
  /** With what a failed start has said. */
  get_info(): { errorDetails?: ErrorDetails | null }
  /** Flags that the preset needs. ComfyUI stops when they change, and its next start has them. */
  setPresetParameters(flags: string[]): Promise<void>
  customNodes: ComfyNodes
}

/** Calls back with each status that the service tells; the returned function ends it. */
export type WatchComfyStatus = (onStatus: (status: string) => void) => () => void

export async function installMissingRequirements(
  run: ActiveRun,
  service: RunnerComfyService,
  { requiredCustomNodes = [], requiredPythonPackages = [] }: ComfyUiPreset,
): Promise<void> {
  const { customNodes } = service
  const nodes = requiredCustomNodes
    .map((spec) => ({ spec, id: parseCustomNodeSpec(spec) }))
    .filter(({ id }) => !customNodes.isCustomNodeInstalled(id))
  const packages: string[] = []
  for (const specifier of requiredPythonPackages) {
    if (!(await customNodes.isPackageInstalled(specifier))) packages.push(specifier)
  }
  if (nodes.length + packages.length === 0 || run.hasEnded()) return

  run.setPhase('installing-components')
  // It reads its nodes only while it starts.
  const stopIfInUse = async () => {
    if (!['running', 'starting'].includes(service.currentStatus)) return false
    await service.stop()
    return true
  }
  const wasInUse = await stopIfInUse()
  try {
    for (const specifier of packages) {
      await customNodes.installPypiPackage(specifier).catch(explainedAs('media/no-package', specifier))
    }
    for (const { spec, id } of nodes) await customNodes.installCustomNode(id).catch(explainedAs('media/no-node', spec))
  } finally {
    // Others may be using it, whatever became of the installation.
    if ((await stopIfInUse()) || wasInUse) await restart(service)
  }
}

function explainedAs(code: TextCode, name: string) {
  return (error: unknown): never => {
    throw failure(code, { name, reason: codedTextOf(error) ?? extractMessage(error) }, { cause: error })
  }
}

async function restart(service: RunnerComfyService) {
  const status = await service.start()
  if (status !== 'running') throw new Error('Failed to restart comfyUI. Required Nodes are not active.')
}

/** Settles with ComfyUI's address, and fails as soon as its start has failed or the run has ended. */
export async function startBackendAndWait(
  run: ActiveRun,
  service: RunnerComfyService,
  watch: WatchComfyStatus,
): Promise<string> {
  if (service.currentStatus === 'running') return service.baseUrl
  // Nobody can start it before it has ended.
  if (service.currentStatus === 'stopping') await abortable(service.stop(), run.ended)
  const { promise: running, resolve, reject } = Promise.withResolvers<string>()
  running.catch(() => {})
  const judge = (status: string) => {
    if (status === 'running') resolve(service.baseUrl)
    // Its user may stop it while it starts.
    else if (['failed', 'notInstalled', 'stopped'].includes(status)) reject(notRunning(service, status))
  }
  // First the watch: a start that is over at once would be missed.
  const unwatch = watch(judge)
  try {
    if (service.currentStatus !== 'starting') {
      const status = await abortable(service.start(), run.ended)
      judge(status)
      if (status !== 'running' && status !== 'starting') throw notRunning(service, status)
    }
    judge(service.currentStatus)
    return await abortable(running, run.ended)
  } finally {
    unwatch()
  }
}

function notRunning(service: RunnerComfyService, status: string): Error {
  const details = service.get_info().errorDetails
  const reason = details && (details.hint ?? lastWords(details))
  return new Error(`ComfyUI backend status: ${status}${reason ? `. ${reason}` : ''}`)
}

/** Ends with the run. */
export function failRunWhenComfyStops(run: ActiveRun, watch: WatchComfyStatus): void {
  const unwatch = watch((status) => {
    const isWanted = status === 'stopping' || status === 'stopped'
    if (status !== 'running') run.fail(failure(isWanted ? 'media/not-running' : 'media/stopped'))
  })
  run.ended.addEventListener('abort', unwatch)
}
