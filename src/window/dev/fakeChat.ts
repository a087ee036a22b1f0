/**
 * A model that talks, for the window without its main process: it answers every prompt at the speed of a fast graphics card.
 * The address may ask for more: `?tokens=12000` for the length of an answer, `?messages=1000` for a long conversation.
 */
import catalogue from '../../../external/models.json'
import type { ChatTurnRequest } from '../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../common/types/message.ts'
import { ModelSchema } from '../../common/types/models.ts'
import { fakeChatEngine, type FakeChatEngine } from '../testing/chatEngine.ts'
import type { FakeHostApi } from '../testing/hostApi.ts'

/**
 * Together with the interval below this makes about 300 × 0.032 = 9.6 tokens a chunk.
 */
const TOKENS_A_SECOND = 300
/** Chunks come as often as the main process sends them, which joins what is written in between. */
const FLUSH_MS = 32

const address = new URLSearchParams(location.search)
/**
 * Repeated to reach any length. It has prose, code, a list and a table, and the blank line at its
 * end keeps the next round out of the table.
 */
const PASSAGE = `A **memory-mapped** file reads like an array, and the system fetches its pages when they are touched. That is why a large
model starts at once and still answers slowly the first time.

\`\`\`python
def read_tensor(path: str, offset: int, size: int) -> memoryview:
    # Nothing is copied until someone looks.
    with open(path, "rb") as file:
        mapped = mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ)
    return memoryview(mapped)[offset:offset + size]
\`\`\`

- Pages that were read stay in the cache.
- What is never touched is never read.

| Drive | First token |
|---|---:|
| NVMe | 1.2 s |
| Hard disk | 14 s |

`

export function fakeChat(host: FakeHostApi): void {
  // Conversations with a cancel that `answer` hasn't noticed yet.
  const stopped = new Set<string>()
  const engine: FakeChatEngine = fakeChatEngine(host, {
    // `delete` returns true only where the key was present, so asking also clears the mark, and
    // one cancel stops one answer.
    onTurn: (request, turnId) => void answer(engine, request, turnId, () => stopped.delete(request.conversationKey)),
    onCancel: (key) => stopped.add(key),
  })
  // An entry that doesn't fit the schema throws here, before the answers below are registered.
  const models = catalogue.map((model) => ModelSchema.parse(model))
  host.answer({
    loadModels: () => models,
    getDownloadedGGUFLLMs: () => models.slice(0, 2).map(({ name }) => name),
    getDownloadedKarvexLLMModels: () => [],
    getDownloadedEmbeddingModels: () => [],
    getComputeMetrics: () => ({
      ts: 0,
      source: 'vexmon',
      host: { memUsedMiB: 9000, memTotalMiB: 32768 },
      gpus: [
        { id: '0', name: 'Graphics Card 16 GB', vendor: 'dravix', memUsedMiB: 6348, memTotalMiB: 16384, utilPct: 62 },
      ],
    }),
    'conversations:bootstrap': () => {
      // An absent parameter gives Number(null) = 0, and the window starts without a conversation.
      const count = Number(address.get('messages'))
      if (!count) return { status: 'empty' }
      const threads = [{ id: '1', meta: { presetName: 'Assistant' }, ragHashes: [], messages: conversation(count) }]
      return { status: 'ok', lastMainKey: '1', threads }
    },
  })
}

/**
 * Sends the text at a steady rate measured by the clock. Both ways out, the finish and the abort
 * after a cancel, hand the turn back with `engine.end`.
 */
async function answer(
  engine: FakeChatEngine,
  request: ChatTurnRequest,
  turnId: string,
  isStopped: () => boolean,
): Promise<void> {
  const key = request.conversationKey
  // The default of 600 tokens takes about two seconds.
  const tokens = tokensOf(Number(address.get('tokens') ?? 600))
  await pause(200)
  engine.say(
    key,
    {
      type: 'start',
      messageId: `${turnId}-assistant`,
      messageMetadata: { model: request.model.modelId, timestamp: Date.now() },
    },
    { type: 'start-step' },
    { type: 'text-start', id: 'text' },
  )
  const start = performance.now()
  // `sent` moves on to what the clock says is due, not by a fixed step. After one second 300
  // tokens are due, however few rounds the timers allowed, so late timers make larger chunks and
  // not a slower answer.
  for (let sent = 0; sent < tokens.length;) {
    await pause(FLUSH_MS)
    if (isStopped()) {
      engine.say(key, { type: 'abort' })
      return engine.end(key)
    }
    const due = Math.min(tokens.length, Math.floor(((performance.now() - start) / 1000) * TOKENS_A_SECOND))
    // A round in which no new token fell due sends nothing instead of an empty delta.
    if (due > sent) engine.say(key, { type: 'text-delta', id: 'text', delta: tokens.slice(sent, due).join('') })
    sent = due
  }
  engine.say(key, { type: 'text-end', id: 'text' }, { type: 'finish-step' }, { type: 'finish' })
  engine.end(key)
}

function tokensOf(count: number): string[] {
  // A token is up to five characters with the white space before them: 'A', ' **mem', 'ory-m'. The
  // second alternative catches the line breaks at the end, so that the tokens joined give the
  // passage again.
  const tokens = PASSAGE.match(/\s*[^\s]{1,5}|\s+$/g) ?? []
  return Array.from({ length: count }, (_, index) => tokens[index % tokens.length]!)
}

/**
 * Even indexes ask and odd ones answer, with answers of differing length: m1 has two passages, m3
 * one and m5 three.
 */
function conversation(count: number): ZmbxUiMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 ? 'assistant' : 'user',
    parts: [
      {
        type: 'text',
        text: index % 2 ? PASSAGE.repeat(1 + (index % 3)) : `Question ${index}: how does it start so fast?`,
      },
    ],
  }))
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds))
}
