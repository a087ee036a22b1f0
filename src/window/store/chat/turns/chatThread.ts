/**
 * The live messages of one conversation. The newest message stands apart from the earlier ones, since it alone grows:
 * whoever draws the earlier ones isn't bothered by a new word. Messages and parts are never edited in place; what hasn't
 * changed stays the same object. Words that come faster than they can be drawn are drawn together: after a reload, or
 * behind the thousandth step of an agent, the window would stand still for as long as that takes.
 *
 * The client that runs turns and puts answers together comes with the first turn: the window opens without it.
 */
import type { ChatState, ChatStatus, ChatTransport } from 'ai'
import { computed, ref, shallowRef } from 'vue'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../../common/types/message.ts'
import type { ChatClient } from './chatClient.ts'

interface ChatThreadOptions {
  /** The conversation's key. */
  id: string
  messages: readonly ZmbxUiMessage[]
  transport: ChatTransport<ZmbxUiMessage>
  onError(error: Error): void
}

/** What takes longer is seen. */
const FRAME_MS = 16

export const loadChatClient = () => import('./chatClient.ts')

export function createChatThread({ messages, ...options }: ChatThreadOptions) {
  const view = createThreadView(messages)
  let client: ChatClient | undefined

  return {
    view,
    get messages() {
      view.draw()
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
  /** The client's own message, while it says more than is drawn. */
  let written: ZmbxUiMessage | undefined
  let isResting = false

  function draw(): void {
    const message = written
    written = undefined
    if (message) newest.value = copyOf(message, newest.value)
  }

  /** Gives the page as much time for everything else as the last words took. */
  function drawInTime(): void {
    if (isResting || !written) return
    isResting = true
    draw()
    const drawnAt = performance.now()
    setTimeout(() => {
      const took = performance.now() - drawnAt
      const rest = () => {
        isResting = false
        drawInTime()
      }
      if (took < FRAME_MS) rest()
      else setTimeout(rest, took)
    })
  }

  function install(list: readonly ZmbxUiMessage[]): void {
    written = undefined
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
      if (value !== 'streaming') draw()
      status.value = value
    },
    get error() {
      return error.value
    },
    set error(value) {
      error.value = value
    },
    draw,
    pushMessage(message) {
      draw()
      install([...messages.value, copyOf(message)])
    },
    popMessage: () => install(earlier.value),
    replaceMessage(index, message) {
      if (index === earlier.value.length) {
        written = message
        drawInTime()
      } else earlier.value = earlier.value.with(index, copyOf(message, earlier.value[index]))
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
