/*
 * Drives the memory capability through whole agent turns against one fake llama server that all
 * tests share. Prompts are scripts: `answers` and `call` lay down which tools the model calls, and
 * "!say" what it answers. The tests then look at tool results, at the files under the app data
 * folder and at the requests that reached the server. Reviews run in spare time after a turn, so
 * their effects are polled for, not expected at once. Where a review has to hang, be refused or be
 * counted, a test passes its own `createModelFetch`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { dummyImage, mediaRequest } from '../../../../../tests/fakes/comfyui/requests.ts'
import { startLlamaServer, type RunningLlamaServer } from '../../../../../tests/fakes/llama-server/start.ts'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { ENGLISH } from '../../../../common/lib/codedTexts.ts'
import type { AgentModeModelConfig } from '../../../../common/types/agent.ts'
import { createSpareTime, type InSpareTime } from '../../../kernel/orchestrator/spareTime.ts'
import type { AgentModeDeps } from '../../agentMode.ts'
import { answers, call, createAgentWorld } from '../../testing/agentWorld.ts'
import { readLearnedSkills } from './learnedSkills.ts'
import { createMemoryCapability } from './memory.ts'
import { forgetDeletedSessions } from './sessionIndex.ts'

let server: RunningLlamaServer

beforeAll(async () => {
  server = await startLlamaServer({}, ['--ctx-size', '32768'])
})
afterAll(() => server.stop())

const capabilities = ['memory']
const log = { info() {}, warn() {}, error() {} }
const emitActivity = vi.fn()
/**
 * Makes a world whose one built-in capability is the memory. The `appData` of a world that was
 * shut down plays a restart of the app; `changes` come last and so win over the defaults.
 */
function open(appData?: string, changes: Partial<AgentModeDeps> = {}) {
  // World and spare time need each other: the capability goes into the world, and the spare time
  // is made from the world's orchestrator. The arrow functions look up `spareTime` and `world`
  // only when called, by which time both exist.
  const inSpareTime: InSpareTime = (...work) => spareTime(...work)
  const world: ReturnType<typeof createAgentWorld> = createAgentWorld({
    server: () => server.baseUrl,
    builtIn: [
      createMemoryCapability({ log, emitActivity, inSpareTime, tellInTurn: (...told) => world.tellInTurn(...told) }),
    ],
    forgetDeletedSessions,
    ...(appData && { appData }),
    ...changes,
  })
  const spareTime = createSpareTime({ queue: world.orchestrator, onKernelEvent: world.onKernelEvent })
  return world
}
/**
 * Looks at the last request the server got, so it has to be called right after the turn in
 * question, before anything else asks the model.
 */
const systemPrompt = async () =>
  JSON.stringify(((await server.requests()).at(-1)!.body as { messages: unknown[] }).messages[0])

test('what one session remembers, the next one knows', async () => {
  const first = open()
  await first.run(
    answers(
      call('memory', { action: 'remember', about: 'user', text: 'Likes tabs.' }),
      call('memory', { action: 'remember', about: 'project', text: 'Uses Rust.' }),
      '!say The heron flies.',
    ),
    { capabilities },
  )
  await first.shutdownAgentMode()
  const settings = JSON.parse(readFileSync(join(first.appData, 'pi/agent/memory.json'), 'utf8'))
  expect(settings).toMatchObject({ memoryDir: join(first.appData, 'pi/agent/memory'), reviewTransport: 'direct' })

  const next = open(first.appData)
  // The open quote and the "OR" must not upset the search: what the model passes is words, not
  // query syntax.
  const found = await next.run(answers(call('search_sessions', { query: 'heron "OR' }), '!say ok'), { capabilities })
  expect(found.results[0]).toContain('The heron flies.')
  expect(await systemPrompt()).toContain('Likes tabs.')
  // Another folder is another project.
  expect(await systemPrompt()).not.toContain('Uses Rust.')
  // The heading and the list are told as two texts, which is why the joined text has no line break
  // between "About you:" and the first note.
  const told = await next.run('/memory-insights', { capabilities })
  expect(told).toMatchObject({ answer: { success: true }, text: 'About you:- Likes tabs.' })
  const coded = { zmbx: { coded: { code: 'memory/user' } } }
  expect(told.chunks).toContainEqual(expect.objectContaining({ type: 'text-start', providerMetadata: coded }))
  await next.shutdownAgentMode()
})

test('of a deleted session nothing is found, and nothing is left', async () => {
  const first = open()
  await first.run('!say The heron flies.', { capabilities })
  const other = { capabilities, sessionId: 'zmbx-agent-2' }
  const search = answers(call('search_sessions', { query: 'heron' }), '!say ok')
  expect((await first.run(search, other)).results).toEqual([expect.stringContaining('heron')])
  await first.deleteAgentSession('zmbx-agent-1')
  await first.deleteAgentSession('zmbx-agent-2')
  // The third session asks for another word of the deleted sentence. Its own prompt can get into
  // the index, and the check below wants "heron" in no file at all.
  const again = await first.run(search.replace('heron', 'flies'), { capabilities, sessionId: 'zmbx-agent-3' })
  expect(again.results).toEqual(['Nothing was found.'])
  await first.shutdownAgentMode()
  const folder = join(first.appData, 'pi/agent/memory')
  // Searches the raw bytes, after the shutdown has closed the index. So it also finds text that a
  // database no longer lists but still has in its pages.
  const left = readdirSync(folder).filter((name) => readFileSync(join(folder, name)).includes('heron'))
  expect(left).toEqual([])
})

test('a damaged index of earlier sessions is made anew', async () => {
  const world = open()
  await world.run('!say The heron flies.', { capabilities })
  const agentDir = join(world.appData, 'pi/agent')
  // Nothing has searched yet, so the index isn't open and the 2000 bytes of plain text are what
  // the first opening meets. The sentence can still be found because the index is made from the
  // session files.
  writeFileSync(join(agentDir, 'memory/sessions.db'), 'No database at all. '.repeat(100))
  const search = answers(call('search_sessions', { query: 'heron' }), '!say ok')
  const { results } = await world.run(search, { capabilities, sessionId: 'zmbx-agent-2' })
  expect(results).toEqual([expect.stringContaining('The heron flies.')])
  await world.shutdownAgentMode()
})

test('earlier sessions are found again as soon as nobody holds their index any more', async () => {
  const world = open()
  await world.run('!say The heron flies.', { capabilities })
  const index = join(world.appData, 'pi/agent/memory/sessions.db')
  // A folder in the place of the database makes opening it fail, as a file held by another program
  // would. mkdirSync would throw if the index existed already, but the first turn doesn't open it.
  mkdirSync(index)
  const search = async () => {
    const prompt = answers(call('search_sessions', { query: 'heron' }), '!say ok')
    return (await world.run(prompt, { capabilities, sessionId: 'zmbx-agent-2' })).results
  }
  // The failure reaches the model as the tool's result; the turn itself goes on.
  expect(await search()).toEqual([expect.stringContaining('unable to open')])
  rmdirSync(index)
  // Passes because sessions() in memory.ts lets go of a failed opening. If it kept the rejected
  // promise, each later search of that session would fail the same way.
  expect(await search()).toEqual([expect.stringContaining('The heron flies.')])
  await world.shutdownAgentMode()
})

test('words are found in languages that write without blanks', async () => {
  const world = open()
  await world.run('!say 明天的会议改到三点。', { capabilities })
  // The query as a whole doesn't occur in the sentence; only its last two characters do. A search
  // that took an unbroken run of characters for one word would find nothing.
  const search = answers(call('search_sessions', { query: '关于会议' }), '!say ok')
  const { results } = await world.run(search, { capabilities, sessionId: 'zmbx-agent-2' })
  expect(results).toEqual([expect.stringContaining('明天的会议改到三点。')])
  await world.shutdownAgentMode()
})

test('after ten answers it reads them without long thoughts, and says what it does', async () => {
  const world = open()
  // Nine tool calls and the closing answer make ten answers of the model in one turn, which is
  // just the `nudgeInterval` of 10.
  const steps = Array.from({ length: 9 }, () => call('search_sessions', { query: 'heron' }))
  const modelConfig = {
    ...world.configOf().modelConfig,
    samplingParams: { top_k: 20, chat_template_kwargs: { enable_thinking: true, reasoning_effort: 'low' } },
  }
  await world.run(answers(...steps, '!say ok'), { capabilities, modelConfig })
  // One review makes two calls, "begin" and "end", so a count of two means that it is over and its
  // request has been sent.
  await expect.poll(() => emitActivity.mock.calls.length).toBe(2)
  // The array has to match in length too: one system message and one other, not the session's own
  // list of messages. `top_k` shows that the user's sampling is taken over, while thinking is
  // switched off against the user's setting.
  expect((await server.requests()).at(-1)!.body).toMatchObject({
    messages: [{ role: 'system', content: expect.stringContaining('You keep the memory') }, {}],
    top_k: 20,
    chat_template_kwargs: { enable_thinking: false },
  })
  expect(emitActivity.mock.calls.map(([action, { label }]) => [action, label])).toEqual([
    ['begin', 'Noting what to remember…'],
    ['end', 'Noting what to remember…'],
  ])
  await world.shutdownAgentMode()
})

/** An answer that doesn't come. */
const never = (signal?: AbortSignal | null) =>
  new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))

/**
 * Gives false as long as there is no file, so a poll can compare from the start without an error.
 */
function generalNotes({ appData }: { appData: string }) {
  const file = join(appData, 'pi/agent/memory/MEMORY.md')
  return existsSync(file) && readFileSync(file, 'utf8')
}
const asFile = (notes: string[]) => notes.map((note) => `- ${note}\n`).join('')
/**
 * Makes the folder itself, since it is called before the first turn, and only a session's start
 * would create it.
 */
function writeGeneralNotes({ appData }: { appData: string }, notes: string[]) {
  mkdirSync(join(appData, 'pi/agent/memory'), { recursive: true })
  writeFileSync(join(appData, 'pi/agent/memory/MEMORY.md'), asFile(notes))
}
/**
 * Works twice. As a prompt it makes the fake model answer with this JSON; when a review later
 * reads the conversation, the same line makes the review's answer the note to be added.
 */
const noteOf = (text: string) => `So\n!say ${JSON.stringify({ add: [{ about: 'general', text }] })}`

test('what is unread at a session’s end is read after the next turn, and what was deleted never', async () => {
  async function talk(world: ReturnType<typeof open>, sessionId: string) {
    // Six turns and the one with the note give seven answers. That is below the 10 at which a
    // session that goes on is read, but enough for the 6 that apply once it has ended.
    for (let turn = 0; turn < 6; turn += 1) await world.run('Go on', { capabilities, sessionId })
    await world.run(noteOf(`Of ${sessionId}.`), { capabilities, sessionId })
  }
  const first = open()
  await talk(first, 'one')
  const asked = (await server.requests()).length
  await first.shutdownAgentMode()
  // The same count before and after shows that a shutdown doesn't ask the model, so closing the
  // app doesn't wait for a review.
  expect((await server.requests()).length).toBe(asked)

  const next = open(first.appData)
  await talk(next, 'two')
  // Session two has seven answers as well and would be due after the next turn of session three.
  // Only the deletion keeps its note out.
  await next.deleteAgentSession('two')
  await next.run('!say ok', { capabilities, sessionId: 'three' })
  await expect.poll(next.orchestrator.turnQueueHolder).toBe(null)
  expect(generalNotes(first)).toBe('- Of one.\n')
  await next.shutdownAgentMode()
})

test('a provider reads what was said to its own model, and never what stayed on this computer', async () => {
  const read: [by: string, isOfThisComputer: boolean][] = []
  const createModelFetch: AgentModeDeps['createModelFetch'] =
    ({ backend }) =>
    (request) => {
      // Reviews are told from ordinary turns by the words of their system message. For each one
      // the list keeps who was asked and whether the local conversation was in the request.
      if (request.body.includes('You keep the memory')) read.push([backend, request.body.includes('Stay here')])
      // Both backends end up at the fake server, so the cloud configuration needs no real
      // provider.
      return fetch(`${server.baseUrl}/v1/chat/completions`, request)
    }
  const first = open(undefined, { createModelFetch })
  // Six answers are enough for an ended session, so this one is already due while the cloud
  // session runs, and must be left alone there.
  for (let turn = 0; turn < 6; turn += 1) await first.run('Stay here', { capabilities })
  await first.shutdownAgentMode()

  const next = open(first.appData, { createModelFetch })
  const modelConfig: AgentModeModelConfig = {
    source: 'cloud',
    model: 'large',
    providerId: 'custom',
    upstreamBaseUrl: server.baseUrl,
    authStyle: 'none',
    contextWindow: 32_768,
  }
  const steps = Array.from({ length: 9 }, () => call('search_sessions', { query: 'heron' }))
  await next.run(answers(...steps, '!say ok'), { capabilities, sessionId: 'two', modelConfig })
  await expect.poll(next.orchestrator.turnQueueHolder).toBe(null)
  // A turn with the local model again, after which the first session may be read. That is why the
  // local entry comes second in the list.
  await next.run('Go on', { capabilities, sessionId: 'three' })
  await expect
    .poll(() => read)
    .toEqual([
      ['cloud', false],
      ['llamaCPP', true],
    ])
  await next.shutdownAgentMode()
})

test('on a slow computer nobody waits for it, and it is done later', async () => {
  let isSlow = true
  const world = open(undefined, {
    // Only reviews hang, until their signal aborts them; the turns themselves get through.
    createModelFetch: () => (request) =>
      isSlow && request.body.includes('You keep the memory')
        ? never(request.signal)
        : fetch(`${server.baseUrl}/v1/chat/completions`, request),
  })
  for (let turn = 0; turn < 10; turn += 1) await world.run('Go on', { capabilities })
  // The review that began after the tenth turn is still hanging, so this answer can only come if
  // the review gives way to the turn.
  expect((await world.run(noteOf('It is slow.'), { capabilities })).text).toContain('It is slow.')
  isSlow = false
  await world.run('Go on', { capabilities })
  // The note was said in the eleventh turn. It turns up here because the review that was broken
  // off left the session unread, and the twelfth turn set off another.
  await expect.poll(() => generalNotes(world)).toBe('- It is slow.\n')
  await world.shutdownAgentMode()
})

test('a picture for a provider’s chat, which stands in no line, doesn’t wait for it', async () => {
  const createModelFetch: AgentModeDeps['createModelFetch'] = () => (request) =>
    request.body.includes('You keep the memory')
      ? never(request.signal)
      : fetch(`${server.baseUrl}/v1/chat/completions`, request)
  const world = open(undefined, { createModelFetch })
  for (let turn = 0; turn < 10; turn += 1) await world.run('Go on', { capabilities })
  // Makes sure that the review holds the line before the picture is asked for; otherwise the test
  // would pass without testing anything.
  await expect.poll(world.orchestrator.turnQueueHolder).toContain('agent-memory')
  // The await is the check: the review doesn't end by itself, so a run that stood in line behind
  // it would let the test time out.
  await world.orchestrator.submitArtifactRun(mediaRequest('picture', dummyImage), { queue: 'queue' })
  await world.shutdownAgentMode()
})

// `told` is how many of the 60 notes the model gives back, `kept` how many the file holds
// afterwards. 40 of 60 are accepted; with 5 of 60 the answer is refused and all 60 stay.
test.each([
  ['a full memory is tidied up, also by a model that leaves out the empty lists', 40, 40, 'memory/tidy'],
  ['a model that forgets most of the notes changes nothing, and says so', 5, 60, 'memory/kept'],
] as const)('%s', async (_what, told, kept, code) => {
  // The number keeps the notes distinct, and 90 times " so" makes each about 270 characters long,
  // some 16,000 in all.
  const notes = Array.from({ length: 60 }, (_, index) => `${index}${' so'.repeat(90)}`)
  // Names only the general notes. The lists for the user and the project are missing, which has to
  // count as empty and not as a broken answer.
  const tidy = `!say ${JSON.stringify({ general: notes.slice(-told) })}`
  const world = open(undefined, {
    createModelFetch: () => (request) => {
      const { messages, ...rest } = JSON.parse(request.body)
      // Replaces the conversation by a single scripted message and leaves the other parameters of
      // the request as they were.
      const body = JSON.stringify({ ...rest, messages: [{ ...messages.at(-1), content: tidy }] })
      return fetch(`${server.baseUrl}/v1/chat/completions`, { ...request, body })
    },
  })
  writeGeneralNotes(world, notes)
  expect((await world.run('/memory-consolidate', { capabilities })).text).toBe(ENGLISH[code])
  expect(generalNotes(world)).toBe(asFile(notes.slice(-kept)))
  await world.shutdownAgentMode()
})

test('notes that are too many for the model stay as they are', async () => {
  const notes = Array.from({ length: 60 }, (_, index) => `${index}${' so'.repeat(90)}`)
  const refused = { message: 'request (9000 tokens) exceeds the available context size (8192 tokens)' }
  const world = open(undefined, {
    createModelFetch: () => async (request) => {
      // The full request is refused as too long. Only a request that says something was left out
      // gets an answer, and that answer holds a single note.
      if (!request.body.includes('left out')) return Response.json({ error: refused }, { status: 400 })
      const messages = [{ role: 'user', content: '!say {"general":["The only one that was seen."]}' }]
      const body = JSON.stringify({ ...JSON.parse(request.body), messages })
      return fetch(`${server.baseUrl}/v1/chat/completions`, { ...request, body })
    },
  })
  writeGeneralNotes(world, notes)
  expect((await world.run('/memory-consolidate', { capabilities })).text).toContain(refused.message)
  // The model saw only a part of the notes, so its list must not replace the file: that would lose
  // the notes it was never shown.
  expect(generalNotes(world)).toBe(asFile(notes))
  await world.shutdownAgentMode()
})

test('whoever stops the tidying up waits no longer, and hears of no failure', async () => {
  const asked = vi.fn()
  const createModelFetch: AgentModeDeps['createModelFetch'] = () => (request) => {
    asked()
    return never(request.signal)
  }
  const world = open(undefined, { createModelFetch })
  const running = world.run('/memory-consolidate', { capabilities })
  // Waits until the request is under way, so that the cancelling hits a running model call and not
  // a turn that has yet to start.
  await expect.poll(() => asked.mock.calls.length).toBe(1)
  world.cancelAgentTurn('zmbx-agent-1')
  expect(await running).toMatchObject({ text: '', errors: [], last: 'agent-turn-done' })
  await world.shutdownAgentMode()
})

test('what was noted is not read again because the tidying up broke off', async () => {
  let reviews = 0
  let tidying = 0
  const world = open(undefined, {
    createModelFetch: () => (request) => {
      if (request.body.includes('You keep the memory')) reviews += 1
      // The review gets a real answer, while the tidying up that follows it hangs until a turn
      // breaks it off.
      if (!request.body.includes('Tidy up')) return fetch(`${server.baseUrl}/v1/chat/completions`, request)
      tidying += 1
      return never(request.signal)
    },
  })
  // Fifty notes are enough for the review to go on to tidying up by itself.
  writeGeneralNotes(
    world,
    Array.from({ length: 50 }, (_, index) => `${index}`),
  )
  for (let turn = 0; turn < 10; turn += 1) await world.run('Go on', { capabilities })
  await expect.poll(() => tidying).toBe(1)
  await world.run('Go on', { capabilities })
  await expect.poll(world.orchestrator.turnQueueHolder).toBe(null)
  // If the ten answers were still down as unread, the eleventh turn would set off a second review
  // and the first number would be 2.
  expect([reviews, tidying]).toEqual([1, 1])
  await world.shutdownAgentMode()
})

test('learned skills are read from where they were written, the first of a name', () => {
  const agentDir = temporaryFolder()
  const write = (folder: string, text: string) => {
    mkdirSync(join(agentDir, folder), { recursive: true })
    writeFileSync(join(agentDir, folder, 'SKILL.md'), text)
  }
  // Written as by another editor: Windows line ends, a quoted name and blank lines after the body,
  // none of which may show in the result.
  write('memory/skills/a', '---\r\nname: "a"\r\ndescription: One\r\n---\r\n\r\nProcedure body\r\n\r\n')
  // Has the name of a skill in the memory folder, which is read first, so this one must not
  // appear.
  write('projects-memory/p/skills/a', '---\nname: a\ndescription: Other\n---\nOther')
  write('projects-memory/p/skills/b', '---\nname: b\ndescription: Two\n---\nBody')
  write('memory/skills/broken', 'no frontmatter here')
  expect(readLearnedSkills(agentDir)).toEqual([
    { name: 'a', description: 'One', body: 'Procedure body' },
    { name: 'b', description: 'Two', body: 'Body' },
  ])
})
