/**
 * ComfyUI's progress socket. It tells of the prompts of one client id only, so every run has a socket and an id of its
 * own, and a closed one is silent at once: nothing of an old run can reach the next.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { Log } from '../../observability/log.ts'

export interface ComfySocketHandlers {
  onJson(message: unknown): void
  /** A picture of the step that runs. */
  onBinaryPreview(mime: string, picture: Uint8Array<ArrayBuffer>): void
  /** It closed by itself. */
  onClose(code: number, reason: string): void
}

export interface ComfySocketOptions extends ComfySocketHandlers {
  baseUrl: string
  /** Travels in the address: a browser's socket has no headers. */
  token: string
  clientId: string
  log: Pick<Log, 'info' | 'warn' | 'error'>
}

export interface ComfySocketHandle {
  /** Fails when the socket closes before it is open. Nobody has to wait for it. */
  opened: Promise<void>
  /** Its handlers hear nothing from here on. */
  close(): void
}

const SOURCE = 'host-backend'
const PREVIEW = 1
const PNG = 2
const HEADER_BYTES = 8

export function openComfySocket({ baseUrl, token, clientId, log, ...handlers }: ComfySocketOptions): ComfySocketHandle {
  const address = new URL('/ws', baseUrl)
  address.protocol = 'ws:'
  address.searchParams.set('clientId', clientId)
  if (token) address.searchParams.set('token', token)
  const socket = new WebSocket(address)
  socket.binaryType = 'arraybuffer'
  const listening = new AbortController()
  const { signal } = listening
  const { promise: opened, resolve, reject } = Promise.withResolvers<void>()
  opened.catch(() => {})

  function receive({ data }: { data: unknown }) {
    try {
      if (typeof data === 'string') handlers.onJson(JSON.parse(data))
      else if (data instanceof ArrayBuffer) receivePreview(data)
    } catch (error) {
      log.warn(`Unhandled ComfyUI websocket message: ${error}`, SOURCE)
    }
  }

  function receivePreview(frame: ArrayBuffer) {
    const header = new DataView(frame)
    if (header.getUint32(0) !== PREVIEW) return
    const mime = header.getUint32(4) === PNG ? 'image/png' : 'image/jpeg'
    handlers.onBinaryPreview(mime, new Uint8Array(frame, HEADER_BYTES))
  }

  socket.addEventListener('message', receive, { signal })
  socket.addEventListener(
    'open',
    () => {
      log.info('ComfyUI websocket connection established', SOURCE)
      resolve()
    },
    { signal },
  )
  socket.addEventListener('error', () => log.error('ComfyUI websocket error', SOURCE), { signal })
  socket.addEventListener(
    'close',
    ({ code, reason }) => {
      log.info(`ComfyUI websocket connection closed: ${code}${reason && ` (${reason})`}`, SOURCE)
      reject(new Error(`ComfyUI websocket closed before opening (code ${code})`))
      handlers.onClose(code, reason)
    },
    { signal },
  )

  return {
    opened,
    close() {
      listening.abort()
      reject(new Error('ComfyUI websocket closed before opening (code 1000)'))
      try {
        socket.close()
      } catch (error) {
        log.warn(`Error closing ComfyUI websocket: ${extractMessage(error)}`, SOURCE)
      }
    },
  }
}
