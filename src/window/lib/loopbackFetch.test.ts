/*
 * Runs the loopback fetch functions against a fake service that checks the token and a fake host
 * that hands it out. A test moves accepted and known as a restart would, then reads from the
 * recorded requests which tokens went out and in what order.
 */
import { beforeEach, expect, test } from 'vitest'
import { fakeAiBackend, type FakeAiBackend } from '../testing/aiBackend.ts'
import { fakeHostApi, type FakeHostApi } from '../testing/hostApi.ts'
import { comfyFetch, invalidateBackendAuthToken, qwen3TtsFetch, zmbxFetch } from './loopbackFetch.ts'

let host: FakeHostApi
let service: FakeAiBackend
/** What the service takes, and what the main process says it takes. */
let accepted: string
let known: string

beforeEach(() => {
  // Tokens are cached in the module and outlast a test; one left over would be sent without the
  // host being asked.
  invalidateBackendAuthToken('ai-backend')
  invalidateBackendAuthToken('qwen3-tts-backend')
  accepted = known = 'first'
  host = fakeHostApi({ getBackendAuthToken: () => known })
  service = fakeAiBackend({
    '/api/x': () =>
      new Response(null, { status: service.requests.at(-1)?.headers['x-zmbx-auth'] === accepted ? 200 : 401 }),
    '/api/forbidden': () => new Response(null, { status: 403 }),
  })
})

const ask = (path = 'x') =>
  zmbxFetch(`http://127.0.0.1:1/api/${path}`, { headers: { Authorization: 'Bearer hf_mine' } })
const sent = () => service.requests.map(({ headers }) => [headers.authorization, headers['x-zmbx-auth']])

test('the token is asked for once, and goes beside what the caller sends', async () => {
  await ask()
  await ask()
  expect({ sent: sent(), asked: host.callsOf('getBackendAuthToken') }).toEqual({
    sent: [
      ['Bearer hf_mine', 'first'],
      ['Bearer hf_mine', 'first'],
    ],
    asked: [['ai-backend']],
  })
})

test('a service that was started again gets the request a second time, with its new token', async () => {
  await ask()
  accepted = known = 'second'
  // The cache still holds 'first', which gets 401; only then is 'second' loaded and sent, so two
  // calls make three requests.
  expect((await ask()).status).toBe(200)
  expect(sent().map(([, token]) => token)).toEqual(['first', 'first', 'second'])
})

test('a start that the window ordered costs no rejected request, and no other service its token', async () => {
  await ask()
  await qwen3TtsFetch('http://127.0.0.1:1/api/x')
  accepted = known = 'second'
  invalidateBackendAuthToken('ai-backend')
  await ask()
  // This path answers 403 whatever the token, so the cached 'first' shows as it is; /api/x would
  // answer 401 and add a request.
  await qwen3TtsFetch('http://127.0.0.1:1/api/forbidden')
  expect(sent().map(([, token]) => token)).toEqual(['first', 'first', 'second', 'first'])
})

test.for([
  { what: 'without a token there is no header and no second try', path: 'x', token: '', status: 401 },
  { what: 'another refusal is final', path: 'forbidden', token: 'first', status: 403 },
])('$what', async ({ path, token, status }) => {
  known = token
  expect((await ask(path)).status).toBe(status)
  // An empty token sets no header, and asking the host again after the 401 gives nothing new, so
  // one request is all.
  expect(sent()).toEqual([['Bearer hf_mine', token || undefined]])
})

test('ComfyUI gets its token in the form that it knows', async () => {
  await comfyFetch('http://127.0.0.1:1/api/x', { method: 'POST' })
  // The fake looks only at x-zmbx-auth, so it answers 401 and the same request goes out twice.
  expect(sent()).toContainEqual(['Bearer first', undefined])
})
