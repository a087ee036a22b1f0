/** The user's data: how long a start takes to read all conversations, and what keeps others waiting meanwhile. */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { encodeWireInSteps } from '../../src/common/lib/wireCodec.ts'
import { testDeps } from '../../src/main/persist/kit/testDeps.ts'
import { createUserData } from '../../src/main/persist/userData.ts'
import { getConversationsDir, getRagDocumentsFile } from '../../src/main/persist/userDataPaths.ts'
import type { BenchRow } from '../bench.ts'
import { amount, inEmptyHome, ms, timeOf } from './measure.ts'

/**
 * Fills an empty home with made-up conversations and document chunks, then times how `userData`
 * reads and saves them beside a bare `readFileSync` and `JSON.parse` of the same files. The steps
 * of `benchStores` share one folder and depend on their order: a quarter is read before the full
 * set is written, and the saves come after the last reading of conversations. `fastest` gives
 * durations and `longestGap` how long the event loop was held up; both end up as a row's value or
 * reference.
 */
const CONVERSATIONS = amount(2000, 40)
const ROUNDS = amount(5, 1)
const SAVES = amount(200, 5)
const CHUNKS = amount(100_000, 100)

const userData = createUserData(testDeps())

export function bench(): Promise<BenchRow[]> {
  return inEmptyHome(benchStores)
}

async function benchStores(): Promise<BenchRow[]> {
  // Ids count up from the same number in both calls, so the later one overwrites these files and
  // the index and adds the other three quarters. With 2000 in all, 500 come first; a ratio near 4
  // between the readings means that the cost grows evenly with the number.
  writeConversations(CONVERSATIONS / 4)
  const bareQuarter = await fastest(readBare)
  const quarter = await fastest(readThreads)
  writeConversations(CONVERSATIONS)
  const bare = await fastest(readBare)
  const whole = await fastest(readThreads)
  const gap = await longestGap(tellWindow)
  const idleGap = await longestGap(pause)
  const save = await fastest(() => saveTurn('one', 1))
  // The saves start without waiting for one another and go to the same id, each with one word more
  // than the one before; the first has an empty text.
  const saves = await fastest(() => Promise.all(Array.from({ length: SAVES }, (_, index) => saveTurn('stream', index))))
  const splitDB = Array.from({ length: CHUNKS }, (_, index) => ({
    pageContent: `${index} `.repeat(150),
    metadata: {},
  }))
  await userData.ragDocuments.writeRagDocumentSection({ ragList: [{ hash: 'a', splitDB }] })
  const parse = await fastest(() => JSON.parse(readFileSync(getRagDocumentsFile(), 'utf8')))
  const documents = await fastest(userData.ragDocuments.readRagDocumentSection)
  return [
    {
      name: `hydrate ${CONVERSATIONS} conversations`,
      value: ms(whole),
      reference: `${ms(bare)} to read and parse them bare (x ${(whole / bare).toFixed(2)})`,
    },
    {
      name: 'the same for four times as many',
      value: `x ${(whole / quarter).toFixed(2)}`,
      reference: `bare x ${(bare / bareQuarter).toFixed(2)}`,
    },
    {
      name: 'longest wait of others until the window has them',
      value: ms(gap),
      reference: `${ms(idleGap)} when idle`,
    },
    {
      name: `${CHUNKS} chunks of documents for a turn`,
      value: ms(documents),
      reference: `${ms(parse)} to read and parse them`,
    },
    { name: `${SAVES} saves of a streaming answer`, value: ms(saves), reference: `${ms(save)} for one` },
  ]
}

/** As the window asks for them: those that it opens with, then all before them. */
async function readThreads() {
  const shares = [await userData.conversations.bootstrapConversations()]
  // `earlier` of one share is what the next call needs, so they can only be fetched one by one. A
  // share that is not `ok` is kept as the last one and ends the loop.
  for (let last = shares[0]; last?.status === 'ok' && last.earlier;)
    shares.push((last = await userData.conversations.bootstrapConversations(last.earlier)))
  return shares
}

/** As the shell does: others have their turn between the parts. */
async function tellWindow() {
  // The shares are all read before the first part is encoded. `setImmediate` then lets timers and
  // I/O callbacks run, which awaiting a resolved promise would not do.
  for (const _part of encodeWireInSteps(await readThreads())) await setImmediate()
}

/** Twenty questions and answers each, some 15 KB. */
function writeConversations(count: number) {
  const folder = getConversationsDir()
  mkdirSync(folder, { recursive: true })
  const threads = Array.from({ length: count }, (_, index) => ({
    id: String(1_700_000_000_000 + index),
    presetName: 'Assistant',
    updatedAt: index,
  }))
  for (const { id, updatedAt } of threads) {
    const messages = Array.from({ length: 40 }, (_, index) => ({
      id: `${id}-${index}`,
      role: index % 2 ? 'assistant' : 'user',
      parts: [{ type: 'text', text: `Message ${index} of ${id}. `.repeat(index % 2 ? 18 : 2), state: 'done' }],
      metadata: { model: 'model', timestamp: updatedAt },
    }))
    const meta = { presetName: 'Assistant', kind: 'main' }
    writeFileSync(
      join(folder, `${id}.json`),
      JSON.stringify({ schemaVersion: 1, meta, ragHashes: [], messages, updatedAt }),
    )
  }
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ schemaVersion: 1, lastMainKey: null, threads }))
}

function readBare(): unknown[] {
  const folder = getConversationsDir()
  // Takes `index.json` along with the conversations, and holds the thread until the last file is
  // parsed.
  return readdirSync(folder).map((name): unknown => JSON.parse(readFileSync(join(folder, name), 'utf8')))
}

function saveTurn(id: string, words: number) {
  const messages = [{ id: 'answer', role: 'assistant', parts: [{ type: 'text', text: 'word '.repeat(words) }] }]
  return userData.conversations.saveChatTurnConversation({ id, meta: null, ragHashes: [], messages })
}

async function fastest(job: () => unknown): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) times.push(await timeOf(job))
  // Other work on the machine can only lengthen a round, so the least time is the least disturbed
  // one.
  return Math.min(...times)
}

/** How long a call that comes while the job is running waits at most for its turn. */
async function longestGap(job: () => Promise<unknown>): Promise<number> {
  let last = performance.now()
  let longest = 0
  // Due every millisecond, the callback comes late while the job holds the thread: after calls at
  // 10 and 35 ms the gap is 25.
  const timer = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 1)
  await job()
  clearInterval(timer)
  return longest
}

function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 200))
}
