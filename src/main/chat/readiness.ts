/**
 * Loads the local chat model that a turn, a summary or the window asks for, and remembers the load, so that the model
 * comes back after media runs had the GPU. A turn may pin a load of its own for as long as it holds its place.
 */
import { randomUUID } from 'node:crypto'
import { abortable } from '../../common/lib/abortable.ts'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { LOCAL_LLM_SERVICES } from '../../common/lib/chat/localServices.ts'
import { labelled, type SaidLabel } from '../../common/lib/codedTexts.ts'
import type { ChatReadinessArgs } from '../../common/types/chat.ts'
import type { KernelActivity } from '../../common/types/kernel.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'

/** What a language-model backend offers the chat engine. */
export interface ChatBackendHandle {
  readonly baseUrl: string
  readonly devices?: readonly { id: string; selected: boolean }[]
  readonly isSetUp?: boolean
  ensureBackendReadiness(
    llmModelName: string,
    embeddingModelName?: string,
    contextSize?: number,
    modelArgs?: string,
    /** Ends the load. */
    unwanted?: AbortSignal,
  ): Promise<void>
  /** Whether the model's file is on disk. */
  hasModel?(llmModelName: string): boolean
}

export interface ChatReadinessDeps
  extends
    Pick<Orchestrator, 'awaitChatWindow' | 'isGpuWithChat' | 'turnQueueHolder'>,
    Pick<EventBus, 'emitActivity' | 'emitFailure' | 'setInferenceProfileSnapshot'> {
  getService(id: string): ChatBackendHandle | undefined
  /** Picture servers keep GPU memory that the chat model needs. */
  stopKsrvImageServer(): Promise<void>
  stopSdCppImageServer(): Promise<void>
  notifyHomeAgentUpstreamReady(baseUrl: string): void
  /** Frees the memory of a chat backend whose model was replaced by one of the other backend. */
  resetIdleChatBackend(serviceId: string): Promise<void>
  warn(message: string): void
}

interface ChatReadinessOptions {
  /** The caller has waited for the GPU already. */
  skipGpuAdmission?: boolean
  /** Ends the wait, and what is shown of it; a load that has begun goes on, unless somebody waits for another model. */
  abortSignal?: AbortSignal
  /** Only false keeps the load from being remembered. */
  remember?: boolean
  conversationKey?: string
  activityLabel?: SaidLabel
}

/** What a turn of a chat or of an agent runs on. */
export interface TurnModel {
  conversationKey: string
  isLocal: boolean
  /** Nothing for a model that is always there. */
  load: ChatReadinessArgs | undefined
}

interface Load {
  args: ChatReadinessArgs
  /** As it was chosen when the load began. The user may pick another meanwhile. */
  device: string | undefined
  abortSignal: AbortSignal | undefined
  unwanted: AbortController
}

export type ChatReadiness = ReturnType<typeof createChatReadiness>

const CHAT_SERVICES: readonly string[] = Object.values(LOCAL_LLM_SERVICES)

export function createChatReadiness(deps: ChatReadinessDeps) {
  const { getService, turnQueueHolder, emitActivity, emitFailure, warn } = deps
  let lastLoad: ChatReadinessArgs | undefined
  let isActive = false
  let pin: { load: ChatReadinessArgs; holder: string | null } | undefined
  /** Not the service of `lastLoad`: that may be a choice that was never loaded. */
  let loadedService: string | undefined
  /** The one under way, then those that wait. */
  const loads: Load[] = []
  let previousLoad: Promise<unknown> = Promise.resolve()

  async function ensureChatBackendReady(args: ChatReadinessArgs, options: ChatReadinessOptions = {}): Promise<void> {
    const { serviceName, llmModelName } = args
    const { conversationKey, abortSignal } = options
    const service = getService(serviceName)
    if (!service) throw new Error(`Service ${serviceName} not found`)
    const activity: KernelActivity & SaidLabel = {
      id: `backend-load-${randomUUID()}`,
      category: 'backend',
      ...(options.activityLabel ?? labelled('doing/load-model', { model: llmModelName })),
      state: 'active',
      scope: conversationKey === undefined ? { kind: 'global' } : { kind: 'chat', conversationKey },
    }
    emitActivity('begin', activity)
    try {
      const needsChatWindow = !options.skipGpuAdmission && CHAT_SERVICES.includes(serviceName)
      /** A media run takes the GPU also from a load that no turn waits for, and from those behind it. */
      const hasLostGpu = () => needsChatWindow && !deps.isGpuWithChat()
      let isLoaded = false
      while (!isLoaded) {
        if (needsChatWindow) await deps.awaitChatWindow(abortSignal)
        const work = (unwanted: AbortSignal) => load(service, args, options, unwanted, hasLostGpu)
        isLoaded = await abortable(oneAtATime(service, args, abortSignal, work), abortSignal, 'Stopped')
      }
      emitActivity('end', { ...activity, state: 'done' })
    } catch (error) {
      emitActivity('end', { ...activity, state: abortSignal?.aborted ? 'cancelled' : 'failed' })
      throw error
    }
  }

  /** Services don't order the calls themselves; two models would compete for the same memory. */
  function oneAtATime(
    service: ChatBackendHandle,
    args: ChatReadinessArgs,
    abortSignal: AbortSignal | undefined,
    work: (unwanted: AbortSignal) => Promise<boolean>,
  ): Promise<boolean> {
    const load: Load = { args, device: deviceOf(service), abortSignal, unwanted: new AbortController() }
    loads.push(load)
    endUnwantedLoad()
    abortSignal?.addEventListener('abort', endUnwantedLoad, { once: true })
    const result = previousLoad
      .then(() => {
        load.device = deviceOf(service)
        return work(load.unwanted.signal)
      })
      .finally(() => void loads.splice(loads.indexOf(load), 1))
    previousLoad = result.catch(() => {})
    return result
  }

  /** The next question mostly needs the model of the stopped one. Who wants another, or another GPU, needn't wait for it. */
  function endUnwantedLoad() {
    const [running, ...waiting] = loads
    const next = waiting.find(({ abortSignal }) => !abortSignal?.aborted)
    if (running?.abortSignal?.aborted && next && !isSameServer(running, next)) running.unwanted.abort()
  }

  /** False when a media run has the GPU: the load has to wait for it again, and must hold up nobody meanwhile. */
  async function load(
    service: ChatBackendHandle,
    args: ChatReadinessArgs,
    options: ChatReadinessOptions,
    unwanted: AbortSignal,
    hasLostGpu: () => boolean,
  ): Promise<boolean> {
    const { serviceName, llmModelName, embeddingModelName, contextSize, modelArgs } = args
    // Nobody waits for it any more.
    options.abortSignal?.throwIfAborted()
    if (service.hasModel?.(llmModelName) !== false) {
      await attempt('stop the image server', deps.stopKsrvImageServer)
      await attempt('stop the image server', deps.stopSdCppImageServer)
    }
    if (hasLostGpu()) return false
    try {
      await service.ensureBackendReadiness(llmModelName, embeddingModelName, contextSize, modelArgs, unwanted)
    } catch (error) {
      if (hasLostGpu()) return false
      if (!unwanted.aborted) reportFailedLoad(args, error, options.conversationKey)
      throw error
    }
    if (options.remember !== false) {
      const idle = CHAT_SERVICES.includes(serviceName) ? loadedService : undefined
      rememberChatBackendLoad(args)
      if (idle && idle !== serviceName) await attempt(`reset ${idle}`, () => deps.resetIdleChatBackend(idle))
    }
    if (CHAT_SERVICES.includes(serviceName)) loadedService = serviceName
    deps.notifyHomeAgentUpstreamReady(service.baseUrl)
    return true
  }

  async function attempt(what: string, work: () => Promise<void>) {
    try {
      await work()
    } catch (error) {
      warn(`Could not ${what}: ${extractMessage(error)}`)
    }
  }

  function reportFailedLoad(
    { serviceName, llmModelName }: ChatReadinessArgs,
    error: unknown,
    conversationKey?: string,
  ) {
    emitFailure({
      category: 'backend',
      code: 'backend/not-ready',
      userMessage: `Could not load ${llmModelName}.`,
      technicalMessage: extractMessage(error),
      surface: 'silent',
      context: { serviceName, ...(conversationKey !== undefined && { conversationKey }) },
    })
  }

  /** Starts nothing: the window tells the choice that the next reload shall bring. */
  function rememberChatBackendLoad(args: ChatReadinessArgs) {
    if (!CHAT_SERVICES.includes(args.serviceName) || !args.llmModelName) return
    lastLoad = { ...args }
    setLastChatBackendLoadActive(true)
  }

  /** A load that isn't active is kept, but not brought back. */
  function setLastChatBackendLoadActive(active: boolean) {
    isActive = active
    deps.setInferenceProfileSnapshot(lastLoad ? { ...lastLoad, active } : null)
  }

  /** Loads the model of a turn that has its place; also again, when others may have used the place meanwhile. */
  async function makeTurnReady({ conversationKey, isLocal, load }: TurnModel, abortSignal: AbortSignal): Promise<void> {
    // After a media run the last local model would come back, for a turn that doesn't use it.
    if (!isLocal) return setLastChatBackendLoadActive(false)
    if (!load) return
    // Whatever is chosen in the window meanwhile, media runs of this turn bring this model back.
    pin = { load: { ...load }, holder: turnQueueHolder() }
    await ensureChatBackendReady(load, { skipGpuAdmission: true, abortSignal, conversationKey })
  }

  /** Brings the chat model back after media runs. A pin of a turn that has given up its place must not count. */
  async function reloadLastChatBackend(abortSignal?: AbortSignal): Promise<void> {
    const pinned = pin && pin.holder !== null && pin.holder === turnQueueHolder() ? pin.load : undefined
    const args = pinned ?? (isActive ? lastLoad : undefined)
    if (!args) return
    const service = getService(args.serviceName)
    // A choice that was never loaded. Who hasn't asked for it needn't hear that it can't be had.
    if (service?.isSetUp === false || service?.hasModel?.(args.llmModelName) === false) return
    const activityLabel = labelled('doing/reload-model')
    await ensureChatBackendReady(args, { skipGpuAdmission: true, abortSignal, activityLabel })
  }

  return {
    ensureChatBackendReady,
    rememberChatBackendLoad,
    setLastChatBackendLoadActive,
    makeTurnReady,
    reloadLastChatBackend,
  }
}

function deviceOf({ devices }: ChatBackendHandle): string | undefined {
  return devices?.find(({ selected }) => selected)?.id
}

function isSameServer(one: Load, other: Load): boolean {
  const fields = ['serviceName', 'llmModelName', 'contextSize', 'modelArgs'] as const
  return one.device === other.device && fields.every((field) => one.args[field] === other.args[field])
}
