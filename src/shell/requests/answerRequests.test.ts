/*
 * Sends 300 picture requests through a fake browser session, which hands the test its listener and
 * leaves each answer pending until the test releases it. Comparing reads begun with answers
 * released shows how far reading runs ahead.
 */
import { expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { answerRequests, type RequestOptions } from './answerRequests.ts'

test('of hundreds of pictures only a few lie in memory until the browser has taken them', async () => {
  let ask = (_paused: object) => {}
  const taken: (() => void)[] = []
  const browser = {
    on: (name: string, listener: typeof ask) => void (name === 'Fetch.requestPaused' && (ask = listener)),
    tell() {},
    send: () => new Promise<void>((resolve) => taken.push(resolve)),
  } as unknown as DevToolsSession
  const read = vi.fn(async () => ({ status: 200, headers: {}, body: new Uint8Array() }))
  answerRequests(browser, {
    documentFolder: '',
    requests: { permissions: [] },
    schemes: { 'zmbx-media': read },
    log: (_level: string, message: string) => expect.unreachable(message),
  } as unknown as RequestOptions)
  // With an origin that is neither the document's nor a scheme's twin, the answer would be 403 and
  // `read` would never run.
  const headers = { origin: 'https://media.zembrix.localhost' }
  for (let picture = 0; picture < 300; picture += 1) {
    ask({ requestId: `${picture}`, request: { url: `zmbx-media://media/${picture}.png`, method: 'GET', headers } })
  }
  for (let given = 1; given <= 300; given += 1) {
    await vi.waitUntil(() => taken.length > 0)
    // Eight turns let 8 reads begin before the first release, so the first difference is 7.
    expect(read.mock.calls.length - given).toBeLessThan(10)
    taken.shift()!()
  }
  expect(read).toHaveBeenCalledTimes(300)
})
