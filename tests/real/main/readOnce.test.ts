/** What the real server has read of a conversation, it doesn't read again. */
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { withResponseLanguage } from '../../../src/common/lib/chat/responseLanguage.ts'
import { augmentSystemPrompt } from '../../../src/common/lib/chat/retrievedContext.ts'
import { trevaneKmContextPrefix } from '../../../src/common/types/rag.ts'
import { prefill } from '../../../src/main/chat/prefill.ts'
import { createChatWorld, localModel, turnRequest, userMessage } from '../../../src/main/chat/testWorld.ts'
import { commonFolder } from '../../fakes/tree.ts'
import { startModelServer } from '../modelServer.ts'
import { pathOf } from '../programs.ts'
import { writeScriptedModel } from '../scriptedModel.ts'

/**
 * Each request passes the same tool, since tools stand in the prompt before the messages: another
 * list would change its beginning, and all after it would be read anew.
 */
const weather = { name: 'weather', description: 'Tells it.', inputSchema: { properties: { at: { type: 'string' } } } }
/**
 * Long enough that reading it again can't be mistaken for reading a short question: over 1000
 * tokens against fewer than 100.
 */
const LONG = 'The boat to the island leaves at noon, and children travel free. '.repeat(60)
const model = localModel({ maxOutputTokens: 8 })

let chat: ReturnType<typeof createChatWorld>
// Both tests share one server, which keeps what it has read from one request to the next.
beforeAll(async () => {
  const file = join(commonFolder(), 'read-once.gguf')
  await writeScriptedModel(file, [{ when: '', say: 'At noon.' }])
  const address = await startModelServer([pathOf('llamaServer'), '--model', file], ['--jinja', '--ctx-size', '16384'])
  chat = createChatWorld({ localServer: () => address, tools: { byName: { weather: () => 'sunny' } } })
})

/** Of the prompt's tokens, those that were read for this answer. */
async function readFor(...change: Parameters<typeof turnRequest>): Promise<number> {
  const { chunks } = await chat.run(turnRequest(...change))
  const figures = chunks.flatMap((chunk) => ('messageMetadata' in chunk ? (chunk.messageMetadata?.timings ?? []) : []))
  // The server's `prompt_n` leaves out tokens it took from its cache. The last timings are those
  // of the finished answer.
  return figures.at(-1)!.prompt_n
}

test('of a second question only the question', async () => {
  const systemPrompt = withResponseLanguage('Help.', 'de')
  const first = userMessage(LONG)
  // This fills the cache for the second question and shows that without it the whole text is read.
  expect(await readFor('', model, { systemPrompt, messages: [first], tools: [weather] })).toBeGreaterThan(1000)
  // It has to be word for word what the model said, or the conversation would part from what the
  // server has kept.
  const answer = { id: 'answer', role: 'assistant' as const, parts: [{ type: 'text' as const, text: 'At noon.' }] }
  const messages = [first, answer, userMessage('When?', 'second')]
  // The prompt still holds the long text, so a count this low is only possible if it came from the
  // cache.
  expect(await readFor('', model, { systemPrompt, messages, tools: [weather] })).toBeLessThan(100)
})

test('of a question about a document that was read ahead', async () => {
  // Only the beginning of the later system prompt is read ahead, the part with the document, so
  // the instructions may follow later.
  const beginning = { model, tools: [weather], systemPrompt: trevaneKmContextPrefix(LONG) }
  // It has to be finished before the question is asked, or the document would be read for the
  // answer.
  await prefill(chat.models, beginning, AbortSignal.timeout(60_000))
  // This has to begin with exactly the text that was read ahead: from the first token that
  // differs, the server reads again.
  const systemPrompt = augmentSystemPrompt('Help.', [LONG], true)
  expect(await readFor('When does the boat leave?', model, { systemPrompt, tools: [weather] })).toBeLessThan(100)
})
