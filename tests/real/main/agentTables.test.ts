/** An agent whose real model takes a token for each digit, and whose conversation outgrows it. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAgentWorld } from '../../../src/main/agent/testing/agentWorld.ts'
import { commonFolder } from '../../fakes/tree.ts'
import { startModelServer } from '../modelServer.ts'
import { pathOf } from '../programs.ts'
import { writeScriptedModel } from '../scriptedModel.ts'

/**
 * The server's context and the agent's idea of it have to agree, so both are set from this.
 */
const SIZE = 16_384
const call = (file: string) => `<tool_call>\n{"name": "read", "arguments": {"path": "${file}"}}\n</tool_call>`
/**
 * Of all triggers in a prompt the last entry wins. Earlier triggers stay in the conversation, so
 * each step has to stand below the one before: “first of a” comes with the first table and
 * outranks “Read the tables”, which is still there. The entries for summaries come last, so that
 * they win over the tables.
 */
const SCRIPT = [
  { when: '', say: 'Hello.' },
  { when: 'Read the tables', say: call('a.csv') },
  { when: 'first of a', say: call('b.csv') },
  { when: 'first of b', say: call('c.csv') },
  { when: 'compacted into the following summary', say: 'I have read them.' },
  { when: 'And once more', say: 'Once more.' },
  { when: 'Original Request', say: 'Three tables are to be read.' },
  { when: 'EXACT format', say: 'Three tables were read.' },
]

test('three tables are too much for it, and the conversation goes on', async () => {
  const model = join(commonFolder(), 'tables.gguf')
  await writeScriptedModel(model, SCRIPT)
  const flags = ['--jinja', '--ctx-size', String(SIZE)]
  const address = await startModelServer([pathOf('llamaServer'), '--model', model], flags)
  const world = createAgentWorld({ server: () => address })
  // Each row has 34 characters, 25 of them digits. 180 rows make 6,120 characters a table: two
  // tables have 12,240 and fit into 16,384, three have 18,360 and don't.
  const row = (at: number) => `2026-03-19,${92_714 + at},1276.04,92.418,0\n`
  for (const name of ['a', 'b', 'c']) {
    const table = Array.from({ length: 180 }, (_, at) => row(at)).join('')
    await writeFile(join(world.workspace, `${name}.csv`), `first of ${name}\n${table}`)
  }
  const modelConfig = { ...world.configOf().modelConfig, contextWindow: SIZE }
  const ask = (prompt: string) => world.run(prompt, { modelConfig })

  const told = await ask('Read the tables')
  expect([told.errors, told.text]).toEqual([[], 'I have read them.'])
  // The tables that were read are tool outputs too, so the id tells the compaction from them.
  const compacted = told.chunks.flatMap((chunk) =>
    chunk.type === 'tool-output-available' && chunk.toolCallId.startsWith('compaction') ? [chunk.output] : [],
  )
  // The list has to match as a whole, so a second compaction in the same turn would fail here.
  expect(compacted).toEqual([expect.objectContaining({ trigger: 'overflow' })])
  const [{ tokensBefore, tokensAfter }] = compacted as [{ tokensBefore: number; tokensAfter: number }]
  expect(tokensBefore).toBeGreaterThan(SIZE)

  const next = await ask('And once more')
  expect([next.errors, next.text]).toEqual([[], 'Once more.'])
  // The summary has to leave enough room that the next question needs no compaction.
  expect(next.chunks).not.toContainEqual(expect.objectContaining({ toolName: 'compaction' }))
  const figures = next.chunks.flatMap((chunk) => ('messageMetadata' in chunk ? (chunk.messageMetadata ?? []) : []))
  const { inputTokens, cacheReadTokens } = figures.at(-1)!.lastStep!
  // With 0 digits the ratio may be off by less than 0.5, so the estimate has to lie between half
  // and one and a half times what the server counted.
  expect(tokensAfter / (inputTokens + cacheReadTokens)).toBeCloseTo(1, 0)
  await world.shutdownAgentMode()
})
