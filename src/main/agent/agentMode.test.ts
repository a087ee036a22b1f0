import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import { answers, call, createAgentWorld } from './testing/agentWorld.ts'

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
  writeFileSync(file, `${readFileSync(file, 'utf8')}{"type":"mess`)

  const after = createAgentWorld({ server: () => server.baseUrl, appData: before.appData })
  const config = { workspaceDir: before.workspace }
  await after.run('!say One more.', config)
  await after.run('!say And another.', config)
  const [request] = (await server.requests()).slice(-1)
  const { messages } = request.body as { messages: { role: string; content: unknown }[] }
  expect(messages.filter(({ role }) => role === 'assistant').map(({ content }) => content)).toEqual([
    'The word is heron.',
    'One more.',
  ])
  await after.shutdownAgentMode()
})
