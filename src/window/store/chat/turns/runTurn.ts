/**
 * The way of a question to its answer. Everything that a turn runs on is taken at its start; from there it neither reads the
 * live settings nor touches another conversation. Until the main process has stored the prompt, every end gives it back.
 */
import type { FileUIPart } from 'ai'
import { abortable } from '../../../../common/lib/abortable.ts'
import { isCancellation } from '../../../../common/lib/appErrors.ts'
import type { ChannelKind } from '../../../../common/lib/channels/messengers.ts'
import { onlyThinks } from '../../../../common/lib/chat/messageHistory.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { t } from '../../../lib/texts.ts'
import { until } from '../../../lib/whenever.ts'
import { whenThere } from '../../../parts/loadParts.ts'
import { useBackendServices } from '../../backendServices.ts'
import { useModels } from '../../models/models.ts'
import { usePresets } from '../../presets.ts'
import { toast } from '../../toast.ts'
import { backendToService, isLocalBackend } from '../backends.ts'
import { useConversations } from '../conversations.ts'
import { useTextInference } from '../textInference.ts'
import type { OpenChat, TurnStart } from './openChat.ts'
import { buildChatRagRequest } from './request/modelConfig.ts'
import type { ChatTurnSettings } from './request/turnSettings.ts'
import { refuseDuringWarmup, refuseImages, refuseWithoutBackend, reportPreparationFailure } from './turnFailures.ts'

/** What describes a turn and its tools is needed with the first question, and not while the window opens. */
export const loadTurnRequest = () => import('./request/turnExtras.ts')

interface Exchange {
  turn: ChatTurnSettings
  question: string
  /** The thread as the model will read it. */
  messages: readonly ZmbxUiMessage[]
  surface: 'toast' | 'silent'
  start: TurnStart
}

export function writePrompt(question: string, files: FileUIPart[], channel?: ChannelKind): ZmbxUiMessage {
  return {
    id: crypto.randomUUID(),
    role: 'user',
    metadata: { timestamp: Date.now(), ...(channel && { channel }) },
    parts: [...files, { type: 'text', text: question }],
  }
}

/**
 * Answers whether the prompt stays in the transcript. The failures of a side channel, a remote conversation, are told
 * there, not here.
 */
export async function ask(
  chat: OpenChat,
  signal: AbortSignal,
  prompt: ZmbxUiMessage,
  isSideChannel: boolean,
): Promise<boolean> {
  chat.waitingPrompt.value = prompt
  return send(chat, signal, prompt, isSideChannel).finally(() => chat.endWait(prompt))
}

async function send(
  chat: OpenChat,
  signal: AbortSignal,
  asked: ZmbxUiMessage,
  isSideChannel: boolean,
): Promise<boolean> {
  const { thread } = chat
  const surface = isSideChannel ? 'silent' : 'toast'
  const turn = await beginTurn(chat, signal, surface)
  chat.turnError.value = undefined
  if (turn.preset?.ttsPreset) {
    // There is no turn to wait for, and what it would attach isn't spoken.
    chat.change([...thread.messages, { ...asked, parts: asked.parts.filter(({ type }) => type === 'text') }])
    chat.promptUnderWay.value = undefined
    chat.endWait(asked)
    const isSpoken = await (await whenThere('directSpeech')).answerAloud(chat, signal, promptText(asked))
    if (isSpoken || signal.aborted) return true
    // Who has declined the voice's download gets the text back.
    chat.change(thread.messages.filter(({ id }) => id !== asked.id))
    return false
  }
  if (!isSideChannel && !turn.modelSupportsVision && asked.parts.some(isImage)) throw refuseImages(chat.key)

  const prompt = { ...asked, metadata: { ...asked.metadata, model: turn.activeModel } }
  const isStored = await exchange(chat, signal, {
    turn,
    question: promptText(asked),
    messages: [...thread.messages, prompt],
    surface,
    start: { prompt },
  })
  if (isStored) chat.keepResult()
  else thread.messages = thread.messages.filter(({ id }) => id !== prompt.id)
  return isStored
}

/** `messageId` names the answer, or a prompt that got none. */
export async function regenerateAnswer(chat: OpenChat, signal: AbortSignal, messageId: string): Promise<void> {
  const { thread } = chat
  const turn = await beginTurn(chat, signal, 'toast')
  chat.turnError.value = undefined
  if (turn.preset?.sttPreset) {
    toast.warning(t('CHAT_TRANSCRIPT_ONCE'))
    return
  }
  const before = thread.messages
  const index = before.findIndex(({ id }) => id === messageId)
  if (index < 0) throw new Error(`This conversation has no message ${messageId}`)
  const messages = before.slice(0, before[index]!.role === 'user' ? index + 1 : index)
  const prompt = messages.findLast(({ role }) => role === 'user')
  if (turn.preset?.ttsPreset) {
    const text = prompt ? promptText(prompt).trim() : ''
    if (!text) return
    chat.change(messages)
    const speech = await whenThere('directSpeech')
    if (!(await speech.answerAloud(chat, signal, text))) chat.change(before)
    return
  }
  const isStored = await exchange(chat, signal, {
    turn,
    question: prompt ? promptText(prompt) : '',
    messages,
    surface: 'toast',
    start: { messageId },
  })
  if (isStored) chat.keepResult()
  // An answer goes for a new one only: a turn that failed, or was refused or stopped before it said a word, gives it back.
  const cutOff = before.slice(messages.length)
  const last = thread.messages.at(-1)
  const failure = cutOff.at(-1)?.metadata?.failure ? undefined : last?.metadata?.failure
  const kept = thread.messages.slice(0, failure || onlyThinks(last) ? -1 : undefined)
  // The user may have deleted messages meanwhile, also this prompt.
  if (cutOff.length === 0 || kept.at(-1)?.id !== prompt?.id) return
  chat.change([...kept, ...cutOff])
  // It stood in the answer that goes.
  if (failure) toast.error(t('CHAT_GENERATION_FAILED', { reason: failure.text }))
}

async function beginTurn(
  { key }: OpenChat,
  signal: AbortSignal,
  surface: 'toast' | 'silent',
): Promise<ChatTurnSettings> {
  const settings = useTextInference()
  const presets = usePresets()
  // The user may click elsewhere while the rest is read.
  const asked = until(() => presets.catalogLoaded).then(() => settings.resolvePresetForConversation(key))
  // The window may open before they are there, and the turn would run without its preset or documents.
  const known = Promise.all([
    asked,
    settings.loadDocuments(),
    // Its preset has its address from there.
    useConversations().getThreadKind(key) === 'homeAgent' && Promise.allSettled([whenThere('homeAgent')]),
  ])
  const [choice] = await abortable(known, signal)
  // The disk of these may be asleep.
  if (settings.needsLocalModels(key, choice)) await abortable(useModels().whenReady(), signal)
  const turn = settings.startTurn(key, choice)
  if (settings.kmWarmupBlocking && turn.isTrevaneKmRag) throw refuseDuringWarmup(key, surface)
  // A turn without speech has no tools for it.
  await abortable(Promise.allSettled([whenThere('speech')]), signal)
  return turn
}

/** Answers whether the main process has taken the turn. */
async function exchange(
  chat: OpenChat,
  signal: AbortSignal,
  { turn, question, messages, surface, start }: Exchange,
): Promise<boolean> {
  const settings = useTextInference()
  // Before gigabytes of a model are asked for that nothing here could run.
  const missing = missingBackend(turn)
  if (missing) throw refuseWithoutBackend(missing, chat.key, surface)
  const { buildTurnExtras, mayCaptureScreenshot } = await abortable(loadTurnRequest(), signal)
  // The model can go on without seeing what a tool has painted, so nobody has to download a model that sees for it.
  const needsVision = messages.some(({ parts }) => parts.some(isImage)) || mayCaptureScreenshot(turn)
  try {
    await abortable(settings.checkModelAvailability({ needsVision, conversationKey: chat.key, turn }), signal)
  } catch (error) {
    if (isCancellation(error)) throw error
    chat.preparationError.value = reportPreparationFailure(error, chat.key, surface)
    throw chat.preparationError.value
  }
  if (isLocalBackend(turn.settings.backend)) settings.startBackendPreparation(turn)
  if (question && buildChatRagRequest(question, turn)) chat.beginRagActivity(t('COM_ACTIVITY_SEARCHING_DOCS'))
  try {
    // The main process takes them from their file, and the newest may not be there yet.
    if (turn.willUseRag) await abortable(settings.saveDocuments(), signal)
    const extras = await abortable(buildTurnExtras(turn, question), signal)
    return await chat.converse(signal, start, extras)
  } finally {
    settings.completeBackendPreparation(chat.key)
    chat.endRagActivity()
  }
}

function missingBackend({ settings: { backend } }: ChatTurnSettings): BackendServiceName | undefined {
  const service = useBackendServices().find(backendToService[backend])
  return service?.isSetUp === false ? service.serviceName : undefined
}

export function promptText({ parts }: ZmbxUiMessage): string {
  return parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n\n')
}

function isImage(part: { type: string; mediaType?: string }): boolean {
  return part.type === 'file' && part.mediaType?.startsWith('image/') === true
}
