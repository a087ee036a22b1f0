/**
 * Fills the folders of a test's application as years of heavy use do: thousands of conversations, a few of them very long,
 * with code, tables, formulas and pictures; agent sessions with all that their tools have read; documents and models.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { deflateSync, crc32 } from 'node:zlib'
import type { AppFolders } from '../../../tests/e2e/app.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../../../tests/fakes/llama-server/start.ts'
import { amount } from '../measure.ts'

/**
 * Writes the application's files directly, without going through its own stores, so the shapes
 * here have to match what those read. Each writer makes its folder, and those for conversations
 * and sessions finish with an `index.json` that lists the same ids as the files beside it. Texts
 * and pictures are worked out from indexes instead of chance, so runs differ in their dates but
 * not in their weight. `years` multiplies conversations and sessions and stretches their dates;
 * pictures, documents and models stay as many as they are.
 */
const DAY_MS = 86_400_000

/** In a year, as the sessions. */
const CONVERSATIONS = amount(3000, 30)
const SESSIONS = amount(100, 2)
/** Conversations of a thousand messages. */
const LONG_ONES = 5
const PICTURES = amount(300, 3)
const DOCUMENTS = amount(200, 20)
const MODELS = amount(60, 2)

export async function fillHeavyHome({ userData, media, resources, home }: AppFolders, years = 1): Promise<void> {
  mkdirSync(join(media, 'input'), { recursive: true })
  for (let index = 0; index < PICTURES; index += 1) {
    writeFileSync(join(media, 'input', `${index}.png`), picture(index))
  }
  writeConversations(join(userData, 'conversations'), years)
  writeAgentSessions(join(userData, 'agent-sessions'), home, years)
  writeDocuments(join(userData, 'rag'), home)
  // The same name stands in the metadata of every answer that `message` makes.
  await installLocalModel(resources, CATALOGUE_MODEL)
  for (let index = 0; index < MODELS; index += 1) {
    const folder = join(resources, 'models', 'LLM', 'ggufLLM', `maker${index % 9}---model-${index}-GGUF`)
    mkdirSync(folder, { recursive: true })
    // Two bytes are enough here: the model is told by its folder and file name, and thousands of
    // megabytes stay off the disk.
    writeFileSync(join(folder, `model-${index}-Q4_K_M.gguf`), '{}')
  }
}

function writeConversations(folder: string, years: number) {
  mkdirSync(folder, { recursive: true })
  const all = CONVERSATIONS * years
  const start = Date.now() - 365 * years * DAY_MS
  const threads = Array.from({ length: all }, (_, index) => {
    // Spreads the conversations evenly and leaves the last day free, so that even a thousand
    // messages, a minute apart and thus under 17 hours, end before now. With 3000 in one year they
    // begin 10,483,200 ms apart, nearly three hours. The times have to differ, as each is also the
    // id and file name.
    const created = start + Math.round((index / all) * (365 * years - 1) * DAY_MS)
    const isLong = index >= all - LONG_ONES
    // The newest five are the long ones. The others have 4 to 36 messages, such as 8 for index 10;
    // the count is even in both cases, so each conversation ends with an answer.
    const count = isLong ? 1000 : 4 + (index % 9) * 4
    const messages = Array.from({ length: count }, (_, at) => message(index, at, created + at * 60_000))
    const meta = { presetName: 'Assistant', variant: null, kind: 'main' }
    const updatedAt = created + count * 60_000
    writeFileSync(
      join(folder, `${created}.json`),
      JSON.stringify({ schemaVersion: 1, meta, ragHashes: [], messages, updatedAt }),
    )
    return { id: String(created), title: titleOf(index), presetName: 'Assistant', kind: 'main', updatedAt }
  })
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ schemaVersion: 1, lastMainKey: null, threads }))
}

/** A quarter of a megabyte each, nearly all of it files that the agent has read. */
function writeAgentSessions(folder: string, home: string, years: number) {
  mkdirSync(folder, { recursive: true })
  const all = SESSIONS * years
  const sessions = Array.from({ length: all }, (_, index) => {
    const id = `zmbx-agent-${index}`
    // Oldest first: index 0 lies the whole span back, and the last of 100 in one year 3.65 days.
    const updatedAt = Date.now() - Math.round(((all - index) / all) * 365 * years * DAY_MS)
    const title = titleOf(index)
    const read = Array.from({ length: 25 }, (_, call) => ({
      type: 'dynamic-tool',
      toolName: 'read',
      toolCallId: `${index}-${call}`,
      state: 'output-available',
      input: { path: `notes-${call}.txt` },
      output: { content: [{ type: 'text', text: `Line ${call} of a long file. `.repeat(400) }] },
    }))
    const messages = [
      { id: `${id}-prompt`, role: 'user', parts: [{ type: 'text', text: title }] },
      { id: `${id}-answer`, role: 'assistant', parts: [...read, { type: 'text', text: answer(index) }] },
    ]
    const record = { id, workspaceDir: home, title, createdAt: updatedAt, updatedAt, presetName: 'Agent', messages }
    writeFileSync(join(folder, `${id}.json`), JSON.stringify({ ...record, schemaVersion: 1 }))
    return { id, updatedAt }
  })
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ schemaVersion: 1, activeSessionId: null, sessions }))
}

function message(thread: number, at: number, timestamp: number) {
  const id = `${thread}-${at}`
  if (at % 2 === 0) {
    // Only even places are questions, so the sum can reach a multiple of 40 only in even threads,
    // and there at every twentieth question. Thread 4 at place 12 gives 28 + 12 = 40 and so a
    // picture.
    const hasPicture = (thread * 7 + at) % 40 === 0
    // The remainder keeps the number within the files that `fillHeavyHome` has written as `0.png`
    // and up.
    const url = `zmbx-media://media/input/${(thread + at) % PICTURES}.png`
    const file = { type: 'file', mediaType: 'image/png', url, filename: 'picture.png' }
    return {
      id,
      role: 'user',
      parts: [...(hasPicture ? [file] : []), { type: 'text', text: `${titleOf(thread)} (${at}): how does it work?` }],
      metadata: { timestamp, ...(at === 0 && { conversationTitle: titleOf(thread) }) },
    }
  }
  return {
    id,
    role: 'assistant',
    parts: [{ type: 'step-start' }, { type: 'text', text: answer(thread * 31 + at), state: 'done' }],
    metadata: { model: CATALOGUE_MODEL, timestamp, usage: { inputTokens: at * 400, outputTokens: 400 } },
  }
}

const TOPICS = ['Harbour', 'Ledger', 'Compiler', 'Garden', 'Orbit', 'Recipe', 'Violin', 'Glacier', 'Parser', 'Museum']

function titleOf(thread: number): string {
  return `${TOPICS[thread % TOPICS.length]} plans number ${thread}`
}

function answer(seed: number): string {
  const prose = (count: number) =>
    Array.from({ length: count }, (_, index) => `Sentence ${seed}.${index} says what **matters** about \`it\`.`).join(
      ' ',
    )
  const code = (lines: number) => [
    '```ts',
    ...Array.from({ length: lines }, (_, line) => `const value${line} = compute(${seed}, 'step ${line}')`),
    '```',
  ]
  const table = [
    '| name | size | note |',
    '|---|---|---|',
    ...[1, 2, 3, 4, 5, 6].map((row) => `| row ${row} | ${row * seed} | *fine* |`),
  ]
  // The divisors of the seed choose what stands between the opening and closing prose. Seed 1 has
  // prose alone; 60 has the 120 lines of code, the table and the list, but no formula; 420 has all
  // of them.
  const parts = [prose(6)]
  if (seed % 3 === 0) parts.push(code(seed % 12 === 0 ? 120 : 12).join('\n'))
  if (seed % 5 === 0) parts.push(table.join('\n'))
  if (seed % 7 === 0) parts.push('$$ E = m c^2 + \\sum_{i=0}^{n} x_i $$')
  if (seed % 4 === 0) parts.push(['- one', '- two', '- three with `code`'].join('\n'))
  parts.push(prose(4))
  // The blank line ends each Markdown block, so that a table or list does not run into the prose
  // after it.
  return parts.join('\n\n')
}

function writeDocuments(folder: string, home: string) {
  mkdirSync(folder, { recursive: true })
  const documents = Array.from({ length: DOCUMENTS }, (_, index) => {
    const filepath = join(home, 'papers', `paper-${index}.pdf`)
    // The hash is the index in hexadecimal, filled up with zeros to 64 characters, and so differs
    // for each document. Two chunks share a page: chunks 148 and 149 both get page 74, the last of
    // 75 counted from 0.
    return {
      filename: `paper-${index}.pdf`,
      filepath,
      type: 'pdf',
      hash: index.toString(16).padStart(64, '0'),
      isChecked: false,
      splitDB: Array.from({ length: 150 }, (_, chunk) => ({
        pageContent: `Paper ${index} chunk ${chunk} `.padEnd(900, 'of a long paper about lamps and oil '),
        metadata: {
          source: filepath,
          loc: { pageNumber: chunk >> 1, lines: { from: 1, to: 20 } },
          pdf: { totalPages: 75 },
        },
      })),
    }
  })
  // One file holds everything: 200 documents of 150 chunks with 900 characters make 27 million
  // characters of text alone.
  writeFileSync(join(folder, 'documents.json'), JSON.stringify({ schemaVersion: 1, documents }))
}

/** 640 x 480, noisy enough to weigh what a real one does. */
function picture(seed: number): Buffer {
  const [width, height] = [640, 480]
  // A PNG row is one filter byte followed by three bytes for each pixel, here 1921 bytes, and
  // 922,080 for all 480 rows.
  const rows = Buffer.alloc((width * 3 + 1) * height)
  let state = seed + 1
  for (let index = 0; index < rows.length; index += 1) {
    // The mask keeps 31 bits, so the state never turns negative; the same seed gives the same
    // picture each time.
    state = (state * 1103515245 + 12345) & 0x7fffffff
    // The first byte of a row must be 0, meaning no filter. In the others the upper half changes
    // only every 32,000 bytes, which compresses well, while the three lowest bits are noise, which
    // does not.
    rows[index] = index % (width * 3 + 1) === 0 ? 0 : ((index / 2000) & 0xf0) | ((state >> 16) & 0x07)
  }
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data])
    const out = Buffer.alloc(body.length + 8)
    // The length counts the data alone, but the checksum covers type and data; a reader rejects
    // the chunk if either is off. The eight extra bytes are these two numbers.
    out.writeUInt32BE(data.length, 0)
    body.copy(out, 4)
    out.writeUInt32BE(crc32(body), body.length + 4)
    return out
  }
  // Four bytes each for width and height, then five for the format, which have to agree with the
  // layout of `rows`.
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  head.set([8, 2, 0, 0, 0], 8)
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(rows, { level: 1 })),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
