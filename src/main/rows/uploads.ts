/**
 * Sends large requests for the window. Its own ones come by this process with their whole body, in one message behind which
 * everything else waits; here the body comes in pieces, and goes on to the server as it comes.
 */
import type { uploadsRows } from '../../common/types/rows/uploads.ts'
import { fetchRemote } from '../chat/model/httpClients.ts'
import { duringPage } from '../kernel/window/duringPage.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

interface Upload {
  body: WritableStreamDefaultWriter<Uint8Array>
  end: AbortController
}

export function buildUploadsRegistry(): InvokeHandlers<typeof uploadsRows> {
  const uploads = new Map<string, Upload>()

  return {
    'uploads:start': ({ sender }, id, { url, headers, size }) =>
      duringPage(sender, async (pageEnd) => {
        const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
        const upload = { body: writable.getWriter(), end: new AbortController() }
        uploads.set(id, upload)
        try {
          const response = await fetchRemote(url, {
            method: 'POST',
            // With a length: many small servers don't read a body that comes without one.
            headers: { ...headers, 'content-length': String(size) },
            body: readable,
            signal: AbortSignal.any([pageEnd, upload.end.signal]),
          })
          const { status, statusText } = response
          return { status, statusText, headers: Object.fromEntries(response.headers), body: await response.text() }
        } finally {
          uploads.delete(id)
          // Whoever still adds to it learns that nobody reads on.
          upload.body.abort().catch(() => {})
        }
      }),
    'uploads:add': (_context, id, piece) => uploads.get(id)?.body.write(piece),
    'uploads:stop': (_context, id) => uploads.get(id)?.end.abort(),
  }
}
