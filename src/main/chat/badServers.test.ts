/*
 * Runs whole chat turns against a fake model endpoint that breaks off, refuses, rambles or answers
 * in odd shapes, and checks what the user is told, what is stored and how requests are sent again.
 * A test first starts `endpoint` with a function that writes each response, then builds a fresh
 * `world`, then runs a turn in it. The helpers at the top write event streams piece by piece or
 * plain bodies in one go. Both variables are shared by the whole file, so its tests have to run
 * one after another.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, test } from 'vitest'
import { chunk, startModelEndpoint, streamed, type ModelEndpoint } from '../../../tests/fakes/modelEndpoint.ts'
import type { ZmbxUiMessage } from '../../common/types/message.ts'
import { cloudModel, createChatWorld, localModel, turnRequest, userMessage, type ChatWorld } from './testWorld.ts'

let endpoint: ModelEndpoint
let world: ChatWorld
// Each test starts an endpoint of its own, so the old one has to stop before the variable is
// overwritten.
afterEach(async () => {
  await endpoint.stop()
})

const ENDED_EARLY = 'The server ended the answer before it was complete.'
const hello = chunk({ content: 'Hello' })
/**
 * The name doubles as the call's id and belongs in the first piece only; later pieces are matched
 * by `index`. So `call(0, undefined, ',[')` sends the index and the arguments, with no key for id
 * or name.
 */
const call = (index: number, name?: string, args?: string) =>
  chunk({
    tool_calls: [
      { index, ...(name && { id: name }), function: { ...(name && { name }), ...(args && { arguments: args }) } },
    ],
  })

/** Writes each piece by itself, so that they arrive apart. */
async function send(response: ServerResponse, ...pieces: (string | Uint8Array)[]) {
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for (const piece of pieces) {
    response.write(piece)
    // Lets the event loop turn before the next write. The response stays open afterwards: the
    // caller ends it, destroys it or leaves it hanging.
    await new Promise((resolve) => setImmediate(resolve))
  }
}
const sendAll =
  (...pieces: (string | Uint8Array)[]) =>
  async (response: ServerResponse) => {
    await send(response, ...pieces)
    response.end()
  }
const answerWith = (status: number, type: string, body: string) => (response: ServerResponse) =>
  response.writeHead(status, { 'content-type': type }).end(body)

/** A word, then events without one. Piles up nothing: the next piece is written when this one has left. */
async function sendWithoutEnd(
  response: ServerResponse,
  status = 200,
  events = 'data: {"choices":[]}\n\n'.repeat(1000),
) {
  response.writeHead(status, { 'content-type': 'text/event-stream' })
  response.write(hello)
  // Made once and before the loop, so that a close during a later wait can't be missed.
  const closed = new Promise((resolve) => response.once('close', resolve))
  // Nothing here ends the response: the loop runs until the client hangs up, so a client that kept
  // on reading would keep the test from ending.
  while (!response.destroyed) {
    // A full buffer waits for `drain`, which doesn't come once the client has gone; without
    // `closed` in the race the loop would hang here.
    if (!response.write(events)) await Promise.race([closed, new Promise((resolve) => response.once('drain', resolve))])
    // Needed even when the buffer has room: without a pause the loop would never let the
    // connection's close be noticed.
    await new Promise((resolve) => setImmediate(resolve))
  }
}

test('a model that goes round in circles is ended, and what people ask for is not', async () => {
  // Three lines that take turns, so no line equals the one before it, yet the text goes round.
  const circle = (turn: number) => `This is list ${turn % 3}. You can also find other articles like this on the site.\n`
  // Rows of the same shape with new numbers each time, such as `| 3 | 23757 | odd |`: alike, but
  // no repetition.
  const row = (number: number) => `| ${number} | ${number * 7919} | ${number % 2 ? 'odd' : 'even'} |\n`
  const say = (line: (number: number) => string) => Array.from({ length: 400 }, (_, at) => chunk({ content: line(at) }))
  // One sentence of 26 characters, ten times in each piece: 100 pieces make 26,000 characters of
  // tool input, 40 make 10,400. The JSON is left open, and only the long file below closes it.
  const write = (count: number) => [
    call(0, 'write', '{"content":"'),
    ...Array.from({ length: count }, () => call(0, undefined, 'One line like the others. '.repeat(10))),
  ]
  const answers = [say(circle), say(row), write(100), [...write(40), call(0, undefined, '"}')]]
  // Each request takes the next answer off the list, so the four questions must be asked in this
  // order and may cost one request each.
  endpoint = await startModelEndpoint((response) => sendAll(...answers.shift()!, streamed('Over.'))(response))
  world = createChatWorld()
  const ask = () => world.run(turnRequest('Hi', cloudModel(endpoint.url)))
  const [circling, counting, writing, longFile] = [await ask(), await ask(), await ask(), await ask()]
  expect(circling.errors).toEqual(['The model only repeated itself, so the answer ends here.'])
  expect([writing.errors, longFile.errors]).toEqual([circling.errors, []])
  // All 400 lines of the circle would be 28,800 characters, so fewer than 5000 shows that it was
  // cut off early. The table has 9,545 and gets past that mark without an error.
  expect(circling.text.length).toBeLessThan(5000)
  expect([counting.errors, counting.text.length > 5000]).toEqual([[], true])
})

const euro = Buffer.from(chunk({ content: '5 €' }))
/**
 * The euro sign takes three bytes in UTF-8, and this is the place behind the first. Neither half
 * can be decoded alone, so a reader has to keep the loose byte until the next piece.
 */
const insideTheLetter = euro.indexOf(Buffer.from('€')) + 1

const UNREADABLE = "The server sent something that can't be read as an answer."
const LOST = 'The connection to the server was lost before the answer was complete.'
const WEB_PAGE = "The server answered with a web page instead of a model's answer. Check its address."
const ENDLESS = 'The answer was stopped: the server kept on writing far beyond the allowed length.'
const errorEvent = (message: string) => `data: {"error":{"message":"${message}"}}\n\n`

type Answer = (response: ServerResponse) => unknown

// A row without a fourth entry must end without an error. The connection may close or die without
// harm once a finish reason or `[DONE]` has come; before that, and also behind an empty reason,
// the answer counts as broken off. Text that came before a failure is kept. The row with 400 calls
// goes beyond the 300 of `MOST_CALLS`. In the rows without end the later events hold no text, so
// counting the answer's letters would never stop them.
test.each<[string, Answer, text: string, error?: string]>([
  [
    'an unreadable line',
    sendAll(hello, 'data: {"choices":[{"delta"\n\n', chunk({ content: ' you' })),
    'Hello',
    UNREADABLE,
  ],
  ['an end in the middle of a letter', sendAll(hello, euro.subarray(0, insideTheLetter)), 'Hello', ENDED_EARLY],
  [
    'a letter in two pieces',
    sendAll(euro.subarray(0, insideTheLetter), euro.subarray(insideTheLetter), chunk({}, 'stop')),
    '5 €',
  ],
  ['an end without a reason', sendAll(hello), 'Hello', ENDED_EARLY],
  ['an end behind an empty reason', sendAll(chunk({ content: 'Hello' }, '')), 'Hello', ENDED_EARLY],
  [
    'an answer without a word',
    sendAll(chunk({}, 'content_filter')),
    '',
    'The model ended without an answer. Try again, or ask in other words.',
  ],
  ['only the word that it is done', sendAll(hello, 'data: [DONE]'), 'Hello'],
  ['a connection left open after the end', (response) => send(response, streamed('Hello')), 'Hello'],
  ['a connection that dies', (response) => send(response, hello).then(() => response.destroy()), 'Hello', LOST],
  [
    'a connection that dies behind the end',
    (response) => send(response, hello, chunk({}, 'stop')).then(() => response.destroy()),
    'Hello',
  ],
  ['a web page', answerWith(200, 'text/html', '\n<!doctype html><title>Log in</title>'), '', WEB_PAGE],
  [
    'a failure that calls itself a success',
    answerWith(200, 'application/json', '{\n "error": { "message": "No credits" } }'),
    '',
    'No credits',
  ],
  ['nothing at all', sendAll(), '', ENDED_EARLY],
  [
    'a failure inside the answer',
    sendAll(hello, errorEvent('device lost'), chunk({ content: 'x' }, 'stop')),
    'Hello',
    'device lost',
  ],
  [
    'a failure in a field of its own',
    sendAll(hello, 'error: {"code":500,"message":"out of memory"}\n\n'),
    'Hello',
    'out of memory',
  ],
  [
    'a failure as a page',
    answerWith(502, 'text/html', '<h1>Bad Gateway</h1>'),
    '',
    'The server answered with HTTP 502 Bad Gateway.',
  ],
  [
    'a failure with its reason',
    answerWith(400, 'application/json', '{"error":{"message":"context too long"}}'),
    '',
    'context too long',
  ],
  [
    'a failure in another shape',
    answerWith(422, 'application/json', '{"message":"no such model"}'),
    '',
    'no such model',
  ],
  [
    'a failure in a list',
    answerWith(400, 'application/json', '[{"error":{"message":"API key not valid"}}]'),
    '',
    'API key not valid',
  ],
  ['a failure as one text', answerWith(404, 'application/json', '{"error":"no such model"}'), '', 'no such model'],
  ['a failure as a detail', answerWith(401, 'application/json', '{"detail":"No token"}'), '', 'No token'],
  [
    'a failure field by field',
    answerWith(422, 'application/json', '{"detail":[{"loc":["body","model"],"msg":"Field required"},{"msg":"No"}]}'),
    '',
    'body.model: Field required; No',
  ],
  [
    'a failure of another server',
    answerWith(
      429,
      'application/json',
      JSON.stringify({ error: { message: 'Provider returned error', metadata: { raw: '{"error":"Too busy"}' } } }),
    ),
    '',
    'Provider returned error: Too busy',
  ],
  [
    'a failure in plain words',
    answerWith(429, 'text/plain', 'Try again in 12 s'),
    '',
    'The server answered with HTTP 429 Too Many Requests: Try again in 12 s',
  ],
  ['a failure as one text inside the answer', sendAll(hello, 'data: {"error":"no memory"}\n\n'), 'Hello', 'no memory'],
  [
    'a call without a bottom',
    sendAll(
      hello,
      call(0, 'searchWeb', '{"query":"[\\"["'),
      ...Array(600).fill(call(0, undefined, ',[')),
      chunk({}, 'stop'),
    ),
    'Hello',
    UNREADABLE,
  ],
  [
    'calls without end',
    sendAll(hello, ...Array.from({ length: 400 }, (_, index) => call(index, `call${index}`, '{}')), chunk({}, 'stop')),
    'Hello',
    ENDLESS,
  ],
  [
    'a failure without end',
    (response) => sendWithoutEnd(response, 500),
    '',
    'The server answered with HTTP 500 Internal Server Error.',
  ],
  ['an answer without end', (response) => sendWithoutEnd(response), 'Hello', ENDLESS],
  [
    'an answer without end in large pieces',
    (response) => sendWithoutEnd(response, 200, `data: {"choices":[],"x":"${'x'.repeat(5_000_000)}"}\n\n`),
    'Hello',
    ENDLESS,
  ],
])('the server sends %s', async (_, answer, text, error) => {
  endpoint = await startModelEndpoint(answer)
  world = createChatWorld({ localServer: () => endpoint.url })
  const request = turnRequest('Hi', localModel({ readiness: undefined, maxOutputTokens: 5 }))
  const told = await world.run(request)

  // The error is told exactly once, or not at all.
  expect([told.text, told.errors]).toEqual([text, error === undefined ? [] : [error]])
  // Behind the user's message, the stored thread must hold the same text as the window got, also
  // when the answer failed. Parts without text, such as step marks, drop out.
  const answers = world.saved.at(-1)!.messages.slice(1) as { parts: { text?: string }[] }[]
  expect(answers.flatMap(({ parts }) => parts.flatMap((part) => part.text ?? [])).join('')).toBe(text)
  // However the answer ended, its stream must no longer count as active, even where the server
  // left the connection open.
  expect(world.models.chatInferenceStreamsActive()).toBe(0)
})

test('a model that thinks until its tokens are used up has not answered', async () => {
  // The thought sets `hasWords`, but there is no text and no call, so the finish reason `length`
  // leads to the advice about tokens. Without the thought, the user would read that the model
  // ended without an answer.
  endpoint = await startModelEndpoint(sendAll(chunk({ reasoning_content: 'Hm' }), chunk({}, 'length')))
  world = createChatWorld({ localServer: () => endpoint.url })
  expect((await world.run(turnRequest('Hi', localModel()))).errors).toEqual([
    'The model was still thinking when it ran out of tokens. Raise “Max tokens” in the settings, or switch “Thinking” off.',
  ])
})

// The first row cuts the JSON inside a key: `{"que` and `ry":"ice"}` only make sense once joined.
// In the second the model sends `null` as its input, and the tool gets an empty object.
test.each([
  ['in pieces arrives whole', ['{"que', 'ry":"ice"}'], { query: 'ice' }],
  ['without input runs', ['null'], {}],
])('a tool call %s', async (_, pieces, input) => {
  // Counts requests: the first is answered with the call, the one that brings the tool's result
  // with the closing text.
  let steps = 0
  endpoint = await startModelEndpoint((response) =>
    (steps += 1) === 1
      ? sendAll(
          call(0, 'searchWeb'),
          ...pieces.map((piece) => call(0, undefined, piece)),
          chunk({}, 'tool_calls'),
        )(response)
      : sendAll(streamed('Done'))(response),
  )
  const inputs: unknown[] = []
  world = createChatWorld({
    localServer: () => endpoint.url,
    tools: { byName: { searchWeb: (input) => void inputs.push(input) } },
  })
  const tools = [{ name: 'searchWeb', description: '', inputSchema: { type: 'object' } }]
  const { text, errors } = await world.run(turnRequest('Hi', localModel(), { tools }))
  // A single entry in `inputs` shows that the tool ran once, with the whole input and not with a
  // piece of it.
  expect([text, errors, inputs]).toEqual(['Done', [], [input]])
})

test('a thought that never ends is over with its step', async () => {
  // The tag is never closed, so the end of the thought has to come from our side.
  const thought = chunk({ content: '<think>Hm' })
  // The first step ends regularly with a call, the second breaks off with an error; the open
  // thought has to be closed in both.
  const answers = [thought + call(0, 'searchWeb', '{}') + chunk({}, 'tool_calls'), thought + errorEvent('No credits')]
  endpoint = await startModelEndpoint((response) => sendAll(answers.shift()!)(response))
  world = createChatWorld({ tools: { byName: { searchWeb: () => 'ice' } } })
  const tools = [{ name: 'searchWeb', description: '', inputSchema: { type: 'object' } }]
  const { chunks } = await world.run(turnRequest('Hi', cloudModel(endpoint.url), { tools }))
  // Deltas and other chunks are left out, as only the order counts: each thought must end before
  // the `finish-step` or the `error` behind it.
  const ends = ['reasoning-start', 'reasoning-end', 'finish-step', 'error']
  expect(chunks.map(({ type }) => type).filter((type) => ends.includes(type))).toEqual([
    'reasoning-start',
    'reasoning-end',
    'finish-step',
    'reasoning-start',
    'reasoning-end',
    'error',
  ])
})

test('an answer may be about the tags that set thoughts apart', async () => {
  endpoint = await startModelEndpoint(sendAll(streamed('<think>Hm</think>Put it between <think></think> tags.')))
  world = createChatWorld()
  const { text, errors } = await world.run(turnRequest('Hi', cloudModel(endpoint.url)))
  // The first pair of tags holds the thought. The empty pair inside the answer disappears, and the
  // words on both sides of it must stay text; how much white space is left between them doesn't
  // matter.
  expect([text, errors]).toEqual([expect.stringMatching(/^Put it between\s+tags\.$/), []])
})

interface SentMessage {
  role: string
  content: unknown
  reasoning_content?: string
  tool_calls?: { id: string }[]
  tool_call_id?: string
}
type SentBody = Record<string, unknown> & { messages: SentMessage[] }

const refusal = (message: string, more: object = {}) => JSON.stringify({ error: { message, ...more } })

// Each function plays the server's check: it returns the body of a refusal, or something falsy
// when the request suits it. The last number counts all requests. Two are always accepted, one for
// the tool call and one for the closing text, and the rest were refused. The first row has 4, as
// the limit and the temperature are refused one after the other; the others have 3, so what was
// learned from a refusal must still hold in the next step.
test.each<[string, status: number, (body: SentBody) => string | false | undefined, requests: number]>([
  [
    'the limit of the answer by its old name, and a temperature',
    400,
    (body) => {
      // Names one field at a time, so the second only comes up after the first has been put right.
      const param = ['max_tokens', 'temperature'].find((name) => name in body)
      return param && refusal(`Unsupported value: '${param}'`, { param, code: 'unsupported_value' })
    },
    4,
  ],
  [
    'what the model thought before it called a tool',
    400,
    ({ messages }) =>
      messages.some((message) => 'reasoning_content' in message) &&
      refusal("'messages.4' : for 'role:assistant' (property 'reasoning_content' is unsupported)"),
    3,
  ],
  [
    'options of the stream',
    422,
    (body) =>
      'stream_options' in body &&
      '{"detail":[{"type":"extra_forbidden","loc":["body","stream_options"],"msg":"Extra inputs are not permitted"}]}',
    3,
  ],
  [
    'ids of another provider',
    400,
    ({ messages }) => {
      // Calls and results both carry the id, and both are checked.
      const ids = messages.flatMap((message) => [
        message.tool_call_id,
        ...(message.tool_calls ?? []).map(({ id }) => id),
      ])
      // `call_1` fails by its underscore and its length of 6, and `comfyUI`, the id of the new
      // call, by its length of 7.
      const wrong = ids.find((id) => id !== undefined && !/^[a-z0-9]{9}$/i.test(id))
      return wrong && `{"message":"Tool call id was ${wrong} but must be a-z, A-Z, 0-9, with a length of 9."}`
    },
    3,
  ],
  [
    'a prompt right after a tool’s result',
    400,
    ({ messages }) =>
      messages.some(({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool') &&
      `{"message":"Unexpected role 'user' after role 'tool'"}`,
    3,
  ],
  [
    'pictures of earlier, and of tools',
    422,
    ({ messages }) =>
      messages.some(({ content }) => JSON.stringify(content)?.includes('image_url')) &&
      '{"error":{"message":"messages[1]: unknown variant `image_url`, expected `text`"}}',
    3,
  ],
])('a server that refuses %s gets the request as it wants it', async (_, status, refuse, requests) => {
  const answers = [
    chunk({ reasoning_content: 'Hm' }) + call(0, 'comfyUI', '{}') + chunk({}, 'tool_calls'),
    streamed('Done'),
  ]
  // An answer is taken off the list only when the request is accepted, so a refused one can be
  // sent again and still get it.
  endpoint = await startModelEndpoint((response, { body }) => {
    const refused = refuse(JSON.parse(body))
    return refused ? answerWith(status, 'application/json', refused)(response) : sendAll(answers.shift()!)(response)
  })
  // The tool returns a picture, so the second step has one from a tool besides the user's own.
  const painted = { images: [{ type: 'image', imageUrl: 'data:image/png;base64,AA==' }] }
  world = createChatWorld({ tools: { byName: { comfyUI: () => painted } } })
  const tools = [{ name: 'comfyUI', description: '', inputSchema: { type: 'object' } }]
  // An earlier answer that ends with a tool's result. It brings an id of another form into the
  // first request, and a user's message follows right behind it.
  const stopped: ZmbxUiMessage = {
    id: 'stopped',
    role: 'assistant',
    parts: [
      { type: 'dynamic-tool', toolName: 'x', toolCallId: 'call_1', state: 'output-available', input: {}, output: 1 },
    ],
  }
  const picture: ZmbxUiMessage = {
    ...userMessage('Hi'),
    parts: [{ type: 'file', mediaType: 'image/png', url: 'data:image/png;base64,AA==' }],
  }
  // Sets what the rows refuse: a temperature, a limit for the answer, and pictures.
  const model = cloudModel(endpoint.url, { temperature: 0.7, maxOutputTokens: 100, supportsVision: true })
  const messages = [picture, stopped, userMessage('And?', 'next')]
  const { text, errors } = await world.run(turnRequest('', model, { tools, messages }))
  expect([text, errors, endpoint.requests.length]).toEqual(['Done', [], requests])
  const last = JSON.parse(endpoint.requests.at(-1)!.body)
  // The limit must survive the change of its name: either field may carry it, but the value stays
  // 100.
  expect(last.max_tokens ?? last.max_completion_tokens).toBe(100)
})

// The first five refusals mean that the model can't use tools at all, so the turn goes on without
// them. The last one only objects to their number.
test.each([
  ['Hello', 'registry/library/gemma:2b does not support tools'],
  ['Hello', 'No endpoints found that support tool use. Try disabling "searchWeb".'],
  ['Hello', '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'],
  ['Hello', 'Function calling is not enabled for models/gemma'],
  ['Hello', '`tools` is not supported with this model.'],
  ['', 'This model supports at most 128 tools.'],
])(
  'a model without tools answers without them, and one that gets too many says so: "%s" after "%s"',
  async (text, words) => {
    // This server would answer any request without tools, so the empty text in the last row shows
    // that they weren't quietly dropped there.
    endpoint = await startModelEndpoint((response, { body }) =>
      'tools' in JSON.parse(body)
        ? answerWith(400, 'application/json', refusal(words))(response)
        : sendAll(streamed('Hello'))(response),
    )
    world = createChatWorld({ tools: { byName: { searchWeb: () => ({}) } } })
    const tools = [{ name: 'searchWeb', description: '', inputSchema: { type: 'object' } }]
    expect(await world.run(turnRequest('Hi', cloudModel(endpoint.url), { tools }))).toMatchObject({
      text,
      errors: text ? [] : [expect.stringContaining(words)],
    })
  },
)

test('a provider gets its key, and no one else ever sees it', async () => {
  const key = 'sk-very-secret'
  // The path picks the behaviour: one address repeats the key in its error, one redirects to the
  // working address, and the rest answer properly.
  endpoint = await startModelEndpoint((response, { path }) =>
    path.startsWith('/quotes')
      ? answerWith(401, 'application/json', `{"error":{"message":"Wrong key ${key}"}}`)(response)
      : path.startsWith('/elsewhere')
        ? response.writeHead(307, { location: `${endpoint.url}/v1/chat/completions` }).end()
        : sendAll(streamed('<think>Hm</think>Hello'))(response),
  )
  world = createChatWorld({ readKey: () => key })
  const ask = async (base: string) => (await world.run(turnRequest('Hi', cloudModel(base)))).errors
  expect(await ask(`${endpoint.url}/v1`)).toEqual([])
  // The list must match in length too, so the first question took exactly one request, with the
  // key in its header.
  expect(endpoint.requests).toMatchObject([
    { path: '/v1/chat/completions', headers: { authorization: `Bearer ${key}` } },
  ])
  expect(JSON.parse(endpoint.requests[0]!.body)).toMatchObject({ model: 'maker/model' })
  expect(world.saved.at(-1)?.messages.at(-1)).toMatchObject({
    parts: [{ type: 'step-start' }, { type: 'reasoning', text: 'Hm' }, { type: 'text', text: 'Hello' }],
  })

  // The server's own words are shown, but with the key in them replaced.
  expect(await ask(`${endpoint.url}/quotes`)).toEqual(['Wrong key ***'])
  expect(await ask(`${endpoint.url}/elsewhere`)).toEqual([
    `${endpoint.url} redirects to another address, which is not followed. Check its address.`,
  ])
  // One request for each of the three questions. A redirect that was followed would have made a
  // fourth, as it points back to this endpoint.
  expect(endpoint.requests).toHaveLength(3)
  // Looks through everything the world recorded as events, so the key may not turn up in any field
  // of them.
  expect(JSON.stringify(world.events)).not.toContain(key)
})
