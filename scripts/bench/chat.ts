/** Chat turns against the fake model server: how fast a token reaches the window, and what a turn costs besides. */
import type { KernelEvent } from '../../src/common/types/kernel.ts'
import type { ZmbxUiMessage } from '../../src/common/types/message.ts'
import { prepareChatMessages } from '../../src/main/chat/messages.ts'
import { createChatWorld, localModel, turnRequest, userMessage, type ChatWorld } from '../../src/main/chat/testWorld.ts'
import { testDeps } from '../../src/main/persist/kit/testDeps.ts'
import { createUserData } from '../../src/main/persist/userData.ts'
import { startLlamaServer } from '../../tests/fakes/llama-server/start.ts'
import type { BenchRow } from '../bench.ts'
import { amount, inEmptyHome, median, medianOf, ms, timeOf } from './measure.ts'

/**
 * The smaller number applies under --short, where one round also replaces the fifteen.
 */
const TOKENS = amount(900, 90)
const ROUNDS = amount(15, 1)
/** Nothing follows the first word for a while, as with a slow model. */
const FIRST_WORD = '!say Hello\n!wait 60\n!say there'

const userData = createUserData(testDeps())

/**
 * The home folder is swapped before the first turn and put back afterwards, even when a turn
 * throws.
 */
export function bench(): Promise<BenchRow[]> {
  return inEmptyHome(benchTurns)
}

async function benchTurns(): Promise<BenchRow[]> {
  // The steady server paces its pieces, so the way of single tokens can be timed; the other gets
  // no pace, which leaves mostly the cost of the turn itself.
  const [steady, fast] = await Promise.all([startLlamaServer({ pieceMs: 3 }), startLlamaServer()])
  // The chat world asks for the address through the closure below, so assigning this variable
  // later moves the following turns to the other server without a new world.
  let baseUrl = steady.baseUrl
  const world = createChatWorld({ localServer: () => baseUrl, ...userData.conversations })
  const answer = (prompt: string) => world.run(turnRequest(prompt, localModel()))
  try {
    // An unmeasured turn comes first, after the change of server too, so that what happens only
    // once doesn't count as part of a measured turn.
    await answer('Warm up')
    const stream = await measureStream(world, () => answer(`!clock ${TOKENS}`))
    baseUrl = fast.baseUrl
    await answer('Warm up')
    // This goes straight to the server that the next measurement reaches through the chat code,
    // with the same prompt. The difference between the two is what the application adds.
    const bare = await medianOf(() => firstPiece(baseUrl), ROUNDS)
    const turn = await medianOf(() => timeToFirstToken(world, () => answer(FIRST_WORD)), ROUNDS)
    // Four times the tokens should take about four times as long. A ratio near 16 would mean that
    // the cost of a token grows with the text before it. Three rounds are run even under --short.
    const short = await medianOf(() => timeOf(() => answer('!clock 2500')), 3)
    const long = await medianOf(() => timeOf(() => answer('!clock 10000')), 3)
    const history = makeHistory()
    // Whatever address is asked for, the same picture comes back from memory, so no disk access is
    // part of the preparation time.
    const options = { supportsVision: true, readMedia: async () => PICTURE }
    const preparation = await medianOf(() => timeOf(() => prepareChatMessages(history, options)), ROUNDS)
    return [
      {
        name: `${TOKENS} tokens at ${stream.rate.toFixed(0)} a second, slowest way to the window`,
        value: ms(stream.slowest),
        reference: `at most 40 ms; half of them within ${ms(stream.median)}`,
      },
      {
        name: 'first token of a turn',
        value: ms(turn),
        reference: `${ms(bare)} for a bare request, at most 30 ms more`,
      },
      {
        name: 'an answer of four times the length',
        value: `x ${(long / short).toFixed(1)}`,
        reference: `${ms(short)} for 2,500 tokens at once`,
      },
      { name: 'preparing 500 messages with 50 pictures', value: ms(preparation), reference: 'at most 200 ms' },
    ]
  } finally {
    await Promise.all([steady.stop(), fast.stop()])
  }
}

/** Each token is the time at which the server wrote it. */
async function measureStream({ onKernelEvent }: ChatWorld, run: () => Promise<unknown>) {
  const ways: number[] = []
  const written: number[] = []
  const stop = onKernelEvent((event) => {
    // One delta can hold several times, such as "17 18 ", which gives 17 and 18. Empty pieces must
    // go before the conversion: Number('') is 0 and would count as a token written in 1970.
    for (const time of textOf(event).trim().split(' ').filter(Boolean).map(Number)) {
      written.push(time)
      ways.push(Date.now() - time)
    }
  })
  await run()
  // Without this the listener would go on reading the text of later turns as times.
  stop()
  // The rate comes from the server's own times, not from those of arrival, so a slow way to the
  // window doesn't lower it. It needs at least two tokens with different times.
  const seconds = (written.at(-1)! - written[0]) / 1000
  return { rate: written.length / seconds, slowest: Math.max(...ways), median: median(ways) }
}

async function timeToFirstToken({ onKernelEvent }: ChatWorld, run: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  let first = 0
  const stop = onKernelEvent((event) => {
    // Events without text give an empty string and are passed over. Zero means that nothing has
    // come yet, so later pieces leave the first time alone.
    if (textOf(event) && !first) first = performance.now() - start
  })
  // The whole turn is awaited although only its start is timed, so that two rounds never overlap.
  await run()
  stop()
  return first
}

async function firstPiece(baseUrl: string): Promise<number> {
  const start = performance.now()
  const body = JSON.stringify({ messages: [{ role: 'user', content: FIRST_WORD }], stream: true })
  const response = await fetch(`${baseUrl}/v1/chat/completions`, { method: 'POST', body })
  const reader = response.body!.getReader()
  await reader.read()
  // The time is taken before the cancel, which drops the rest of the answer instead of waiting for
  // the pause in FIRST_WORD.
  const time = performance.now() - start
  await reader.cancel()
  return time
}

/**
 * 700,000 bytes become 933,336 characters of base64, as each three bytes take four characters and
 * the last group is padded.
 */
const PICTURE = `data:image/png;base64,${Buffer.alloc(700_000, 7).toString('base64')}`

/** Every tenth message carries a picture; half of them were attached, half were made by a tool. */
function makeHistory(): ZmbxUiMessage[] {
  // Even messages are questions and odd ones answers. Pictures go to 0, 20, 40 and so on as
  // attachments, and to 1, 21, 41 and so on as tool results: 25 of each.
  return Array.from({ length: 500 }, (_, index): ZmbxUiMessage => {
    const text = `Message ${index}. `.repeat(40)
    if (index % 2 === 0) {
      const question = userMessage(text, String(index))
      if (index % 20 === 0) question.parts.unshift({ type: 'file', mediaType: 'image/png', url: PICTURE })
      return question
    }
    // Unlike an attachment, which carries its data in the message, this one names its picture by
    // an address.
    const images = [{ id: 'i', type: 'image' as const, imageUrl: 'zmbx-media://media/a.png' }]
    const call = {
      type: 'tool-comfyUI' as const,
      toolCallId: String(index),
      state: 'output-available' as const,
      input: { workflow: 'Draft', prompt: text, batchSize: 1 },
      output: { images },
    }
    return {
      id: String(index),
      role: 'assistant',
      parts: [{ type: 'text', text }, ...(index % 20 === 1 ? [call] : [])],
    }
  })
}

/**
 * The empty string stands for every event that brings no answer text, so callers can test the
 * result or split it without looking at the event's type.
 */
function textOf(event: KernelEvent): string {
  return event.type === 'chat-chunk' && event.chunk.type === 'text-delta' ? event.chunk.delta : ''
}
