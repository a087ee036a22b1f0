/**
 * The live messages of one conversation. The newest message stands apart from the earlier ones, since it alone grows:
 * whoever draws the earlier ones isn't bothered by a new word. Messages and parts are never edited in place; what hasn't
 * changed stays the same object. The client that runs turns and puts answers together comes with the first turn: the window
 * opens without it.
 */
import type { ChatState, ChatStatus, ChatTransport } from 'ai'
import { computed, ref, shallowRef } from 'vue'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../../common/types/message.ts'
import type { ChatClient } from './chatClient.ts'

export interface ChatThreadOptions {
  /** The conversation's key. */
  id: string
  messages: readonly ZmbxUiMessage[]
  transport: ChatTransport<ZmbxUiMessage>
  onError(error: Error): void
}

export const loadChatClient = () => import('./chatClient.ts')

export function createChatThread({ messages, ...options }: ChatThreadOptions) {
  const view = createThreadView(messages)
  let client: ChatClient | undefined

  return {
    view,
    get messages() {
      return view.messages
    },
    set messages(list) {
      view.messages = list
    },
    get error() {
      return view.error
    },
    /** Sends, redoes and resumes turns. */
    async client(): Promise<ChatClient> {
      const { ChatClient } = await loadChatClient()
      return (client ??= new ChatClient({ ...options, state: view }))
    },
    stop: () => void client?.stop(),
    clearError: () => client?.clearError(),
  }
}

function createThreadView(initial: readonly ZmbxUiMessage[]) {
  const earlier = shallowRef(initial.slice(0, -1))
  const newest = shallowRef(initial.at(-1))
  const messages = computed(() => (newest.value ? [...earlier.value, newest.value] : earlier.value))
  const status = ref<ChatStatus>('ready')
  const error = shallowRef<Error>()

  function install(list: readonly ZmbxUiMessage[]): void {
    earlier.value = list.slice(0, -1)
    newest.value = list.at(-1)
  }

  return {
    get earlier(): readonly ZmbxUiMessage[] {
      return earlier.value
    },
    get newest() {
      return newest.value
    },
    get messages() {
      return messages.value
    },
    set messages(list) {
      install(list)
    },
    get status() {
      return status.value
    },
    set status(value) {
      status.value = value
    },
    get error() {
      return error.value
    },
    set error(value) {
      error.value = value
    },
    pushMessage: (message) => install([...messages.value, copyOf(message)]),
    popMessage: () => install(earlier.value),
    replaceMessage(index, message) {
      if (index === earlier.value.length) newest.value = copyOf(message, newest.value)
      else earlier.value = earlier.value.with(index, copyOf(message, earlier.value[index]))
    },
    snapshot: (value) => structuredClone(value),
  } satisfies ChatState<ZmbxUiMessage> & Record<string, unknown>
}

/** The client goes on writing into its own message and parts. */
function copyOf(message: ZmbxUiMessage, before?: ZmbxUiMessage): ZmbxUiMessage {
  return { ...message, parts: message.parts.map((part, index) => copyOfPart(part, before?.parts[index])) }
}

function copyOfPart(part: ZmbxUiMessagePart, before: ZmbxUiMessagePart | undefined): ZmbxUiMessagePart {
  if (before && Object.entries(part).every(([name, value]) => Reflect.get(before, name) === value)) return before
  return { ...part }
}
