/**
 * The one owner of chat turns in the window. Each conversation has its own open chat (openChat.ts), made when it is first
 * needed; what this store shows without naming a conversation is that of the one on screen. The turns themselves run in the
 * main process, which also writes the thread files.
 */
import type { FileUIPart } from 'ai'
import { defineStore } from 'pinia'
import { computed, shallowRef, watch } from 'vue'
import type { ChannelKind } from '../../../../common/lib/channels/messengers.ts'
import { titleFromMessages } from '../../../../common/lib/chat/messageHistory.ts'
import type { AppError } from '../../../../common/types/errors.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import { demandSuccess } from '../../../lib/answers.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useProductMode } from '../../productMode.ts'
import { withTitle } from '../conversationNames.ts'
import { useConversations } from '../conversations.ts'
import { promptsOutside, useOpenChats } from '../openChats.ts'
import { useTextInference } from '../textInference.ts'
import { followMainTurns } from './mainTurns.ts'
import { createOpenChat, type OpenChat } from './openChat.ts'
import { buildChatModelConfig } from './request/modelConfig.ts'
import { resumeTurns } from './resumeTurns.ts'
import { ask, promptText, regenerateAnswer, writePrompt } from './runTurn.ts'

export type { ZmbxMetadata, ZmbxUiMessage } from '../../../../common/types/message.ts'
export { inferenceFailureHint } from './turnFailures.ts'

interface GenerateOptions {
  /** Runs the turn there, as a remote channel does: it takes nothing from the composer and fails in silence. */
  conversationKey?: string
  /** Whether the composer is emptied with the send; by default for a turn of the conversation on screen. */
  clearInputs?: boolean
  files?: FileUIPart[]
  channel?: ChannelKind
}

export const useOpenAiCompatibleChat = defineStore('openAiCompatibleChat', () => {
  const conversations = useConversations()
  const settings = useTextInference()
  const mainTurns = followMainTurns()
  const { chats } = useOpenChats()
  /** The composer's attachments. */
  const fileInput = shallowRef<FileUIPart[]>([])
  const current = computed(() => chats.get(conversations.activeKey))

  function open(key: string): OpenChat {
    const known = chats.get(key)
    if (known) return known
    conversations.ensureConversationBucket(key)
    const chat = createOpenChat(key, mainTurns)
    chats.set(key, chat)
    return chat
  }

  async function generate(
    question: string,
    { conversationKey, clearInputs, files, channel }: GenerateOptions = {},
  ): Promise<void> {
    const isSideChannel = conversationKey !== undefined
    const chat = open(conversationKey ?? conversations.activeKey)
    const composed = fileInput.value
    const sent = files?.length ? files : isSideChannel ? [] : composed
    // They go with their prompt at once, which may wait for its model while the user asks something elsewhere.
    if (clearInputs ?? !isSideChannel) fileInput.value = []
    const prompt = writePrompt(question, sent, channel)
    chat.promptUnderWay.value = prompt
    let isInTranscript = false
    try {
      await chat.operate(async (signal) => {
        isInTranscript = await ask(chat, signal, prompt, isSideChannel)
      })
    } finally {
      if (!isInTranscript && !isSideChannel) chat.unsentPrompt.value = { prompt, files: composed }
      if (chat.promptUnderWay.value === prompt) chat.promptUnderWay.value = undefined
    }
  }

  async function regenerate(messageId: string): Promise<void> {
    const chat = open(conversations.activeKey)
    await chat.operate((signal) => regenerateAnswer(chat, signal, messageId))
  }

  /** Adds an exchange that was no turn. False when its conversation, which may have been left long ago, can't be read. */
  async function appendMessages(key: string, messages: ZmbxUiMessage[]): Promise<boolean> {
    if (!(await conversations.readWhole(key))) return false
    const chat = open(key)
    chat.change([...chat.thread.messages, ...messages])
    return true
  }

  /** An answer goes with its prompt; a prompt that got no answer goes alone. */
  function removeMessage(messageId: string): void {
    const chat = current.value
    const { messages = [] } = chat?.thread ?? {}
    const index = messages.findIndex(({ id }) => id === messageId)
    if (!chat || index < 0) return
    if (index === messages.length - 1 && !chat.waitingPrompt.value) {
      // The answer that is being written would come back with its next word.
      chat.stop()
      chat.thread.clearError()
      chat.turnError.value = undefined
    }
    const first = messages[index]!.role === 'user' ? index : Math.max(0, index - 1)
    const others = messages.toSpliced(first, index - first + 1)
    const title = titleFromMessages(messages)
    chat.change(title ? withTitle(others, title) : others)
  }

  /** What the field holds now, with the prompt that didn't get into the transcript back in it, and its files beside it. */
  function restorePrompt(typed: string): string {
    const chat = current.value
    const unsent = chat?.unsentPrompt.value
    if (!chat || !unsent) return typed
    chat.unsentPrompt.value = undefined
    fileInput.value = [...unsent.files, ...fileInput.value]
    const text = promptText(unsent.prompt)
    if (typed.trim() === text.trim()) return typed
    return typed.trim() ? `${text}\n\n${typed}` : text
  }

  function consumeTurnError(key: string): AppError | undefined {
    const chat = chats.get(key)
    const error = chat?.turnError.value
    if (chat) chat.turnError.value = undefined
    return error
  }

  /** A title-like summary of a conversation's text, by the model that would answer there. */
  async function summarizeMessages(messagesText: string, conversationKey: string): Promise<string> {
    const model = buildChatModelConfig(settings.startTurn(conversationKey))
    return demandSuccess(await hostApi.chat.summarize({ messagesText, model }), 'summarize failed').data
  }

  watch(
    () => conversations.activeKey,
    (key) => void (key && open(key)),
    { immediate: true },
  )
  const resumed = resumeTurns(open, mainTurns)

  const contextUsage = computed(() => {
    const view = current.value?.thread.view
    return usageOf(view?.newest) ?? usageOf(view?.earlier.findLast(usageOf))
  })

  return {
    fileInput,
    contextUsage,
    generate,
    regenerate,
    appendMessages,
    removeMessage,
    restorePrompt,
    consumeTurnError,
    summarizeMessages,
    messages: computed(() => current.value?.thread.messages),
    /** The same for who draws it: the newest message apart from the earlier ones, which don't change while it grows. */
    thread: computed(() => current.value?.thread.view),
    usedTokens: computed(() => (contextUsage.value?.inputTokens ?? 0) + (contextUsage.value?.outputTokens ?? 0)),
    canTranscribeAttachments: computed(
      () =>
        useProductMode().toolCallingAllowed &&
        settings.modelSupportsToolCalling &&
        settings.zmbxToolsEnabled &&
        settings.isBuiltinToolEnabled('transcribeAudio') &&
        laterStores.speech?.transcriptionAvailable === true,
    ),
    processing: computed(() => current.value?.isBusy.value ?? false),
    isStopped: computed(() => current.value?.isStopped.value ?? false),
    reasoningInProgress: computed(() => current.value?.reasoningInProgress.value ?? false),
    reasoningStartedAt: computed(() => current.value?.reasoningStartedAt.value ?? 0),
    error: computed(() => current.value?.thread.error?.message || undefined),
    /** Why the newest prompt has no answer. */
    failure: computed(() => current.value?.turnError.value?.userMessage),
    /** Why the last prompt is back in the field. */
    preparationFailure: computed(() => current.value?.preparationError.value?.userMessage),
    waitingPrompt: computed(() => current.value?.waitingPrompt.value),
    unsentPrompt: computed(
      () => current.value?.unsentPrompt.value && promptText(current.value.unsentPrompt.value.prompt),
    ),
    /** Written by the user, in whatever conversation, and in no transcript yet. */
    unsentPrompts: computed(() =>
      [...chats.values()]
        .filter(({ key }) => conversations.getThreadKind(key) === 'main')
        .flatMap((chat) => promptsOutside(chat).map(promptText)),
    ),
    /** Turns that went on while the page was loaded anew are known here by then, and count as busy. */
    whenResumed: () => resumed,
    stop: () => current.value?.stop(),
    stopIn: (key: string) => chats.get(key)?.stop(),
    getMessagesForKey: (key: string): readonly ZmbxUiMessage[] | undefined =>
      chats.get(key)?.thread.messages ?? conversations.conversationList[key],
  }
})

function usageOf(message: ZmbxUiMessage | undefined) {
  return message?.metadata?.usage
}
