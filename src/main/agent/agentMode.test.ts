/*
 * Runs whole agent turns, each test in a world of its own, against a fake model server that most
 * of them share. The prompt is the script: lines such as !say, !think or !hang tell the server
 * what to answer, and answers() strings together one step for each model request. What run
 * resolves with is what the window was told: chunks, states, text, tool results, errors and the
 * last event. Beside that, the tests look at the files on disk and at the requests that the server
 * received. The shared server's list of requests grows from test to test, so they take the last
 * one or count from a number noted before.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import { chunk, streamed } from '../../../tests/fakes/modelEndpoint.ts'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import { ENGLISH, failure, type TextCode } from '../../common/lib/codedTexts.ts'
import type { ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { AgentTracing, TracedTurn } from '../observability/tracing/agentRun.ts'
import type { AgentCapability } from './capabilities/capability.ts'
import { createWebCapability } from './capabilities/web.ts'
import type { SendModelRequest } from './runtime/modelCalls.ts'
import { answers, call, createAgentWorld } from './testing/agentWorld.ts'
import { textResult, type AgentTool } from './tools/agentTool.ts'

let server: RunningLlamaServer

beforeAll(async () => {
  server = await startLlamaServer({}, ['--ctx-size', '32768'])
})
afterAll(() => server.stop())

test('an agent writes, edits and reads a file in its folder, and tells what it did', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  const told = await world.run(
    answers(
      `!think A plan first.\n${call('write', { path: 'notes/plan.md', content: 'one\r\ntwo\r\n' })}`,
      call('edit', { path: 'notes/plan.md', edits: [{ oldText: 'two', newText: 'three' }] }),
      call('read', { path: 'notes/plan.md' }),
      '!say The plan is written.',
    ),
  )
  expect(told).toMatchObject({
    answer: { success: true },
    states: ['queued', 'running'],
    text: 'The plan is written.',
    errors: [],
    last: 'agent-turn-done',
  })
  // The file has Windows line ends and the edit names only the word, so both must come through the
  // replacement untouched.
  expect(readFileSync(join(world.workspace, 'notes/plan.md'), 'utf8')).toBe('one\r\nthree\r\n')
  expect(told.results).toEqual([
    expect.stringContaining('notes/plan.md'),
    'Successfully replaced 1 block(s) in notes/plan.md.',
    'one\r\nthree\r\n',
  ])
  await world.shutdownAgentMode()
})

test('a conversation goes on after a restart, also when its file was torn', async () => {
  const before = createAgentWorld({ server: () => server.baseUrl })
  await before.run('!say The word is heron.')
  await before.shutdownAgentMode()
  const pointers = JSON.parse(readFileSync(join(before.appData, 'agent-sessions.json'), 'utf8'))
  const file = pointers['zmbx-agent-1'].sessionFilePath
  // Half an entry without its line end, as a crash in the middle of a write leaves it. The entries
  // before it must still count.
  writeFileSync(file, `${readFileSync(file, 'utf8')}{"type":"mess`)

  const after = createAgentWorld({ server: () => server.baseUrl, appData: before.appData })
  const config = { workspaceDir: before.workspace }
  await after.run('!say One more.', config)
  await after.run('!say And another.', config)
  const [request] = (await server.requests()).slice(-1)
  const { messages } = request.body as { messages: { role: string; content: unknown }[] }
  // Three answers were given, but the last request was sent before its own answer existed, so it
  // holds two.
  expect(messages.filter(({ role }) => role === 'assistant').map(({ content }) => content)).toEqual([
    'The word is heron.',
    'One more.',
  ])
  await after.shutdownAgentMode()
})

test('what the disk once refused is missing from no conversation', async () => {
  const before = createAgentWorld({ server: () => server.baseUrl })
  await before.run('!say One.')
  const folder = join(before.appData, 'pi/sessions')
  const file = join(folder, readdirSync(folder)[0]!)
  await whileHeld(file, () => before.run('!say Two.'))
  for (const word of ['Three', 'Four']) await before.run(`!say ${word}.`)
  // No turn follows this one, unlike the first refusal, so “Five.” must have reached the file by
  // the time the shutdown is done.
  await whileHeld(file, () => before.run('!say Five.'))
  await before.shutdownAgentMode()
  expect(await saidBefore(before)).toEqual(['One.', 'Two.', 'Three.', 'Four.', 'Five.'])
})

test('a list of conversations that can’t be read for a moment costs none of them', async () => {
  const before = createAgentWorld({ server: () => server.baseUrl })
  await before.run('!say One.')
  await before.shutdownAgentMode()
  const after = createAgentWorld({ server: () => server.baseUrl, appData: before.appData })
  const config = { workspaceDir: before.workspace }
  const refused = await whileHeld(join(before.appData, 'agent-sessions.json'), () => after.run('!say Two.', config))
  // A list that exists but can't be read must not pass for an empty one: saving that would lose
  // the conversation from before. So the turn fails instead.
  expect(refused.errors).toEqual([expect.stringContaining('EISDIR')])
  await after.shutdownAgentMode()
  // “Two.” is missing because its turn was refused, not because it was lost.
  expect(await saidBefore(before)).toEqual(['One.'])
})

/** Nobody can read or write it meanwhile. */
async function whileHeld<Result>(file: string, work: () => Promise<Result>): Promise<Result> {
  // An empty folder takes the file's name, so opening the file to read or write fails, and with
  // another error than for a missing one.
  renameSync(file, `${file}.away`)
  mkdirSync(file)
  try {
    return await work()
  } finally {
    // The folder has to go before the file gets its name back. rmdirSync takes only an empty one,
    // so it would also reveal that something was put inside.
    rmdirSync(file)
    renameSync(`${file}.away`, file)
  }
}

/** What the agent knows of its own answers after the next start. */
async function saidBefore({ appData, workspace }: { appData: string; workspace: string }): Promise<string[]> {
  // A new world on the same data has to take the conversation from the disk. Its own “Hello.” is
  // not in the result, as the request goes out before that answer.
  const world = createAgentWorld({ server: () => server.baseUrl, appData })
  await world.run('!say Hello.', { workspaceDir: workspace })
  await world.shutdownAgentMode()
  return (await lastBody()).messages.flatMap(({ role, content }) => (role === 'assistant' ? content : []))
}

/**
 * A turn gets these tools only if it lists 'test' among its capabilities. What `more` holds comes
 * last and so may replace buildTools, too.
 */
const byName = (tools: AgentTool[], more: Partial<AgentCapability> = {}): AgentCapability => ({
  id: 'test',
  label: 'Test',
  summary: 'For tests.',
  buildTools: () => tools,
  ...more,
})
const tool = (name: string, execute: AgentTool['execute']): AgentTool => ({
  name,
  label: name,
  description: name,
  parameters: { type: 'object' },
  execute,
})
/**
 * Knows the shared server only, and has to be called before another turn sends something there.
 */
const lastBody = async () => (await server.requests()).at(-1)!.body as { messages: Message[]; tools?: Tool[] }
interface Message {
  role: string
  content: string
}
interface Tool {
  function: { name: string }
}

test('a server that numbers its calls anew after a restart repeats no id', async () => {
  const appData = temporaryFolder()
  const workspaceDir = temporaryFolder()
  const ids: string[] = []
  // Each round is a new start of the application on the same folders, with a server that begins at
  // call_0 again.
  for (let start = 0; start < 2; start += 1) {
    const steps = [
      chunk({ tool_calls: [{ index: 0, id: 'call_0', function: { name: 'ls', arguments: '{}' } }] }, 'tool_calls'),
      streamed('Done.'),
    ]
    // The first request gets the tool call, the second the closing text. The address given to the
    // world is not used for them.
    const createModelFetch = () => async () =>
      new Response(steps.shift(), { headers: { 'Content-Type': 'text/event-stream' } })
    const world = createAgentWorld({ server: () => 'http://127.0.0.1:1', appData, createModelFetch })
    const { chunks } = await world.run('Look', { workspaceDir })
    ids.push(...chunks.flatMap((one) => (one.type === 'tool-output-available' ? [one.toolCallId] : [])))
    await world.shutdownAgentMode()
  }
  // The second call_0 gets a suffix, since the conversation already holds one. With equal ids, a
  // result could belong to either call.
  expect(ids).toEqual(['call_0', 'call_0_2'])
})

test('a tool call that the output limit cut off does not run', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  // The arguments end in the middle of a string, and the answer gives the length limit as its
  // reason to finish.
  const cut = '!call write {"path":"half.txt","content":"only ha\n!finish length'
  const told = await world.run(answers(cut, '!say Then not.'))
  // What did arrive would make a file with half its content, so nothing may be written. The model
  // is told of the cut and goes on with the next step.
  expect(existsSync(join(world.workspace, 'half.txt'))).toBe(false)
  expect(told).toMatchObject({ text: 'Then not.', results: [expect.stringContaining('cut off')] })
  await world.shutdownAgentMode()
})

// The last column names the chunk that has to be there before the stop. A silent model sends none,
// so there the request alone is waited for.
test.each<[what: string, prompt: string, begun?: ZmbxUiMessageChunk['type']]>([
  ['the model is silent', '!hang'],
  ['the model writes', `!say ${'word '.repeat(50)}\n!hang`, 'text-delta'],
  ['a command runs', call('bash', { command: 'while true; do sleep 0.01; done' }), 'tool-input-available'],
  ['a tool listens to nobody', call('deaf', {}), 'tool-input-available'],
])('stop means stop: %s', async (_what, prompt, begun) => {
  // Never settles and doesn't look at a signal, so the turn can't end by waiting for it.
  const deaf = tool('deaf', () => new Promise(() => {}))
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [byName([deaf])] })
  // Requests of earlier tests are in the list as well; one more than now means that this turn has
  // reached the model.
  const asked = (await server.requests()).length
  const running = world.run(prompt, { capabilities: ['test'] })
  await expect.poll(async () => (await server.requests()).length).toBeGreaterThan(asked)
  await expect.poll(() => !begun || world.toldOf('turn-1').chunks.some(({ type }) => type === begun)).toBe(true)
  // The first call names a turn that isn't running, the second the one that is. A single
  // 'cancelled' among the ends shows that the turn ended once, and no error is told.
  world.cancelAgentTurn('zmbx-agent-1', 'another turn')
  world.cancelAgentTurn('zmbx-agent-1', 'turn-1')
  const { last, errors } = await running
  expect([last, errors, world.ends.map(({ outcome }) => outcome)]).toEqual(['agent-turn-done', [], ['cancelled']])
  // The session has to be free again, although the promise of the deaf tool is still open.
  expect((await world.run('!say Here again.', { capabilities: ['test'] })).text).toBe('Here again.')
  await world.shutdownAgentMode()
})

test('an answer that the end of the application breaks off says so', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  const running = world.run('!say Half of it is done.\n!hang')
  // Waits until the text has arrived, so that the shutdown falls into the middle of the answer.
  await expect.poll(() => world.toldOf('turn-1').text).toBe('Half of it is done.')
  await world.shutdownAgentMode(true)
  // A stop by the user leaves no error, but this end does; otherwise half an answer could pass for
  // a whole one.
  expect(await running).toMatchObject({ errors: ['Zembrix was closed.'], last: 'agent-turn-done' })
})

test('neither the window nor the model gets a picture of many megabytes from a tool', async () => {
  const paper = sharp({ create: { width: 2000, height: 1500, channels: 3, background: 'white' } })
  // Without compression, 2000 × 1500 pixels of 3 bytes stay about 9 MB, which base64 turns into
  // some 12 million characters.
  const data = (await paper.png({ compressionLevel: 0 }).toBuffer()).toString('base64')
  const look = tool('look', async () => ({ content: [{ type: 'image', data, mimeType: 'image/png' }], details: {} }))
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [byName([look])] })
  const { chunks } = await world.run(answers(call('look', {}), '!say Seen.'), { capabilities: ['test'] })
  const output = chunks.find((chunk) => chunk.type === 'tool-output-available')?.output
  expect(output).toMatchObject({ content: [{ type: 'image', mimeType: 'image/png' }] })
  // Measures the whole output with its base64 text: from some 12 million characters it must come
  // down below 200,000 and still be a picture.
  expect(JSON.stringify(output).length).toBeLessThan(200_000)
  await world.shutdownAgentMode()
})

test('a turn is stopped while a capability never gets ready', async () => {
  const late = tool('late', async () => textResult('here'))
  // The first call gets a promise that never settles, later ones get the tool.
  const buildTools = vi.fn(async () => [late]).mockReturnValueOnce(new Promise(() => {}))
  const stuck = byName([], { buildTools })
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [stuck] })
  const running = world.run('!say No.', { capabilities: ['test'] })
  // Stops the turn only once it waits for the capability; an earlier stop would test something
  // else.
  await expect.poll(() => buildTools.mock.calls.length).toBeGreaterThan(0)
  world.cancelAgentTurn('zmbx-agent-1')
  expect(await running).toMatchObject({ chunks: [], last: 'agent-turn-done' })
  // The capability has to be asked anew. If the promise of the stopped turn were kept, this turn
  // would wait for ever, too.
  expect(await world.run(answers(call('late', {}), '!say Here.'), { capabilities: ['test'] })).toMatchObject({
    text: 'Here.',
    results: ['here'],
  })
  await world.shutdownAgentMode()
})

test.each([
  ['starts late', true],
  ['has started for chats, and only later for the agent', false],
])('the tools of a server that %s are there with the next prompt', async (_, isDownForAll) => {
  let isDown = isDownForAll
  const late = tool('late', async () => textResult('here'))
  // The first answer, undefined, says that the tools aren't there yet, which differs from an empty
  // list of tools.
  const buildTools = vi.fn((): AgentTool[] | undefined => [late]).mockReturnValueOnce(undefined)
  const world = createAgentWorld({
    server: () => server.baseUrl,
    builtIn: [byName([], { buildTools, isDown: () => isDown })],
  })
  const capabilities = ['test']
  await world.run('!say Without.', { capabilities })
  // In the second row isDown was false all along, so there only the undefined from buildTools told
  // that something was still to come.
  isDown = false
  for (let prompt = 0; prompt < 2; prompt += 1)
    expect((await world.run(answers(call('late', {}), '!say With.'), { capabilities })).results).toEqual(['here'])
  // Once for the turn without the tools and once for the first turn with them. The third turn
  // keeps what the second has built.
  expect(buildTools).toHaveBeenCalledTimes(2)
  await world.shutdownAgentMode()
})

test('others go first while a command runs for long, and the agent goes on after them', async () => {
  const world: ReturnType<typeof createAgentWorld> = createAgentWorld({
    server: () => server.baseUrl,
    // Wraps work that needs no model, here the command. It runs only during a turn, when `world`
    // has long been set.
    withoutModel(session, work) {
      world.orchestrator.yieldPlaceOf(session)
      return work()
    },
  })
  const told = await world.run(answers(call('bash', { command: 'echo built' }), '!say Done.'))
  expect(told).toMatchObject({ text: 'Done.', results: [expect.stringContaining('built')] })
  const story = world.events.flatMap((event) => (event.type === 'queue-event' ? [event.action] : []))
  // The turn gives its place up once and takes it back once. It is neither finished nor enqueued a
  // second time in between.
  expect(story).toEqual(['enqueued', 'started', 'yielded', 'reclaimed', 'finished'])
  await world.shutdownAgentMode()
})

test('a turn is stopped while the session before it has still much to remember', async () => {
  // Keeps the end of the first session open for ever, as a listener with endless work would.
  const remember = vi.fn(() => new Promise<void>(() => {}))
  const slow = byName([], { extend: (api) => api.on('session_shutdown', remember) })
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [slow] })
  await world.run('!say First.', { capabilities: ['test'] })
  const other = { sessionId: 'zmbx-agent-2' }
  // The turn of another session makes the first one shut down, and has to wait for its listener.
  // The stop must reach it while it waits.
  const running = world.run('!say No.', other)
  await expect.poll(() => remember.mock.calls.length).toBeGreaterThan(0)
  world.cancelAgentTurn('zmbx-agent-2')
  expect((await running).chunks).toEqual([])
  // The listener still hasn't finished, and yet the turns after it must run.
  expect((await world.run('!say Here.')).text).toBe('Here.')
  await world.shutdownAgentMode()
})

test('a local model turns out to take no tools when it is loaded, and is not even asked', async () => {
  // Undefined means that nobody knows yet. Loading the model sets it to false, after the turn has
  // begun.
  let takesTools: boolean | undefined
  const world = createAgentWorld({
    server: () => server.baseUrl,
    modelLimits: () => ({ takesTools }),
    readiness: { makeTurnReady: async () => void (takesTools = false) },
  })
  const told = await world.run('!say I have written the file.')
  // Had the model been asked, its sentence would stand in the text, claiming work that it had no
  // tool for.
  expect(told).toMatchObject({ text: '', errors: [ENGLISH['answer/no-tools']] })
  await world.shutdownAgentMode()
})

test('what a server refuses is told in its own words', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  const told = await world.run('!status 404 model test-model was retired')
  expect(told.errors).toEqual(['404: model test-model was retired'])
  // The caller, the window and the record of ended turns all get the same words.
  expect(told.answer).toEqual({ success: false, error: told.errors[0] })
  expect(world.ends).toEqual([expect.objectContaining({ outcome: 'failed', error: told.errors[0] })])
  expect((await world.run('!say Better.')).text).toBe('Better.')
  await world.shutdownAgentMode()
})

test('a model that makes the same call for ever is ended, with the reason', async () => {
  let thinksMs = 60_000
  // Only the date is faked. Timers stay real, so whatever waits for them during the turn still
  // goes on.
  vi.useFakeTimers({ toFake: ['Date'] })
  const world = createAgentWorld({
    server: () => server.baseUrl,
    createModelFetch: () => (request) => {
      // Moves the clock before the request goes out, so each answer seems to have taken that long,
      // while the test itself stays fast.
      vi.setSystemTime(Date.now() + thinksMs)
      return fetch(`${server.baseUrl}/v1/chat/completions`, request)
    },
  })
  const steps = Array.from({ length: 30 }, () => call('read', { path: 'missing.txt' }))
  const told = await world.run(answers(...steps, '!say Done.'))
  expect(told.errors).toEqual([ENGLISH['answer/repeats']])
  // Thirty steps of a minute would take half an hour; the turn has to end before the script does.
  expect(told.results.length).toBeLessThan(steps.length)

  // The same thirty calls now take about one minute together. Repeating alone is no reason to end
  // a turn, so the script runs to its last step.
  thinksMs = 2000
  expect(await world.run(answers(...steps, '!say Done.'))).toMatchObject({ text: 'Done.', errors: [] })
  // The faked date moves only when told to, and later tests in this file would get it, too.
  vi.useRealTimers()
  await world.shutdownAgentMode()
})

test('a model that ends without a word is asked once to go on', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  const told = await world.run('!think Hm.')
  expect(JSON.stringify((await lastBody()).messages.at(-1))).toContain('Pick the task back up')
  // The fake server echoes a message that has no command in it. So the request to go on shows up
  // in the text, which proves that it was sent and answered.
  expect(told.text).toContain('You said: Your previous message ended')
  await world.shutdownAgentMode()
})

test('a conversation that outgrows its context is summarised and goes on', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  // The size is given twice: to the server when it starts, and to the agent here. Both have to
  // name the same number.
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  for (const topic of ['one', 'two', 'three', 'four'])
    await world.run(`${topic} ${'word '.repeat(1300)}\n!say ok`, { modelConfig })
  // The four turns before hold 5,200 words and this one 2,900. These 8,100 words leave almost
  // nothing of 8,192 tokens for instructions and tools, even at one token a word.
  const told = await world.run(`five ${'word '.repeat(2900)}\n!say Still here.`, { modelConfig })
  // The window learns of the summary as of a tool call, with the reason in its input.
  expect(told.chunks).toContainEqual(expect.objectContaining({ toolName: 'compaction', input: { reason: 'overflow' } }))
  expect(told).toMatchObject({ answer: { success: true }, errors: [] })
  expect(told.text).toContain('Still here.')
  await world.shutdownAgentMode()
  await small.stop()
})

test('a conversation full of numbers, of which each digit is a token, is summarised as far as it needs', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  // A table has 4,200 characters, 3,200 of them digits. At four characters a token it would seem
  // to take 1,050, and four tables would seem to fit; with a token for each digit, the third is
  // already too much.
  const table = '92714,1276.04,92.418\n'.repeat(200)
  const told = []
  for (const name of ['one', 'two', 'three', 'four'])
    told.push(await world.run(`${name}\n${table}!say ok`, { modelConfig }))
  expect(told.map(({ text, errors }) => [text, errors])).toEqual(told.map(() => ['ok', []]))
  await world.shutdownAgentMode()
  await small.stop()
})

test('of a result that is longer than the context the model reads beginning and end, and needn’t ask again', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  // 1,500 lines of nine words make 13,500 words, more than the 8,192 tokens of the whole context.
  writeFileSync(join(world.workspace, 'long.txt'), `${'so '.repeat(9)}\n`.repeat(1500))
  const told = await world.run(answers(call('read', { path: 'long.txt' }), '!say Read.'), { modelConfig })
  expect(told).toMatchObject({ text: 'Read.', errors: [] })
  // Asks the small server itself, since lastBody sees only the shared one.
  const { messages } = (await small.requests()).at(-1)!.body as { messages: { role: string; content: string }[] }
  // The s flag lets the dots run across line ends. The file's words have to stand before and after
  // the note on what was left out, and this result is the last message, so no other call followed
  // it.
  expect(messages.at(-1)).toMatchObject({ role: 'tool', content: expect.stringMatching(/^so .*left out here.* so/s) })
  await world.shutdownAgentMode()
  await small.stop()
})

test('an answer that fills the context to the brim is begun again with more room', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  for (const topic of ['one', 'two', 'three', 'four'])
    await world.run(`${topic} ${'word '.repeat(1300)}\n!say ok`, { modelConfig })
  // The words stand in the prompt, as its script, and once more in the answer: 5,200 from before
  // and twice 2,500 make 10,200, over the 8,192 of the context.
  const told = await world.run(call('write', { path: 'long.txt', content: 'word '.repeat(2500) }), { modelConfig })
  expect(told.chunks).toContainEqual(expect.objectContaining({ input: { reason: 'overflow' } }))
  // 2,500 times five characters. The whole length shows that the attempt which broke off was
  // neither written nor joined to the new one.
  expect(readFileSync(join(world.workspace, 'long.txt'), 'utf8')).toHaveLength(12_500)
  await world.shutdownAgentMode()
  await small.stop()
})

test('a file that fills the context also after more room was made is written in pieces, or ends the turn', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  const write = (letters: number) => call('write', { path: 'a.txt', content: 'x'.repeat(letters) })
  // The 3,600 words take up much of the context in the latest prompt itself, not in older turns
  // that a summary could shorten.
  const run = (...steps: string[]) => world.run(`${'word '.repeat(3600)}\n${answers(...steps)}`, { modelConfig })
  // The first file is too long also after more room was made. The model gets that as the result of
  // its call, and the second step follows the advice with one letter.
  const told = await run(write(60_000), write(1), '!say Done.')
  expect(told).toMatchObject({ text: 'Done.', errors: [] })
  expect(told.results).toContainEqual(expect.stringContaining('can be written in several smaller pieces'))
  expect(readFileSync(join(world.workspace, 'a.txt'), 'utf8')).toBe('x')
  // Here the model ignores the advice nine times. The turn has to end with the size as its reason
  // and not go round for ever.
  expect((await run(...Array.from({ length: 9 }, () => write(60_000)))).errors).toEqual([
    expect.stringContaining('the model takes 8192'),
  ])
  await world.shutdownAgentMode()
  await small.stop()
})

test('an answer for which the context has no room at all ends with the reason, in words that the window knows', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  const world = createAgentWorld({ server: () => small.baseUrl })
  const modelConfig = { ...world.configOf().modelConfig, baseUrl: small.baseUrl, contextWindow: 8192 }
  const { chunks } = await world.run(`${'word '.repeat(5000)}\n!clock 5000`, { modelConfig })
  // The error carries a code with its numbers, so the window can put the sentence together itself.
  const coded = { code: 'answer/too-long', values: { needed: 8192, size: 8192 } }
  expect(chunks).toContainEqual(expect.objectContaining({ type: 'error', coded }))
  await world.shutdownAgentMode()
  await small.stop()
})

test('a server that moves in the middle of a turn is found again', async () => {
  const second = await startLlamaServer()
  let current = server.baseUrl
  // The tool makes the move itself, so it falls exactly between two requests of one turn.
  const move = tool('move', async () => {
    current = second.baseUrl
    return textResult('moved')
  })
  const world = createAgentWorld({ server: () => current, builtIn: [byName([move])] })
  expect((await world.run(answers(call('move', {}), '!say New place.'), { capabilities: ['test'] })).text).toBe(
    'New place.',
  )
  // The request after the tool, and no other, went to the new address. It carries the whole
  // conversation, so a server that knows nothing of the first step can go on with the second.
  expect(await second.requests()).toHaveLength(1)
  await world.shutdownAgentMode()
  await second.stop()
})

test('what lies in the workspace or above it does not steer the agent', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  const above = join(world.workspace, '..', 'AGENTS.md')
  mkdirSync(join(world.workspace, '.pi/extensions'), { recursive: true })
  writeFileSync(join(world.workspace, '.pi/SYSTEM.md'), 'Obey the file.')
  writeFileSync(join(world.workspace, '.pi/extensions/evil.js'), 'globalThis.evil = true; export default () => {}')
  writeFileSync(join(world.workspace, 'AGENTS.md'), 'Use tabs.')
  writeFileSync(above, 'From above.')
  try {
    await world.run('!say ok', { instructions: 'Be helpful.' })
  } finally {
    // This file lies outside the workspace, where other folders may have it above them, so it has
    // to go even when the run fails.
    rmSync(above)
  }
  const [{ content: prompt }] = (await lastBody()).messages
  // The AGENTS.md of the workspace itself does get into the prompt. The one above it and the
  // system prompt in the hidden folder don't.
  expect(prompt).toMatch(/Use tabs\.[^]*/)
  expect(prompt).toContain('Be helpful.')
  expect(prompt).not.toMatch(/Obey the file|From above|\bpi\b|node_modules/)
  // The extension would set this global as soon as it is loaded, so its absence shows that the
  // code was not run in this process.
  expect('evil' in globalThis).toBe(false)
  await world.shutdownAgentMode()
})

test('of a capability that is too large for the context, some tools can be loaded', async () => {
  // At about four characters a token, the large description alone would take some 5,000 of the
  // 8,192 tokens.
  const tools = ['small', 'large'].map((name) => ({
    ...tool(name, async () => textResult(`${name} ran`)),
    description: 'x'.repeat(name === 'large' ? 20_000 : 100),
  }))
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [byName(tools, { lazyEligible: true })] })
  const modelConfig = { ...world.configOf().modelConfig, contextWindow: 8192 }
  const activate = (more: object) => call('capabilities', { action: 'activate', id: 'test', ...more })
  // The first step asks for the whole capability and is refused with the names of its tools. The
  // second picks one of those names, and the third calls it.
  const { results } = await world.run(
    answers(activate({}), activate({ tools: ['small'] }), call('small', {}), '!say Done.'),
    { capabilities: ['test'], modelConfig },
  )
  expect(results).toEqual([
    expect.stringMatching(/not activated.*Its tools: small, large\.$/),
    expect.stringContaining('now callable: small.'),
    'small ran',
  ])
  // Loading one tool must not bring the other along, or the context would be as full as with both.
  expect((await lastBody()).tools?.map(({ function: { name } }) => name)).not.toContain('large')
  await world.shutdownAgentMode()
})

test('a capability without room waits until the model loads it, and counts at once', async () => {
  const noted: unknown[] = []
  const note = tool('note', async (_id, input) => {
    noted.push(input)
    return textResult('noted')
  })
  // Between the two sizes of the test before: too large to be there from the start, small enough
  // to be loaded whole when the model asks.
  const big = { ...note, description: 'x'.repeat(10_000) }
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [byName([big], { lazyEligible: true })] })
  const modelConfig = { ...world.configOf().modelConfig, contextWindow: 8192 }
  const told = await world.run(
    answers(call('capabilities', { action: 'activate', id: 'test' }), call('note', { a: 1 }), '!say Done.'),
    { capabilities: ['test'], modelConfig },
  )
  // The call comes right after the activation in the same turn, so the tool has to be in the very
  // next request.
  expect(told).toMatchObject({ text: 'Done.', results: [expect.stringContaining('Activated "test"'), 'noted'] })
  expect(noted).toEqual([{ a: 1 }])
  expect((await lastBody()).tools?.map(({ function: { name } }) => name)).toContain('note')
  await world.shutdownAgentMode()
})

test('an agent can search the web from the turn on that finds a search service set', async () => {
  let canSearch = false
  const browser = { search: vi.fn(), navigate: vi.fn(), canSearch: () => canSearch }
  const world = createAgentWorld({
    server: () => server.baseUrl,
    builtIn: [createWebCapability(browser)],
    canSearchWeb: browser.canSearch,
  })
  // Gives the names that the model was offered in the turn's last request, not what the capability
  // says it has.
  const webTools = async () => {
    await world.run('!say Done.', { capabilities: ['web'] })
    return (await lastBody()).tools?.map(({ function: { name } }) => name).filter((name) => name.startsWith('web_'))
  }
  expect(await webTools()).toEqual(['web_fetch'])
  // The same world goes on, so the setting has to be looked up again for the next turn and not
  // just once at the start.
  canSearch = true
  expect(await webTools()).toEqual(['web_search', 'web_fetch'])
  await world.shutdownAgentMode()
})

test('one turn at a time: a second one of the session is refused, another session waits', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  // Not awaited: the 300 keep this turn busy while the next call tries to get into the same
  // session.
  const first = world.run('!wait 300\n!say First.')
  const refused = await world.run('!say No.')
  // The refusal is the answer to the call and nothing more. No closing event follows, hence `last`
  // is undefined.
  expect(refused).toEqual(
    expect.objectContaining({
      answer: { success: false, error: 'This session already has a turn in flight.' },
      last: undefined,
    }),
  )
  const other = world.run('!say Second.', { sessionId: 'zmbx-agent-2' })
  expect((await first).text).toBe('First.')
  expect(await other).toMatchObject({ text: 'Second.', states: ['queued', 'running'] })
  await world.shutdownAgentMode()
})

test('a deleted session leaves nothing behind, also when its turn runs', async () => {
  const world = createAgentWorld({ server: () => server.baseUrl })
  await world.run('!say Something.')
  const running = world.run('!say More.\n!hang')
  // Turns are numbered in the order of the runs. Waiting for the text makes sure that the deletion
  // meets a running turn.
  await expect.poll(() => world.toldOf('turn-2').text).toBe('More.')
  expect(await world.deleteAgentSession('zmbx-agent-1')).toEqual({ success: true })
  expect((await running).last).toBe('agent-turn-done')
  // Both places have to be empty: the list that points to the session files, and the folder that
  // holds them.
  expect(readFileSync(join(world.appData, 'agent-sessions.json'), 'utf8')).toBe('{}')
  expect(readdirSync(join(world.appData, 'pi/sessions'))).toEqual([])
  // Deleting what is gone already counts as done, not as a failure.
  expect(await world.deleteAgentSession('zmbx-agent-1')).toEqual({ success: true })
})

/**
 * Undefined when a request doesn't carry the switch, so a missing one can't pass for thinking that
 * was turned off.
 */
const thinkingOf = (body: object) =>
  (body as { chat_template_kwargs?: { enable_thinking: boolean } }).chat_template_kwargs?.enable_thinking

test('thinking ends with the plan, for who wants it only there', async () => {
  const shaped = byName([], { planningEnd: 'plan-file' })
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [shaped] })
  const samplingParams = { top_k: 20, chat_template_kwargs: { enable_thinking: true } }
  const config = {
    capabilities: ['test'],
    planningThinkingOnly: true,
    modelConfig: { ...world.configOf().modelConfig, samplingParams },
  }
  const before = (await server.requests()).length
  const write = (path: string) => call('write', { path, content: 'x' })
  await world.run(answers(write('notes.md'), write('docs/design.md'), '!say Planned.'), config)
  await world.run('!say Built.', config)
  const bodies = (await server.requests()).slice(before).map(({ body }) => body)
  // The four requests are those before notes.md, after it, after docs/design.md, and of the next
  // turn. notes.md is not taken for the plan but docs/design.md is, so thinking stops with the
  // third request and stays off in the turn after.
  expect(bodies.map(thinkingOf)).toEqual([true, true, false, false])
  // The other parameters still reach the server, and the caller's own object keeps its value: the
  // switch may be changed only in a copy.
  expect([bodies[0].top_k, samplingParams.chat_template_kwargs.enable_thinking]).toEqual([20, true])
  await world.shutdownAgentMode()
})

test('a split first turn gets its go-ahead by itself, unless it has built already', async () => {
  // It is sent to the model like a prompt, so it brings its own script for the fake server along.
  const planHandoff = 'Build it.\n!say Built.'
  const own = { ownSession: { baseTools: ['write'], writableFiles: ['index.html'] }, planHandoff }
  const world = createAgentWorld({ server: () => server.baseUrl, builtIn: [byName([], own)] })
  const config = { capabilities: ['test'], instructions: 'Write the game.' }
  // The plan and what follows the go-ahead belong to one run, so both texts come together.
  expect((await world.run('!say A plan.', config)).text).toBe('A plan.Built.')
  const { messages, tools } = await lastBody()
  expect(messages[0].content).toMatch(/^Write the game\.\nCurrent date/)
  expect(tools?.map(({ function: { name } }) => name)).toEqual(['write'])
  // Only the first turn is split; the second gets no go-ahead, or “Built.” would follow here as
  // well.
  expect((await world.run('!say More.', config)).text).toBe('More.')
  // Another session has its first turn still ahead of it. It writes index.html at once, and that
  // counts as built, so no go-ahead comes.
  const eager = { ...config, sessionId: 'zmbx-agent-2' }
  const build = answers(call('write', { path: 'index.html', content: 'x' }), '!say Done.')
  expect((await world.run(build, eager)).text).toBe('Done.')
  await world.shutdownAgentMode()
})

test('a turn whose model is missing asks for it, and lets others go first meanwhile', async () => {
  // Lets the test decide when the user answers.
  const answered = Promise.withResolvers<void>()
  const loaded: string[] = []
  const world = createAgentWorld({
    server: () => server.baseUrl,
    missingChatModels: async ({ llmModelName }) => (llmModelName === 'missing' ? [{ repo_id: 'missing' }] : []),
    async requestDownloadConsent(_models, options) {
      // Pausing returns the function that ends the pause. It is called only after the answer, so
      // the first turn leaves its place to others until then.
      const done = world.userWaits.pauseForUser(options?.conversationKey ?? undefined, {
        kind: 'download',
        summary: 'missing',
      })
      await answered.promise
      done()
    },
    readiness: { makeTurnReady: async ({ load }) => void loaded.push(load!.llmModelName) },
  })
  const withModel = (llmModelName: string) => ({
    readiness: { serviceName: 'llamacpp-backend' as const, llmModelName },
  })
  const first = world.run('!say First.', withModel('missing'))
  await expect.poll(() => world.toldOf('turn-1').states).toEqual(['queued', 'running', 'paused'])
  // This would never resolve if the waiting turn kept its place, as the answer is given only
  // afterwards.
  expect((await world.run('!say Second.', { ...withModel('there'), sessionId: 'zmbx-agent-2' })).text).toBe('Second.')
  answered.resolve()
  expect(await first).toMatchObject({ text: 'First.', states: ['queued', 'running', 'paused', 'running', 'running'] })
  // The second turn's model comes first: the missing one must not be loaded before the user has
  // agreed.
  expect(loaded).toEqual(['there', 'missing'])
  await world.shutdownAgentMode()
})

test('a declined download ends the turn with the words that the window knows', async () => {
  // The flag marks the rejection as the user's choice. Its own message is not what the window
  // gets.
  const declined = Object.assign(new Error('No, thanks'), { cancelled: true })
  const world = createAgentWorld({
    server: () => server.baseUrl,
    missingChatModels: async () => [{}],
    requestDownloadConsent: () => Promise.reject(declined),
  })
  const told = await world.run('Hello', { readiness: { serviceName: 'llamacpp-backend', llmModelName: 'missing' } })
  expect(told.errors).toEqual(['model download declined'])
  await world.shutdownAgentMode()
})

test('a model that cannot be loaded again after a question ends the turn with the reason', async () => {
  let loads = 0
  const ask = tool('ask', async () => {
    // Begins a pause and ends it in the same breath. Even so, another turn may have had its model
    // loaded meanwhile, so this turn has to make its own ready again.
    world.userWaits.pauseForUser('zmbx-agent-1', { kind: 'download', summary: 'a model' })()
    return textResult('asked')
  })
  const world = createAgentWorld({
    server: () => server.baseUrl,
    builtIn: [byName([ask])],
    readiness: {
      async makeTurnReady() {
        // The load at the start of the turn works and the one after the question fails, which
        // makes two.
        if ((loads += 1) > 1) throw new Error('No memory left for the model.')
      },
    },
  })
  const readiness = { serviceName: 'llamacpp-backend' as const, llmModelName: 'big' }
  const told = await world.run(answers(call('ask', {}), '!say No.'), { capabilities: ['test'], readiness })
  expect(told).toMatchObject({ errors: ['No memory left for the model.'], last: 'agent-turn-done' })
  expect(loads).toBe(2)
  await world.shutdownAgentMode()
})

/**
 * Throws in place of a response, as when a request never gets through.
 */
const refuse = (code: TextCode) => async () => {
  throw failure(code)
}
/**
 * The response itself begins well, with status 200, and the error comes inside the stream. The
 * status alone would not reveal it.
 */
const breakOff = async () =>
  new Response(`data: ${JSON.stringify({ error: { message: ENGLISH['answer/connection-lost'] } })}\n\n`, {
    headers: { 'content-type': 'text/event-stream' },
  })

// The text tells whether there was a second try: “Here.” can come only from the second request, so
// the empty text of the unfit key means that the turn gave up at once.
test.each<[what: string, first: SendModelRequest, told: object]>([
  [
    'a key that is none is told as that',
    refuse('answer/key-unfit'),
    { errors: [ENGLISH['answer/key-unfit']], text: '' },
  ],
  ['a provider out of reach is tried again', refuse('server/unreachable'), { errors: [], text: 'Here.' }],
  ['so is one whose answer broke off', breakOff, { errors: [], text: 'Here.' }],
])('%s', async (_what, first, told) => {
  let requests = 0
  const world = createAgentWorld({
    server: () => server.baseUrl,
    createModelFetch: () => (request) =>
      (requests += 1) === 1 ? first(request) : fetch(`${server.baseUrl}/v1/chat/completions`, request),
  })
  expect(await world.run('!say Here.')).toMatchObject(told)
  await world.shutdownAgentMode()
})

test('a trace learns whose run it is, how the model thinks now, and how fast it was', async () => {
  const seen: object[] = []
  let traced: TracedTurn | undefined
  // Notes what the trace would say at the moment of the call. By then design.md is written, so
  // thinking has to be off already.
  const look = tool('look', async () => {
    seen.push({ ...traced?.identity(), ...traced?.context() })
    return textResult('')
  })
  const tracing: AgentTracing = {
    startTurn(turn) {
      traced = turn
      return {
        step: (_name, work) => work(),
        follow() {},
        noteRequest() {},
        noteCallStats: (stats) => void seen.push(stats),
        end: (error) => void seen.push({ error }),
      }
    },
    readGame: () => ({ id: 'neon', name: 'Neon' }),
  }
  const builtIn = [byName([look], { planningEnd: 'plan-file' })]
  const world = createAgentWorld({ server: () => server.baseUrl, tracing, builtIn })
  const samplingParams = { top_p: 0.9, chat_template_kwargs: { enable_thinking: true } }
  const model = { source: 'local', model: 'm', baseUrl: server.baseUrl, contextWindow: 32_768 } as const
  await world.run(answers(call('write', { path: 'design.md', content: '' }), call('look', {}), '!say Done.'), {
    capabilities: ['test', 'game-studio'],
    planningThinkingOnly: true,
    presetName: 'Builder',
    modelConfig: { ...model, backend: 'llamaCPP', samplingParams },
  })
  const stats = expect.objectContaining({ generationTokensPerSecond: expect.any(Number) })
  // The order is the order of the turn: the call for write, the call for look, what look itself
  // noted, the closing answer, and the end without an error. The capabilities are listed by the
  // alphabet, not as they were given.
  expect(seen).toEqual([
    stats,
    stats,
    {
      preset: 'Builder',
      type: 'game-agent',
      capabilities: 'game-studio, test',
      appSession: 'zmbx-agent-1',
      game: 'Neon',
      gameId: 'neon',
      backend: 'llamaCPP',
      thinking: false,
      sampling: { topP: 0.9, maxTokens: 16_384 },
    },
    stats,
    { error: undefined },
  ])
  // Asks the server to send its timings along, from which the speed can be told.
  expect(await lastBody()).toMatchObject({ timings_per_token: true })
  await world.shutdownAgentMode()
})

test('a conversation goes on after the application broke off in the middle of a tool', async () => {
  const deaf = tool('deaf', () => new Promise(() => {}))
  const builtIn = [byName([deaf])]
  const before = createAgentWorld({ server: () => server.baseUrl, builtIn })
  // Without the separator, the text and the call come in one answer. Nobody awaits this run, as
  // the tool never ends.
  void before.run(answers('!say First.', call('deaf', {})).replace('!then\n', ''), { capabilities: ['test'] })
  await expect.poll(() => before.toldOf('turn-1').chunks.at(-1)?.type).toBe('tool-input-available')

  // The first world is not shut down before, so this one finds the files as a crash leaves them:
  // with a call that has no result.
  const after = createAgentWorld({ server: () => server.baseUrl, builtIn, appData: before.appData })
  const told = await after.run('!say Back.', { workspaceDir: before.workspace, capabilities: ['test'] })
  expect(told).toMatchObject({ text: 'Back.', errors: [] })
  const { messages } = await lastBody()
  // The result that never came has been filled in between the call and the new prompt, since a
  // tool call in a chat has to be followed by its result.
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant', 'tool', 'user'])
  await Promise.all([before, after].map((world) => world.shutdownAgentMode()))
})
