/*
 * Checks that documents are read into the application's index and that a chat answers from them
 * and names the place. The files and models are put down before the start, and a second fake model
 * server plays the cloud provider. Turns are submitted through hostApi, while the page collects
 * the kernel's events in an array, from which ask picks those of its own turn. The listener must
 * therefore be in place before the first turn, or ask would wait for an end that was never
 * recorded.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatModelConfig, ChatTurnRequest } from '../../src/common/types/chat.ts'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import type { KernelEvent } from '../../src/common/types/kernel.ts'
import type { IndexedDocument } from '../../src/common/types/rag.ts'
import { writePdf } from '../../src/main/rag/testing/writePdf.ts'
import { installLocalModel, startLlamaServer, type RunningLlamaServer } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'

/** The page as the test's functions see it there. */
type Page = typeof globalThis & { hostApi: HostApi; events: KernelEvent[] }

const CHAT_MODEL = 'maker/chat-GGUF/chat.gguf'
const EMBEDDING_MODEL = 'maker/embed-GGUF/embed.gguf'
const local: ChatModelConfig = {
  backend: 'llamaCPP',
  modelId: CHAT_MODEL,
  readiness: { serviceName: 'llamacpp-backend', llmModelName: CHAT_MODEL },
}

let app: App
let cloud: RunningLlamaServer

async function prepare({ resources, home }: AppFolders) {
  const files = {
    [join(resources, 'models', 'LLM', 'embedding', 'llamaCPP', EMBEDDING_MODEL.replace('/', '---'))]: '{}',
    [join(home, 'lamps.pdf')]: writePdf([['About this book'], ['Big lamps burn three litres', 'of oil each night.']]),
    [join(home, 'broken.docx')]: 'no document',
  }
  for (const [file, content] of Object.entries(files)) {
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, content)
  }
  await installLocalModel(resources, CHAT_MODEL)
}

beforeAll(async () => {
  cloud = await startLlamaServer()
  app = await startApp({ prepare })
  // The listener below needs hostApi, which the page may not have yet.
  await app.page.waitForFunction(() => 'hostApi' in globalThis, undefined, { polling: 20 })
  await app.page.evaluate(() => {
    const page = globalThis as Page
    page.events = []
    page.hostApi.onKernelEvent((event) => void page.events.push(event))
  })
  // Documents and turns go in only after start-up has finished.
  await app.printed('startup step: ready')
})
afterAll(async () => {
  await app?.stop()
  await cloud.stop()
})

const stub = (filename: string, type: IndexedDocument['type']): IndexedDocument => ({
  filename,
  filepath: join(app.folders.home, filename),
  type,
  splitDB: [],
  hash: '',
  isChecked: true,
})

/** Asks in a new conversation and gives what the window heard about the documents, and the answer. */
async function ask(query: string, documentHashes: string[], model = local) {
  // The key holds the backend too, so the same question to two models makes two conversations.
  const request: ChatTurnRequest = {
    conversationKey: `${model.backend} ${query}`,
    trigger: 'submit-message',
    systemPrompt: 'Be brief.',
    tools: [],
    messages: [{ id: 'question', role: 'user', parts: [{ type: 'text', text: query }] }],
    model,
    rag: {
      query,
      documentHashes,
      useGroupRetrieval: false,
      embeddingServiceName: 'llamacpp-backend',
      embeddingModel: EMBEDDING_MODEL,
      maxResults: 8,
      perDocResults: 5,
    },
  }
  const submitted = await app.hostApi.chat.submitTurn(request)
  if (!submitted.success) throw new Error(submitted.error)
  // Polls until the newest event of this turn is its end; undefined lets it go on waiting. Events
  // that came before submitTurn returned aren't lost, because the array records everything and is
  // filtered afterwards.
  const heard = await app.page.waitForFunction(
    (turnId) => {
      const own = (globalThis as Page).events.filter((event) => 'turnId' in event && event.turnId === turnId)
      return own.at(-1)?.type === 'chat-turn-done' ? own : undefined
    },
    submitted.turnId,
    { polling: 20 },
  )
  const events = (await heard.jsonValue()) ?? []
  const chunks = events.flatMap((event) => (event.type === 'chat-chunk' ? [event.chunk] : []))
  // One source for each chat-rag event, null included, and the answer put together from its text
  // pieces in the order of their arrival.
  return {
    sources: events.flatMap((event) => (event.type === 'chat-rag' ? [event.sourceText] : [])),
    answer: chunks.map((chunk) => (chunk.type === 'text-delta' ? chunk.delta : '')).join(''),
  }
}

test('a document is read, and a chat answers from it and names the page', async () => {
  // Both are added at once, and allSettled keeps the result of the good one although the damaged
  // one is rejected.
  const [broken, lamps] = await Promise.allSettled([
    app.hostApi.addDocumentToRAGList(stub('broken.docx', 'docx')),
    app.hostApi.addDocumentToRAGList(stub('lamps.pdf', 'pdf')),
  ])
  const reason = expect.stringContaining("“broken.docx” is damaged or isn't a Word document.")
  expect(broken).toMatchObject({ status: 'rejected', reason: { message: reason } })
  // Throws the true reason instead of failing later on a missing value.
  if (lamps.status === 'rejected') throw lamps.reason
  // The entry that came back from adding, not the stub, is stored, and its hash is what the
  // questions name.
  await app.hostApi.ragDocuments.write({ ragList: [lamps.value] })

  const question = 'How many litres of oil do big lamps burn each night'
  const provider: ChatModelConfig = {
    backend: 'cloud',
    modelId: 'large',
    cloud: { providerId: 'custom', upstreamBaseUrl: cloud.baseUrl, authStyle: 'bearer' },
  }
  // The sources must be the same for both, since the search uses the local embedding model whoever
  // writes the answer.
  for (const model of [local, provider]) {
    expect(await ask(question, [lamps.value.hash], model)).toEqual({
      sources: ['lamps.pdf (Page 2, Lines 1-2)'],
      answer: `You said: ${question}`,
    })
  }
  // A hash that belongs to no document doesn't stop the turn: the source is null and the answer
  // still comes.
  expect(await ask('Something else', ['deleted'])).toEqual({ sources: [null], answer: 'You said: Something else' })
})
