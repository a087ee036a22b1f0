/** An agent whose prompts each take half of what the instructions leave free, on the real server. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAgentWorld } from '../../../src/main/agent/testing/agentWorld.ts'
import { commonFolder } from '../../fakes/tree.ts'
import { startModelServer } from '../modelServer.ts'
import { pathOf } from '../programs.ts'
import { writeScriptedModel } from '../scriptedModel.ts'

/**
 * Used for the server and for the agent alike. The halves below are reckoned from it.
 */
const SIZE = 16_384

/** Longer than a summary may be. */
const ENDLESS = Array.from({ length: 4000 }, (_, at) => `thing${at}`).join(' ')

test('both are answered, though the summary between them is cut off', async () => {
  const model = join(commonFolder(), 'halves.gguf')
  // “EXACT format” stands last and so wins over “What about” where a prompt holds both.
  await writeScriptedModel(model, [
    { when: '', say: 'Hello.' },
    { when: 'What about', say: 'Good.' },
    { when: 'EXACT format', say: ENDLESS },
  ])
  const flags = ['--jinja', '--ctx-size', String(SIZE)]
  const address = await startModelServer([pathOf('llamaServer'), '--model', model], flags)
  const world = createAgentWorld({ server: () => address })
  const modelConfig = { ...world.configOf().modelConfig, contextWindow: SIZE }
  async function ask(prompt: string) {
    const { text, errors, chunks } = await world.run(prompt, { modelConfig })
    // The last metadata of a turn has its final figures. Tokens from the cache are counted apart,
    // and only the sum is the whole prompt.
    const figures = chunks.flatMap((chunk) => ('messageMetadata' in chunk ? (chunk.messageMetadata ?? []) : []))
    const { inputTokens, cacheReadTokens } = figures.at(-1)!.lastStep!
    // No answer in this script calls a tool, so any tool output here is a compaction.
    const compacted = chunks.flatMap((chunk) => (chunk.type === 'tool-output-available' ? [chunk.output] : []))
    return { text, errors, tokens: inputTokens + cacheReadTokens, compacted }
  }

  // A prompt of next to nothing measures what the instructions take.
  const { tokens } = await ask('Hi')
  // `repeat` drops a fraction: if “Hi” took 3,001 tokens, 13,383 are left and the word is repeated
  // 6,691 times.
  const half = 'word '.repeat((SIZE - tokens) / 2)
  expect(await ask(`What about one? ${half}`)).toMatchObject({ text: 'Good.', errors: [], compacted: [] })
  // The first half is still in the conversation, so with this one and the answer the context
  // overflows.
  const second = await ask(`What about two? ${half}`)
  expect(second).toMatchObject({ text: 'Good.', errors: [], compacted: [{ trigger: 'overflow' }] })
  const [{ tokensAfter }] = second.compacted as [{ tokensAfter: number }]
  // With one digit the ratio may be off by less than 0.05, far stricter than a rough estimate.
  expect(tokensAfter / second.tokens).toBeCloseTo(1, 1)
  await world.shutdownAgentMode()
})
