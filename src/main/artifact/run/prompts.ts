/**
 * The prompts of a run, from their posting to their last output. ComfyUI tells how they go over a socket that can close or
 * fall silent while the pictures get made. So what it remembers of a prompt is asked for as well: whenever nothing was
 * heard for a while, and before a run counts as lost.
 */
import { failure } from '../../../common/lib/codedTexts.ts'
import {
  ComfyMessageSchema,
  type ComfyExecutionErrorData,
  type ComfyMessage,
} from '../../../common/lib/media/comfyMessages.ts'
import type { ComfyUIApiWorkflow } from '../../../common/types/preset.ts'
import type { Log } from '../../observability/log.ts'
import type { Clock } from '../clock.ts'
import type { ComfyClient, PromptHistory } from '../comfy/comfyClient.ts'
import type { ComfySocketHandle, ComfySocketHandlers } from '../comfy/comfySocket.ts'
import type { ActiveRun } from './activeRun.ts'
import { mediaOfOutput } from './items.ts'

export interface PromptsOptions {
  run: ActiveRun
  client: Pick<ComfyClient, 'submitPrompt' | 'promptHistory' | 'queuedPrompts' | 'interruptExecution' | 'clearQueue'>
  openSocket(clientId: string, handlers: ComfySocketHandlers): ComfySocketHandle
  /** Nodes that load a model. */
  loaderNodes: ReadonlySet<string>
  /** Read at every frame: Shared Use may turn previews off while a run goes on. */
  previewsAllowed(): boolean
  log: Pick<Log, 'info' | 'warn'>
  clock: Clock
  /** After this long without a word ComfyUI's own record is asked. */
  silenceMs?: number
}

const SOURCE = 'host-backend'
const SILENCE_MS = 10_000
const RECONNECT_MS = 500
const EMPTYING_MS = 2000
const EMPTYING_PAUSE_MS = 50

export type Prompts = ReturnType<typeof createPrompts>

export function createPrompts({
  run,
  client,
  openSocket,
  loaderNodes,
  previewsAllowed,
  log,
  clock: { now, sleep },
  silenceMs = SILENCE_MS,
}: PromptsOptions) {
  const clientId = `zmbx-artifact-${run.payload.runId}`
  /** In the order of the items. */
  const posted: string[] = []
  /** Prompts that ComfyUI has done with. */
  const over = new Set<string>()
  /** Outputs that became items, so that the record adds only what the socket has kept back. */
  const taken = new Set<string>()
  let postedAll = false
  let heardAt = now()
  let socket: ComfySocketHandle | undefined
  let sparedOnce = false
  let hasPosted = false
  let onItsWay: Promise<string | undefined> | undefined

  run.ended.addEventListener('abort', () => socket?.close())

  function connect(): Promise<void> {
    socket = openSocket(clientId, { onJson: receive, onBinaryPreview: receivePreview, onClose })
    return socket.opened
  }

  function receive(value: unknown) {
    if (run.hasEnded()) return
    heardAt = now()
    const { data: message, error } = ComfyMessageSchema.safeParse(value)
    if (message) apply(message)
    else log.warn(`Unhandled ComfyUI message: ${error}`, SOURCE)
  }

  function apply(message: ComfyMessage) {
    switch (message.type) {
      case 'execution_start':
        return run.setPhase('loading-components')
      case 'executing': {
        const { node } = message.data
        if (node === null) return undefined
        return run.setPhase(node !== undefined && loaderNodes.has(node) ? 'loading-model' : 'running')
      }
      case 'progress':
        sparedOnce = false
        return run.setPhase('running', { current: message.data.value, max: message.data.max })
      case 'executed':
        return takeOutput(String(message.data.prompt_id), String(message.data.node), message.data.output)
      case 'execution_success':
        over.add(String(message.data.prompt_id))
        return void finishIfOver()
      case 'execution_error':
        return run.failExecution(message.data)
      case 'execution_interrupted':
        return run.cancel()
      default:
        return undefined
    }
  }

  function takeOutput(promptId: string, node: string, output: Parameters<typeof mediaOfOutput>[0]) {
    const media = mediaOfOutput(output)
    const key = `${promptId}/${node}`
    if (!media || taken.has(key)) return
    taken.add(key)
    run.addMedia(media)
  }

  function receivePreview(mime: string, picture: Uint8Array) {
    heardAt = now()
    if (run.payload.showPreview !== false && previewsAllowed()) run.showPreview(mime, picture)
  }

  /** Every prompt is done, and an item still has nothing: no output will come any more. */
  async function finishIfOver() {
    if (!postedAll || !posted.every((id) => over.has(id)) || run.hasEnded()) return
    await readHistory().catch(() => {})
    run.fail(failure('media/no-result'))
  }

  /** Takes over what ComfyUI remembers of the prompts, and tells how it is with the rest. */
  async function readRecord(): Promise<'working' | 'over' | 'lost'> {
    await readHistory()
    if (!postedAll) return 'working'
    if (isOver()) return 'over'
    const { running, pending } = await client.queuedPrompts()
    if (posted.some((id) => running.includes(id) || pending.includes(id))) return 'working'
    // One may have ended between the two questions.
    await readHistory()
    return isOver() ? 'over' : 'lost'
  }

  function isOver(): boolean {
    return run.hasEnded() || posted.every((id) => over.has(id))
  }

  async function readHistory() {
    for (const id of posted) {
      const record = await client.promptHistory(id)
      if (run.hasEnded()) return
      if (record) applyRecord(id, record)
    }
  }

  function applyRecord(id: string, { outputs, status }: PromptHistory) {
    over.add(id)
    for (const [node, output] of Object.entries(outputs)) {
      const told = ComfyMessageSchema.safeParse({ type: 'executed', data: { output } }).data
      if (told?.type === 'executed') takeOutput(id, node, told.data.output)
    }
    if (status.status_str !== 'error') return
    const failure = status.messages.find(([type]) => type === 'execution_error')
    if (failure) run.failExecution(failure[1] as ComfyExecutionErrorData)
    else run.cancel()
  }

  /** ComfyUI renders on without a socket, so its end is no reason to give the run up. */
  async function onClose(code: number) {
    if (run.hasEnded()) return
    const state = await readRecord().catch(() => 'lost')
    if (state === 'over') return finishIfOver()
    if (state === 'lost') return run.fail(failure('media/connection-lost', { reason: code ?? 0 }))
    await sleep(RECONNECT_MS)
    // A socket that can't be opened ends up here again.
    if (!run.hasEnded()) void connect().catch(() => {})
  }

  async function listenForSilence() {
    while (!run.hasEnded()) {
      await sleep(silenceMs, run.ended).catch(() => {})
      if (run.hasEnded() || now() - heardAt < silenceMs) continue
      const state = await readRecord().catch((error) => {
        log.warn(`ComfyUI didn't tell how its prompts go: ${error}`, SOURCE)
        return 'working'
      })
      if (state === 'over') await finishIfOver()
      else if (state === 'lost') run.fail(failure('media/dropped'))
    }
  }

  /** It works on, and nothing is heard: the socket may be deaf, so another one listens. The second time is the last. */
  async function isAlive(): Promise<boolean> {
    if ((await readRecord()) !== 'working' || sparedOnce) return false
    sparedOnce = true
    socket?.close()
    await sleep(RECONNECT_MS)
    await connect()
    return true
  }

  /** An interrupt that meets no running prompt is lost, and one may begin in between. So it is repeated. */
  async function drain() {
    const giveUpAt = now() + EMPTYING_MS
    while (now() < giveUpAt) {
      await client.interruptExecution()
      await client.clearQueue()
      const { running, pending } = await client.queuedPrompts()
      if (running.length + pending.length === 0) return
      await sleep(EMPTYING_PAUSE_MS)
    }
  }

  return {
    connect,

    /** One prompt for each item. What the run needs no more isn't posted. */
    async post(workflows: Iterable<ComfyUIApiWorkflow>): Promise<void> {
      run.beforeStall(isAlive)
      for (const workflow of workflows) {
        if (run.hasEnded()) return
        hasPosted = true
        onItsWay = client.submitPrompt(workflow, clientId)
        const id = await onItsWay.finally(() => {
          onItsWay = undefined
        })
        if (id !== undefined) posted.push(id)
      }
      postedAll = posted.length > 0
      void listenForSilence()
      void finishIfOver()
    },

    /** Frees the GPU of what was posted, also of a prompt that is still on its way. */
    async empty(): Promise<void> {
      if (!hasPosted) return
      const late = onItsWay
      await drain()
      if (!late) return
      await late.catch(() => {})
      await drain()
    },
  }
}
