/**
 * Questions to the window, which knows the models on disk and the user's access to the model hub. They stay open until the
 * window answers or is replaced.
 */
import { randomUUID } from 'node:crypto'
import type {
  MediaRequestBody,
  MediaRequestPayload,
  MediaRequestResults,
  MediaResponsePayload,
} from '../../common/types/asks.ts'

export interface WindowRequestsOptions {
  /** The window that is current at that moment. Fails when there is none. */
  push(payload: MediaRequestPayload): void
}

interface OpenRequest {
  resolve(result: unknown): void
  reject(error: Error): void
  onProgress?(): void
  /** Ends once the window has heard it. */
  repeat?: NodeJS.Timeout
}

/** A window that is still loading hears nothing, so it is asked again until it says that it has heard. */
const REPEAT_MS = 1000

export function createWindowRequests({ push }: WindowRequestsOptions) {
  const open = new Map<string, OpenRequest>()

  async function requestRenderer<Kind extends MediaRequestBody['kind']>(
    body: Extract<MediaRequestBody, { kind: Kind }>,
    { onProgress }: Pick<OpenRequest, 'onProgress'> = {},
  ): Promise<MediaRequestResults[Kind]> {
    const requestId = randomUUID()
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const request: OpenRequest = { resolve, reject, onProgress }
    const ask = () => {
      try {
        push({ ...body, requestId })
      } catch (error) {
        reject(error)
      }
    }
    open.set(requestId, request)
    request.repeat = setInterval(ask, REPEAT_MS)
    ask()
    try {
      // The window answers each kind with the result that belongs to it.
      return (await promise) as MediaRequestResults[Kind]
    } finally {
      clearInterval(request.repeat)
      open.delete(requestId)
    }
  }

  return {
    requestRenderer,

    /** A late answer finds no request and changes nothing. */
    handleMediaResponse(payload: MediaResponsePayload) {
      const request = open.get(payload?.requestId)
      if (!request) return
      clearInterval(request.repeat)
      if ('progress' in payload) return request.onProgress?.()
      open.delete(payload.requestId)
      if ('error' in payload) request.reject(new Error(payload.error))
      else request.resolve(payload.result)
    },

    rejectAllMediaRequests(reason: string) {
      for (const request of open.values()) request.reject(new Error(reason))
    },
  }
}
