/**
 * Requests to ComfyUI. It listens on this computer only, and takes nothing without the token of its present launch, which
 * changes at every start: both are asked for at each request.
 */
import { z } from 'zod'
import { failure } from '../../../common/lib/codedTexts.ts'
import type { ComfyUIApiWorkflow } from '../../../common/types/preset.ts'

interface ComfyAccess {
  /** Without a slash at the end; nothing while ComfyUI doesn't run. */
  baseUrl(): string | undefined
  /** Empty when there is none. */
  token(): string
}

export interface ComfyUpload {
  name: string
  data: Blob
  /** Below ComfyUI's input folder. */
  subfolder?: string
}

export interface QueuedPrompt {
  id: string
  /** Whose it is: ComfyUI's own page queues work, too. */
  clientId?: string
  isRunning: boolean
}

export interface AcceptedPrompt {
  id: string
  /** Why ComfyUI leaves a part of the workflow out. */
  refusal?: string
}

/** Number, id, workflow, and what was sent with it. */
const QueuedSchema = z.tuple([
  z.unknown(),
  z.string(),
  z.unknown(),
  z.looseObject({ client_id: z.string().optional() }),
])
const QueueSchema = z.object({
  queue_running: z.array(QueuedSchema.rest(z.unknown())).default([]),
  queue_pending: z.array(QueuedSchema.rest(z.unknown())).default([]),
})

const PromptHistorySchema = z.object({
  /** By node, in the form in which the socket tells them. */
  outputs: z.record(z.string(), z.unknown()).default({}),
  status: z.object({
    status_str: z.string(),
    /** Type and data of each message that told how it went. */
    messages: z.array(z.tuple([z.string(), z.unknown()])).default([]),
  }),
})
export type PromptHistory = z.infer<typeof PromptHistorySchema>

const NodeErrorsSchema = z
  .record(
    z.string(),
    z.object({ class_type: z.string(), errors: z.array(z.object({ message: z.string(), details: z.string() })) }),
  )
  .default({})
type NodeErrors = z.infer<typeof NodeErrorsSchema>

const AcceptedSchema = z.object({ prompt_id: z.string(), node_errors: NodeErrorsSchema.catch({}) })

const RefusalSchema = z.object({
  error: z.object({
    message: z.string(),
    extra_info: z.looseObject({ class_type: z.string().optional() }).optional(),
  }),
  node_errors: NodeErrorsSchema,
})
const LONGEST_DETAILS = 200

export type ComfyClient = ReturnType<typeof createComfyClient>

export function createComfyClient({ baseUrl, token }: ComfyAccess) {
  /** The answer as it comes, whatever its status. ComfyUI may have been started anew since the token was read. */
  async function comfyFetch(path: string, options: RequestInit = {}): Promise<Response> {
    const base = baseUrl()
    if (base === undefined) throw failure('media/not-running')
    const send = (current: string) =>
      fetch(base + path, {
        ...options,
        headers: { ...options.headers, ...(current && { Authorization: `Bearer ${current}` }) },
      })
    const response = await send(token())
    const fresh = response.status === 401 ? token() : ''
    if (!fresh) return response
    await response.body?.cancel()
    return send(fresh)
  }

  function post(path: string, body?: unknown): Promise<Response> {
    const headers = { 'Content-Type': 'application/json' }
    return comfyFetch(path, { method: 'POST', headers, ...(body !== undefined && { body: JSON.stringify(body) }) })
  }

  /** For requests whose answer nobody needs. */
  async function tell(path: string, body?: unknown): Promise<void> {
    const response = await post(path, body)
    await response.body?.cancel()
  }

  async function read(path: string): Promise<unknown> {
    const response = await comfyFetch(path)
    if (!response.ok) throw new Error(`ComfyUI Backend responded with ${response.status}`)
    return response.json()
  }

  return {
    comfyFetch,

    async submitPrompt(workflow: ComfyUIApiWorkflow, clientId: string): Promise<AcceptedPrompt> {
      const response = await post('/prompt', { prompt: workflow, client_id: clientId })
      const text = await response.text()
      const { data: accepted } = AcceptedSchema.safeParse(parsed(text))
      if (response.status > 299 || !accepted) {
        throw new Error(`ComfyUI Backend responded with ${response.status}: ${refusalReason(text)}`)
      }
      return { id: accepted.prompt_id, refusal: firstReason(accepted.node_errors) }
    },

    /** Ends the prompt at its next step, if it is the one that runs. */
    interruptPrompt: (id: string) => tell('/interrupt', { prompt_id: id }),
    /** Those of them that still wait. */
    dropPrompts: (ids: string[]) => tell('/queue', { delete: ids }),
    /** Counts from the end of the prompt that runs. The wish to unload the models is part of it; said apart, it can get lost. */
    freeMemoryAndUnloadModels: () => tell('/free', { free_memory: true }),

    /** A file of the same name is replaced. */
    async uploadInputFile({ name, data, subfolder }: ComfyUpload): Promise<void> {
      const form = new FormData()
      form.append('image', data, name)
      form.append('overwrite', 'true')
      if (subfolder) form.append('subfolder', subfolder)
      const { status, body } = await comfyFetch('/upload/image', { method: 'POST', body: form })
      await body?.cancel()
      if (status > 299) throw new Error(`Uploading input file ${name} failed with ${status}`)
    },

    async queuedPrompts(): Promise<QueuedPrompt[]> {
      const { queue_running: running, queue_pending: pending } = QueueSchema.parse(await read('/queue'))
      return [running, pending].flatMap((prompts) =>
        prompts.map(([, id, , { client_id: clientId }]) => ({ id, clientId, isRunning: prompts === running })),
      )
    },

    /** What became of a prompt; nothing while it isn't over. */
    async promptHistory(promptId: string): Promise<PromptHistory | undefined> {
      return z.record(z.string(), PromptHistorySchema).parse(await read(`/history/${promptId}`))[promptId]
    },
  }
}

/** ComfyUI explains itself in a record of records: the first reason in it, else the answer as it is. */
function refusalReason(answer: string): string {
  const { data: refusal } = RefusalSchema.safeParse(parsed(answer))
  if (!refusal) return answer
  const { message, extra_info: about } = refusal.error
  // Its message has the node's title, and whoever looks for a missing node needs its class.
  return firstReason(refusal.node_errors) ?? (about?.class_type ? `${about.class_type}: ${message}` : message)
}

function firstReason(errors: NodeErrors): string | undefined {
  const [node] = Object.values(errors)
  const [reason] = node?.errors ?? []
  if (!node || !reason) return undefined
  const { message, details } = reason
  const short = details.length > LONGEST_DETAILS ? `${details.slice(0, LONGEST_DETAILS)}…` : details
  return `${node.class_type}: ${message}${short && ` (${short})`}`
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
