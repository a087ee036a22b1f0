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
import type { AcceptedPrompt, ComfyClient, PromptHistory, QueuedPrompt } from '../comfy/comfyClient.ts'
import type { ComfySocketHandle, ComfySocketHandlers } from '../comfy/comfySocket.ts'
import type { ActiveRun } from './activeRun.ts'
import { mediaOfOutput } from './items.ts'

interface PromptsOptions {
  run: ActiveRun
  client: Pick<ComfyClient, 'submitPrompt' | 'promptHistory' | 'queuedPrompts' | 'interruptPrompt' | 'dropPrompts'>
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
const RECORDING_MS = 2000
const PAUSE_MS = 50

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
  /** Prompts whose record was read: nothing of them is missing. */
  const recorded = new Set<string>()
  /** Outputs that became items, so that the record adds only what the socket has kept back. */
  const taken = new Set<string>()
  let postedAll = false
  let heardAt = now()
  let socket: ComfySocketHandle | undefined
  /** How many prompts have begun, as far as it was told. */
  let begun = 0
  /** For a while no socket has listened. */
  let hasMissed = false
  let hasPosted = false
  let onItsWay: Promise<AcceptedPrompt> | undefined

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
    if ('data' in message && typeof message.data.prompt_id === 'string') run.turnTo(positionOf(message.data.prompt_id))
    switch (message.type) {
      case 'execution_start':
        begun += 1
        return run.setPhase('loading-components')
      case 'executing': {
        const { node } = message.data
        if (node === null) return undefined
        return run.setPhase(node !== undefined && loaderNodes.has(node) ? 'loading-model' : 'running')
      }
      case 'progress':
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
    run.addMedia(positionOf(promptId), media)
  }

  /** ComfyUI may begin before it has answered with the prompt's id. */
  function positionOf(promptId: string): number {
    const position = posted.indexOf(promptId)
    return position < 0 ? posted.length : position
  }

  function receivePreview(mime: string, picture: Uint8Array) {
    heardAt = now()
    if (run.payload.showPreview !== false && previewsAllowed()) run.showPreview(mime, picture)
  }

  async function finishIfOver() {
    if (!postedAll || !isOver() || run.hasEnded()) return
    if (hasMissed || !run.hasAllMedia()) await readWholeHistory().catch(() => {})
    run.complete()
  }

  /** ComfyUI writes its record a moment after it has told the end. */
  async function readWholeHistory() {
    const giveUpAt = now() + RECORDING_MS
    while (!run.hasEnded()) {
      await readHistory()
      if (posted.every((id) => recorded.has(id)) || now() > giveUpAt) return
      await sleep(PAUSE_MS)
    }
  }

  /** Takes over what ComfyUI remembers of the prompts, and tells how it is with the rest. */
  async function readRecord(): Promise<'working' | 'over' | 'lost'> {
    await readHistory()
    if (postedAll && isOver()) return 'over'
    if ((await isQueued()) || !postedAll) return 'working'
    // One may have ended between the two questions.
    await readHistory()
    return isOver() ? 'over' : 'lost'
  }

  function isOver(): boolean {
    return run.hasEnded() || posted.every((id) => over.has(id))
  }

  async function readHistory() {
    for (const id of posted) {
      if (recorded.has(id)) continue
      const record = await client.promptHistory(id)
      if (run.hasEnded()) return
      if (record) applyRecord(id, record)
    }
  }

  function applyRecord(id: string, { outputs, status }: PromptHistory) {
    over.add(id)
    recorded.add(id)
    for (const [node, output] of Object.entries(outputs)) {
      const told = ComfyMessageSchema.safeParse({ type: 'executed', data: { output } }).data
      if (told?.type === 'executed') takeOutput(id, node, told.data.output)
    }
    if (status.status_str !== 'error') return
    const failure = status.messages.find(([type]) => type === 'execution_error')
    if (failure) run.failExecution(failure[1] as ComfyExecutionErrorData)
    else run.cancel()
  }

  /** Whether ComfyUI works on a prompt of this run or will. Says so when it has other work to do first. */
  async function isQueued(): Promise<boolean> {
    const begunBefore = begun
    const queue = await client.queuedPrompts()
    const own = queue.filter(isOwn)
    const running = queue.find(({ isRunning }) => isRunning)
    if (own.length > 0 && running && !isOwn(running) && begun === begunBefore) run.setPhase('waiting-for-comfyui')
    return own.length > 0
  }

  function isOwn({ clientId: owner }: QueuedPrompt): boolean {
    return owner === clientId
  }

  /** Ends the run if ComfyUI's record says so; true while there is something to wait for. */
  async function isWorking(lost: Error): Promise<boolean> {
    const state = await readRecord()
    if (state === 'over') await finishIfOver()
    else if (state === 'lost') run.fail(lost)
    return state === 'working' && !run.hasEnded()
  }

  /** ComfyUI renders on without a socket, so its end is no reason to give the run up. */
  async function onClose(code: number) {
    if (run.hasEnded()) return
    hasMissed = true
    const lost = failure('media/connection-lost', { reason: code ?? 0 })
    if (await isWorking(lost).catch(() => run.fail(lost))) await connectAnew()
  }

  /** What was told while nobody listened is in the record. A socket that can't be opened ends in `onClose` again. */
  async function connectAnew() {
    await sleep(RECONNECT_MS)
    if (run.hasEnded()) return
    void connect()
      .then(() => isWorking(failure('media/dropped')))
      .catch(() => {})
  }

  async function listenForSilence() {
    while (!run.hasEnded()) {
      await sleep(silenceMs, run.ended).catch(() => {})
      if (run.hasEnded() || now() - heardAt < silenceMs) continue
      await isWorking(failure('media/dropped')).catch((error) =>
        log.warn(`ComfyUI didn't tell how its prompts go: ${error}`, SOURCE),
      )
    }
  }

  /**
   * A single step can take longer than any limit, and so can the work before it: as long as ComfyUI names a prompt of this
   * run, it is waited for. The socket may be deaf, so another one listens.
   */
  async function isAlive(): Promise<boolean> {
    if (!(await isWorking(failure('media/dropped')))) return false
    hasMissed = true
    socket?.close()
    await connectAnew()
    return true
  }

  /**
   * What others have queued stays. An interrupt that meets no running prompt is lost, and one may begin in between, so it is
   * repeated.
   */
  async function drain() {
    const giveUpAt = now() + EMPTYING_MS
    while (now() < giveUpAt) {
      const own = (await client.queuedPrompts()).filter(isOwn)
      if (own.length === 0) return
      await client.dropPrompts(own.map(({ id }) => id))
      for (const { id, isRunning } of own) if (isRunning) await client.interruptPrompt(id)
      await sleep(PAUSE_MS)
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
        const accepted = await onItsWay.finally(() => {
          onItsWay = undefined
        })
        // Equal workflows are refused for equal reasons.
        if (accepted.refusal && posted.length === 0) run.tellRefusal(accepted.refusal)
        posted.push(accepted.id)
      }
      postedAll = true
      void listenForSilence()
      void isQueued().catch(() => {})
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
