/**
 * The conversation that the channels speak in: one at a time for all of them, on a thread of the Home Agent's own. The desktop
 * shows it while somebody writes from afar, and opening another such thread there makes it the one.
 */
import { computed, ref, watch } from 'vue'
import { languageFor } from '../../../common/lib/languages.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { openDialogs } from '../../lib/page/openDialogs.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import {
  HOME_AGENT_CHAT_PRESET_NAME,
  HOME_AGENT_CONVERSATION_KEY,
  HOME_AGENT_CONVERSATION_TITLE,
  useConversations,
} from '../chat/conversations.ts'
import { useOpenChats } from '../chat/openChats.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useI18N } from '../i18n.ts'
import { usePromptStore } from '../prompt.ts'
import { useDraft } from '../prompt/draft.ts'
import { useAudioRecorder } from '../speech/audioRecorder.ts'

const SUMMARY_MESSAGES = 5

interface RemoteConversation {
  key: string
  title: string
  messageCount: number
  isActive: boolean
}

export type RemoteThreads = ReturnType<typeof setUpThreads>

export function setUpThreads(storageKey: string) {
  const conversations = useConversations()
  const activeRemoteConversationKey = ref<string | null>(null)
  /** A summary counts as long as its thread has as many messages. */
  const summaryCache = ref<Record<string, { messageCount: number; summary: string }>>({})
  persistPick(storageKey, { activeRemoteConversationKey, summaryCache })

  const remoteConversationKeys = computed(() =>
    Object.keys(conversations.conversationList).filter((key) => conversations.getThreadKind(key) === 'homeAgent'),
  )
  /** A turn's messages are in the stored thread only when it has ended. */
  const messagesOf = (key: string): readonly ZmbxUiMessage[] => useOpenAiCompatibleChat().getMessagesForKey(key) ?? []

  function createNewRemoteConversation(): string {
    // The first question of one may still wait for its model.
    const isFree = (key: string) => messagesOf(key).length === 0 && !useOpenChats().isBusy(key)
    const free = remoteConversationKeys.value.find(isFree)
    const key = free ?? conversations.createConversation({ kind: 'homeAgent', presetName: HOME_AGENT_CHAT_PRESET_NAME })
    activeRemoteConversationKey.value = key
    return key
  }

  /** False for a thread that isn't the Home Agent's. */
  function switchRemoteConversation(key: string): boolean {
    if (!remoteConversationKeys.value.includes(key)) return false
    activeRemoteConversationKey.value = key
    return true
  }

  function ensureActiveRemoteConversation(): string {
    const active = activeRemoteConversationKey.value
    if (active !== null && Object.hasOwn(conversations.conversationList, active)) return active
    const ofOldVersion = conversations.conversationList[HOME_AGENT_CONVERSATION_KEY]
    if (!ofOldVersion?.length) return createNewRemoteConversation()
    activeRemoteConversationKey.value = HOME_AGENT_CONVERSATION_KEY
    return HOME_AGENT_CONVERSATION_KEY
  }

  /** Whoever sits at the computer sees what is said from afar, unless they write something themselves. */
  function bringForward(): string {
    if (!isSomebodyWriting()) return show()
    const key = ensureActiveRemoteConversation()
    conversations.ensureConversationBucket(key)
    return key
  }

  function show(): string {
    const key = ensureActiveRemoteConversation()
    conversations.ensureConversationBucket(key)
    conversations.activeKey = key
    usePromptStore().setModeOnly('chat')
    return key
  }

  function listRemoteConversations(): RemoteConversation[] {
    return remoteConversationKeys.value
      .map((key) => {
        const messages = conversations.conversationList[key] ?? []
        return {
          key,
          title: messages[0]?.metadata?.conversationTitle || titleFor(key),
          messageCount: messages.length,
          isActive: key === activeRemoteConversationKey.value,
        }
      })
      .sort((a, b) => (Number(b.key) || 0) - (Number(a.key) || 0))
  }

  const isSummarized = (key: string) => summaryCache.value[key]?.messageCount === messagesOf(key).length

  async function summarizeConversation(key: string): Promise<string> {
    const messages = messagesOf(key)
    if (messages.length === 0) return t('CHANNEL_CHAT_NO_MESSAGES')
    if (isSummarized(key)) return summaryCache.value[key]!.summary
    const transcript = messages
      .slice(-SUMMARY_MESSAGES)
      .map(({ role, parts }) => [role === 'user' ? 'User' : 'Assistant', textOf(parts, ' ')] as const)
      .flatMap(([speaker, text]) => (text ? [`${speaker}: ${text}`] : []))
      .join('\n')
    if (!transcript) return t('CHANNEL_CHAT_UNTITLED')
    const summary = (await useOpenAiCompatibleChat().summarizeMessages(transcript, key)) || t('CHANNEL_CHAT_UNTITLED')
    summaryCache.value[key] = { messageCount: messages.length, summary }
    return summary
  }

  /** After its first turn; the user may have given it a name. */
  function nameThread(key: string): void {
    const [first] = conversations.conversationList[key] ?? []
    if (first && !first.metadata?.conversationTitle) void conversations.renameConversationTitle(key, titleFor(key))
  }

  watch(
    () => conversations.activeKey,
    (key) => void switchRemoteConversation(key),
  )

  return {
    members: {
      activeRemoteConversationKey,
      remoteConversationKeys,
      summaryCache,
      createNewRemoteConversation,
      switchRemoteConversation,
      ensureActiveRemoteConversation,
      listRemoteConversations,
      summarizeConversation,
    },
    bringForward,
    show,
    isSummarized,
    messagesOf,
    nameThread,
  }
}

/**
 * With the window went their words: the prompt goes along into whatever is shown, and Enter would send it there. A recording ends
 * with the button that would stop it, and a dialog with the view that has opened it.
 */
function isSomebodyWriting(): boolean {
  const { isRecording, isTranscribing } = useAudioRecorder()
  if (isRecording || isTranscribing || openDialogs.value > 0) return true
  const field = document.activeElement
  const isText =
    field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && field.selectionStart !== null)
  return !useDraft().isEmpty || (isText && field.value !== '')
}

export function textOf(parts: ZmbxUiMessage['parts'], separator: string): string {
  const texts = parts.flatMap((part) => (part.type === 'text' && part.text ? [part.text] : []))
  return texts.join(separator).trim()
}

/** Absent as long as the system's own locale will do: it knows how dates are written in the user's country. */
function chosenLanguage(): string | undefined {
  const ofSystem = languageFor(navigator.language)
  const { langName } = useI18N()
  return ofSystem === undefined || ofSystem === langName ? undefined : langName
}

function titleFor(key: string): string {
  if (key === HOME_AGENT_CONVERSATION_KEY) return HOME_AGENT_CONVERSATION_TITLE
  const time = new Date(Number(key)).toLocaleString(chosenLanguage(), {
    year: '2-digit',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })
  return `${HOME_AGENT_CONVERSATION_TITLE} - ${time}`
}
