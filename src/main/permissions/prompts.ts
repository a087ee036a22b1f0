/**
 * Questions that only the window can put to the user. Each goes out as a push under an id of its own and stays open until
 * the window answers it, the turn behind it ends, or the window is replaced.
 */
import { randomUUID } from 'node:crypto'
import type { PermissionsPromptBody, PermissionsPromptResponse } from '../../common/types/permissions.ts'
import type { ShellWindow } from '../../shell/types.ts'
import { typedSend } from '../kernel/wire/ipc.ts'

export interface PromptOptions {
  /** The conversation whose turn the question holds up. */
  conversationKey?: string
  /** Fires when the turn behind the question has ended: the window then forgets the question. */
  signal?: AbortSignal
  onProgress?(): void
  /** The user has answered; what they agreed to may still be going on. */
  onAnswered?(): void
}

/** `cancelled`: the user declined, which callers take as a quiet end. */
export type CancellableError = Error & { cancelled?: true }

interface OpenPrompt extends Pick<PromptOptions, 'onProgress' | 'onAnswered'> {
  resolve(result: unknown): void
  reject(error: Error): void
}

export const PROMPT_DROPPED = 'The turn that asked has ended.'

export type PermissionPrompts = ReturnType<typeof createPermissionPrompts>

export function createPermissionPrompts(getWindow: () => Pick<ShellWindow, 'destroyed' | 'push'> | undefined) {
  const open = new Map<string, OpenPrompt>()

  async function requestPermissionsPrompt(body: PermissionsPromptBody, options: PromptOptions = {}): Promise<unknown> {
    const { conversationKey, signal, onProgress, onAnswered } = options
    const window = getWindow()
    if (!window || window.destroyed) throw new Error('No renderer window available for the permission prompt')
    if (signal?.aborted) throw new Error(PROMPT_DROPPED)
    const requestId = randomUUID()
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const drop = () => {
      reject(new Error(PROMPT_DROPPED))
      if (!window.destroyed) typedSend(window, 'permissions:prompt', { kind: 'drop', requestId })
    }
    open.set(requestId, { resolve, reject, onProgress, onAnswered })
    signal?.addEventListener('abort', drop)
    try {
      typedSend(window, 'permissions:prompt', {
        ...body,
        requestId,
        ...(conversationKey !== undefined && { conversationKey }),
      })
      return await promise
    } finally {
      open.delete(requestId)
      signal?.removeEventListener('abort', drop)
    }
  }

  function handlePermissionsPromptResponse(response: PermissionsPromptResponse) {
    const prompt = open.get(response?.requestId)
    if (!prompt) return
    if ('progress' in response) prompt.onProgress?.()
    else if ('answered' in response) prompt.onAnswered?.()
    else if ('error' in response) prompt.reject(cancellableError(response.error, response.cancelled))
    else prompt.resolve(response.result)
  }

  return {
    requestPermissionsPrompt,
    handlePermissionsPromptResponse,
    rejectAllPermissionPrompts(reason: string) {
      for (const prompt of open.values()) prompt.reject(new Error(reason))
    },
    permissionPromptsPending: () => open.size,
  }
}

function cancellableError(message: string, cancelled?: boolean): CancellableError {
  return Object.assign(new Error(message), cancelled === true && { cancelled })
}
