/**
 * The tools with which a Home Agent conversation reads and changes its own settings. They look at the picture that the window
 * sent with the turn; nothing is changed before the user has said yes.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { ChatAskBody, ChatAskResults, ConfigChange, ConfigField } from '../../../common/types/asks.ts'
import type { HomeAgentInferenceSnapshot } from '../../../common/types/chat.ts'
import type { LlmBackend } from '../../../common/types/models.ts'
import type { ChatAskOptions } from '../asks.ts'
import type { ChatToolBody } from './toolSet.ts'

/**
 * The kind of the question decides the type of the answer, so a confirmation and an application
 * can share one function.
 */
interface Asks {
  askRenderer<Kind extends ChatAskBody['kind']>(
    body: Extract<ChatAskBody, { kind: Kind }>,
    options?: ChatAskOptions,
  ): Promise<ChatAskResults[Kind]>
}

/**
 * The values are unknown because they come from the model, and the cast to this type checks
 * nothing at run time. refuse has to do that.
 */
type Wishes = Partial<Record<ConfigField, unknown>>

const UNAVAILABLE = 'Home Agent settings are unavailable for this turn (the Home Agent preset is not active).'
const NOT_ACTIVE = 'Home Agent settings can only be changed while the Home Agent preset is active.'

/** In the order in which the window applies them: a model is looked for under the backend that came before it. */
const LABELS: Record<ConfigField, string> = {
  backend: 'Backend',
  model: 'Model',
  embeddingModel: 'Embedding model',
  deviceId: 'Device',
  temperature: 'Temperature',
  maxTokens: 'Maximum tokens',
  contextSize: 'Context size',
  systemPrompt: 'System prompt',
  zmbxToolsEnabled: 'Built-in tools',
  mcpToolsEnabled: 'MCP tools',
  metricsEnabled: 'Metrics',
  clearRagDocuments: 'Indexed documents',
}
/**
 * Object.keys keeps the order in which the labels are written, so moving a label also moves its
 * change in the question and in the application.
 */
const FIELDS = Object.keys(LABELS) as ConfigField[]
/**
 * Both ends are allowed. For the context size, the limit of the chosen model comes on top.
 */
const BOUNDS: Partial<Record<ConfigField, [from: number, to: number]>> = {
  temperature: [0, 2],
  maxTokens: [1, 32_768],
  contextSize: [512, 131_072],
}
/**
 * Counted in characters of the text shown to the user; the value that is applied is not cut.
 */
const LONGEST_VALUE = 200

export function createHomeAgentTools({
  askRenderer,
}: Asks): Record<'getHomeAgentSettings' | 'listHomeAgentModels' | 'configureHomeAgent', ChatToolBody> {
  // Used by the two tools that read. The one that changes settings answers with an error status
  // instead of throwing.
  const demandPicture = (picture?: HomeAgentInferenceSnapshot) => {
    if (!picture) throw new Error(UNAVAILABLE)
    return picture
  }

  return {
    getHomeAgentSettings(_input, _call, { request }) {
      const { backend, current, currentDeviceName, modelMaxContextSize } = demandPicture(request.homeAgentInference)
      return { backend, current, currentDeviceName, modelMaxContextSize }
    },

    listHomeAgentModels(input, _call, { request }) {
      const { llmModels, embeddingModels, devices } = demandPicture(request.homeAgentInference)
      const { backend } = input as { backend?: LlmBackend }
      // Without a backend the lists of all of them are given. With one, the same shape holds just
      // that key, and a backend with no device entry gets an empty list.
      if (!backend) return { llmModels, embeddingModels, devices }
      return {
        llmModels: { [backend]: llmModels[backend] },
        embeddingModels,
        devices: { [backend]: devices[backend] ?? [] },
      }
    },

    async configureHomeAgent(input, { toolCallId, abortSignal }, { request }) {
      const { homeAgentInference: picture, conversationKey } = request
      if (!picture) return { status: 'error', message: NOT_ACTIVE }
      const wishes = input as Wishes
      // Models and devices are looked up under the backend that will be in force after the change:
      // a wish for karvex made under llamaCPP is checked against karvex.
      const targetBackend = (wishes.backend as LlmBackend | undefined) ?? picture.backend
      try {
        // Refusals come before the question, so the user isn't asked to approve something that
        // can't be granted.
        const refusal = refuse(wishes, targetBackend, picture)
        if (refusal) return { status: 'error', message: refusal }
        const changes = changesFor(wishes, targetBackend, picture)
        if (changes.length === 0) return { status: 'unchanged' }
        const summaryMarkdown = changes.map(({ label, from, to }) => `- ${label}: ${from} → ${to}`).join('\n')
        const options = { abortSignal, conversationKey }
        const isAccepted = await askRenderer(
          { kind: 'home-agent-confirm', conversationKey, toolCallId, summaryMarkdown },
          options,
        )
        if (!isAccepted) return { status: 'declined' }
        // The window gets each change with its raw value; the answer to the model below keeps only
        // the label and the two texts.
        const { backendChanged } = await askRenderer({ kind: 'home-agent-apply', targetBackend, changes }, options)
        const note = backendChanged && { note: 'These changes take effect on the next message.' }
        return { status: 'applied', changes: changes.map(({ label, from, to }) => ({ label, from, to })), ...note }
      } catch (error) {
        // A stopped turn has to end as stopped. Turned into a result, the abort would look like a
        // failed tool to the model.
        if (abortSignal.aborted) throw error
        return { status: 'error', message: extractMessage(error) }
      }
    },
  }
}

/** Why a wish can't be granted, with what there is instead. */
function refuse(wishes: Wishes, backend: LlmBackend, picture: HomeAgentInferenceSnapshot): string | undefined {
  const models = picture.llmModels[backend]
  const devices = picture.devices[backend] ?? []
  const names = (list: { name: string }[]) => list.map(({ name }) => name).join(', ') || 'none'
  if (wishes.model !== undefined && !models.some(({ name }) => name === wishes.model)) {
    return `${backend} has no model "${wishes.model}". Available: ${names(models)}.`
  }
  if (
    wishes.embeddingModel !== undefined &&
    !picture.embeddingModels.some(({ name }) => name === wishes.embeddingModel)
  ) {
    return `There is no embedding model "${wishes.embeddingModel}". Available: ${names(picture.embeddingModels)}.`
  }
  // Must stand before the general device check, which would otherwise answer for a cloud model
  // with a list of devices.
  if (wishes.deviceId !== undefined && backend === 'cloud') return 'A cloud model runs on no device of this computer.'
  if (wishes.deviceId !== undefined && !devices.some(({ id }) => id === wishes.deviceId)) {
    const known = devices.map(({ id, name }) => `${id} (${name})`).join(', ') || 'none'
    return `${backend} has no device "${wishes.deviceId}". Available: ${known}.`
  }
  for (const [field, [from, to]] of Object.entries(BOUNDS) as [ConfigField, [number, number]][]) {
    const value = wishes[field]
    // The type is checked as well, so the text "1" is refused although it would compare as a
    // number. NaN fails both comparisons and is refused too.
    if (value !== undefined && !(typeof value === 'number' && value >= from && value <= to)) {
      return `${LABELS[field]} must be a number from ${from} to ${to}.`
    }
  }
  // When the backend changes and no model is named, it isn't known here which model will run, so
  // only the general bounds apply.
  const chosen = wishes.model ?? (backend === picture.backend ? picture.current.model : undefined)
  const largest = models.find(({ name }) => name === chosen)?.maxContextSize ?? undefined
  // Without a wish for a context size, Number gives NaN, and the comparison is false. With a limit
  // of 8192, a wish for 16384 is refused and one for 8192 passes.
  return largest !== undefined && Number(wishes.contextSize) > largest
    ? `Context size: the model takes ${largest} tokens at most.`
    : undefined
}

/** What is in force already is no change. */
function changesFor(wishes: Wishes, backend: LlmBackend, picture: HomeAgentInferenceSnapshot): ConfigChange[] {
  const { current } = picture
  const deviceName = (id: unknown) => picture.devices[backend]?.find((device) => device.id === id)?.name ?? id
  // Goes through the fixed list of fields and not through the wishes, so the order in which the
  // model wrote them has no effect.
  return FIELDS.flatMap((field): ConfigChange[] => {
    const value = wishes[field]
    if (value === undefined) return []
    const label = LABELS[field]
    if (field === 'clearRagDocuments') {
      const count = current.ragDocumentCount
      // Clearing counts as a change only when it is wished for and there is something to clear:
      // two documents are shown as "2 → none".
      return value === true && count > 0 ? [{ field, label, from: String(count), to: 'none', value }] : []
    }
    const before = field === 'backend' ? picture.backend : current[field]
    // Another backend may have a model or a device of the same name.
    const isElsewhere = ['model', 'deviceId'].includes(field) && backend !== picture.backend
    // Compared strictly by value. Under a new backend an equal model or device name still counts
    // as a change, so it is kept.
    if (value === before && !isElsewhere) return []
    const show = (one: unknown) => describe(field === 'deviceId' ? deviceName(one) : one)
    // The two texts are for reading, while value stays as the model gave it, for the window to
    // apply.
    return [{ field, label, from: show(before), to: show(value), value }]
  })
}

function describe(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  // Runs of white space, line breaks included, become one space, so a system prompt of several
  // lines stays within its own item of the list. Null and blank text both show as "none".
  const text =
    String(value ?? 'none')
      .replace(/\s+/g, ' ')
      .trim() || 'none'
  return text.length > LONGEST_VALUE ? `${text.slice(0, LONGEST_VALUE)}…` : text
}
