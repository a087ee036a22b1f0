/*
 * Runs the uploads registry against a real HTTP server on the loopback address. One test sends a
 * body in two pieces and compares the answer, the other stops a request halfway. Both leave the
 * start unawaited while they add pieces, because its promise settles only once the request is
 * over.
 */
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import type { RequestContext, ShellWindow } from '../../shell/types.ts'
import { buildUploadsRegistry } from './uploads.ts'

/**
 * This sender never reports an event, so no page end cuts an upload short here.
 */
const context: RequestContext = { sender: { on: () => () => {} } as unknown as ShellWindow }
const piece = new Uint8Array(1000).fill(7)

async function startServer(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1')
  // Connections still open go first, because closing the server alone lets them finish in their
  // own time.
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

test('a request reaches the server piece by piece, with its length, and its answer comes back', async () => {
  const first = Promise.withResolvers<void>()
  const url = await startServer(async (request, response) => {
    let size = 0
    for await (const part of request) {
      size += (part as Buffer).length
      first.resolve()
    }
    response.writeHead(422, { 'X-Length': request.headers['content-length'] }).end(`${size} ${request.headers.a}`)
  })
  const uploads = buildUploadsRegistry()
  const answer = uploads['uploads:start'](context, 'a', { url, headers: { a: 'b' }, size: 2000 })
  await uploads['uploads:add'](context, 'a', piece)
  // A sender that collected the whole body first would hang here, as the second piece waits for
  // the first to arrive.
  await first.promise
  await uploads['uploads:add'](context, 'a', piece)
  expect(await answer).toMatchObject({ status: 422, headers: { 'x-length': '2000' }, body: '2000 b' })
})

test('one that is stopped ends the request, and nobody waits with the next piece', async () => {
  const [begun, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const url = await startServer((request, response) => {
    response.on('close', ended.resolve)
    request.on('data', () => begun.resolve())
  })
  const uploads = buildUploadsRegistry()
  const answer = uploads['uploads:start'](context, 'a', { url, headers: {}, size: 2000 })
  await uploads['uploads:add'](context, 'a', piece)
  await begun.promise
  await uploads['uploads:stop'](context, 'a')
  await expect(answer).rejects.toThrow('abort')
  await ended.promise
  // The id is gone once the answer has rejected, so this finds no upload and returns at once.
  await uploads['uploads:add'](context, 'a', piece)
})
