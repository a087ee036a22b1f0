/**
 * GPU memory holds either the chat models or the media workflows. This is the record of whose turn it is: a media run
 * takes the GPU once no chat model is in use, and after the last run of a burst the chat model is loaded again.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'

/** The programs that share the GPU. */
export interface GpuBackends {
  /** Stops the chat and embedding servers that run. */
  stopChatForMedia(): Promise<void>
  freeComfyMemory(): Promise<void>
  /** Loads the last chat model again; does nothing when there is none. The signal ends the wait for it. */
  restartChatBackend(unwanted: AbortSignal): Promise<void>
  /** Model requests in flight, from dispatch until their answer has been read. */
  chatRequestsOpen(): number
}

interface GpuWindowDeps {
  gpu: GpuBackends
  /** Whether a turn other than the media run's own is using the chat model. */
  chatInUse(conversationKey?: string): boolean
  /** Whether a media run has the GPU or gets it next. */
  mediaWork(): boolean
  warn(message: string): void
  sleep(ms: number): Promise<void>
}

export type GpuWindow = ReturnType<typeof createGpuWindow>

export const CANCELLED_WAITING_FOR_CHAT = 'Cancelled while waiting for the chat GPU window.'

/** Model requests start and end elsewhere, without telling. */
const CHAT_REQUEST_POLL_MS = 250

export function createGpuWindow({ gpu, chatInUse, mediaWork, warn, sleep }: GpuWindowDeps) {
  let owner: 'chat' | 'media' | 'returning' = 'chat'
  /** Settles when the GPU is back with the chat models. */
  let chatBack = Promise.withResolvers<void>()
  let reload = new AbortController()

  async function awaitChatWindow(signal?: AbortSignal): Promise<void> {
    while (owner !== 'chat') await abortable(chatBack.promise, signal, CANCELLED_WAITING_FOR_CHAT)
  }

  /** Takes the GPU for a media run. Streams are never cut: it waits for them, however long they take. */
  async function acquireForMedia(conversationKey: string | undefined, signal: AbortSignal): Promise<void> {
    const cancellable = (wait: Promise<void>) => abortable(wait, signal, GENERATION_CANCELLED)
    const isChatWanted = () => gpu.chatRequestsOpen() > 0 || chatInUse(conversationKey)
    if (owner === 'returning') {
      // The model would be thrown out as soon as it is there.
      if (!isChatWanted()) reload.abort()
      await cancellable(chatBack.promise)
    }
    while (owner === 'chat' && isChatWanted()) await cancellable(sleep(CHAT_REQUEST_POLL_MS))
    if (owner === 'media' || signal.aborted) return
    // Chat work that was let in while its servers are being stopped would lose them a moment later.
    owner = 'media'
    chatBack = Promise.withResolvers()
    try {
      await gpu.stopChatForMedia()
    } catch (error) {
      giveToChat()
      throw error
    }
  }

  /** Returns the GPU to the chat models, unless a media run needs it next. */
  function releaseFromMedia() {
    if (owner !== 'media' || mediaWork()) return
    owner = 'returning'
    void reloadChat().finally(giveToChat)
  }

  async function reloadChat() {
    const { signal } = (reload = new AbortController())
    await gpu.freeComfyMemory().catch((error) => warn(`Freeing image models failed: ${error}`))
    await gpu.restartChatBackend(signal).catch((error) => {
      if (!signal.aborted) warn(`Could not load the chat model again after generating: ${error}`)
    })
  }

  function giveToChat() {
    owner = 'chat'
    chatBack.resolve()
  }

  return { awaitChatWindow, isWithChat: () => owner === 'chat', acquireForMedia, releaseFromMedia }
}
