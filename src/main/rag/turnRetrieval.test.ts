import { expect, test } from 'vitest'
import type { TurnSearch } from '../../common/types/chat.ts'
import type { EmbedInquiry } from '../../common/types/rag.ts'
import { createPatientSearch } from './patientSearch.ts'
import { createTurnRetrieval, type TurnRetrievalDeps } from './turnRetrieval.ts'

/**
 * One hash has no document in the store, and the others stand in the opposite order to the
 * store's, so a result shows whose order counts.
 */
const request: TurnSearch = {
  conversationKey: 'chat',
  query: 'Why?',
  previousQuery: 'What?',
  documentHashes: ['b', 'deleted', 'a'],
  useGroupRetrieval: false,
  embeddingServiceName: 'llamacpp-backend',
  embeddingModel: 'm',
  maxResults: 8,
  perDocResults: 5,
}
/**
 * Not marked, so that `isChecked: true` in an inquiry can come only from the turn itself.
 */
const stored = (hash: string) => ({ hash, splitDB: [{ pageContent: hash, metadata: {} }], isChecked: false })

/**
 * Later calls of `ask` go to the same retrieval as the first turn, so whatever it remembers
 * between turns counts for them too. `changes` are spread last and win over the defaults.
 */
function retrieve(changes: Partial<TurnRetrievalDeps>, signal = new AbortController().signal) {
  const inquiries: EmbedInquiry[] = []
  const warnings: string[] = []
  const told: string[] = []
  let url: string | undefined
  const retrieveRagForTurn = createTurnRetrieval({
    // The address exists only after an await: a turn that asks for it without waiting for this
    // promise gets undefined.
    async ensureEmbeddingServerReady() {
      await Promise.resolve()
      url = 'http://server'
    },
    getEmbeddingServerUrl: () => url,
    // Of these four, only `a` and `b` may reach the search: one entry has no hash or text, and
    // `other` wasn't asked for.
    loadDocuments: async () => ({ ragList: [stored('a'), { damaged: true }, stored('other'), stored('b')] }),
    async retrieveChunks(inquiry) {
      inquiries.push(inquiry)
      return inquiry.ragList.map(({ hash }) => ({ pageContent: `About ${hash}`, metadata: { source: `/${hash}.txt` } }))
    },
    searchPatiently: createPatientSearch(),
    warn: (message) => void warnings.push(message),
    emitFailure: ({ userMessage }) => void told.push(userMessage),
    emitActivity() {},
    ...changes,
  })
  const ask = (embeddingModel = 'm') => retrieveRagForTurn({ ...request, embeddingModel }, 'Be brief.', signal)
  return { inquiries, warnings, told, ask, answer: ask() }
}

test('a turn searches its own documents, whatever is marked on the screen, and gets passages and sources', async () => {
  const { inquiries, answer } = retrieve({})
  // The dot matches no line break, so exactly one line ending in a colon may stand between the
  // prompt and the passages.
  expect(await answer).toEqual({
    systemPrompt: expect.stringMatching(/^Be brief\.\n\n.+:\n\nAbout a\n\nAbout b$/),
    sourceText: 'a.txt\nb.txt',
  })
  expect(inquiries).toEqual([
    {
      prompt: 'Why?',
      previousPrompt: 'What?',
      ragList: [
        { ...stored('a'), isChecked: true },
        { ...stored('b'), isChecked: true },
      ],
      backendBaseUrl: 'http://server',
      embeddingModel: 'm',
      useGroupRetrieval: false,
      maxResults: 8,
      perDocResults: 5,
    },
  ])
})

const failure = 'RAG retrieval failed; continuing without it:'

test.each<[string, Partial<TurnRetrievalDeps>]>([
  ['fits the question', { retrieveChunks: async () => [] }],
  ['was ever stored', { loadDocuments: async () => null }],
])('the turn answers from its own prompt when nothing %s, and the user learns of it once', async (_, changes) => {
  const { answer, ask, warnings, told } = retrieve(changes)
  expect(await answer).toEqual({ systemPrompt: 'Be brief.', sourceText: null })
  // The second turn finds nothing either, yet `told` must still hold a single notice.
  await ask()
  const notice =
    'Nothing in your documents matches this question, so the answer does without them. Try words that appear in them.'
  // Finding nothing is no failure, so no warning is written.
  expect([warnings, told]).toEqual([[], [notice]])
})

test.each<[string, Partial<TurnRetrievalDeps>, string[]]>([
  ['no server came up', { getEmbeddingServerUrl: () => null }, [`${failure} Embedding server not running`]],
  [
    'the worker is gone',
    { retrieveChunks: () => Promise.reject(new Error('Utility process is not running')) },
    [`${failure} Utility process is not running`],
  ],
])('the turn answers from its own prompt when %s, and the user learns of a failure', async (_, changes, expected) => {
  const { answer, warnings, told } = retrieve(changes)
  expect(await answer).toEqual({ systemPrompt: 'Be brief.', sourceText: null })
  expect(warnings).toEqual(expected)
  const notice = 'Your documents could not be searched, so the answer does without them.'
  // The user reads the same reason as the log, behind another beginning: "… does without them.
  // Embedding server not running".
  expect(told).toEqual(expected.map((warning) => warning.replace(failure, notice)))
})

test('a search whose server a picture has ended is made once more', async () => {
  // Each request for the address takes one away: the first attempt gets `ended` and throws, the
  // second gets the server that answers.
  const servers = ['ended', 'http://server']
  const { answer, warnings } = retrieve({
    getEmbeddingServerUrl: () => servers.shift(),
    async retrieveChunks({ backendBaseUrl }) {
      if (backendBaseUrl === 'ended') throw new Error("The embedding server can't be reached.")
      return [{ pageContent: 'Found', metadata: { source: '/a.txt' } }]
    },
  })
  expect([(await answer).sourceText, warnings]).toEqual(['a.txt', []])
})

test('a server that another conversation took for its own model, while the documents were loaded, is taken back', async () => {
  let served = ''
  const { answer } = retrieve({
    ensureEmbeddingServerReady: async (_service, model) => void (served = model),
    // Only the model made ready last has an address, so a turn for `m` gets null once `another` is
    // served.
    getEmbeddingServerUrl: (_service, model) => (model === served ? 'http://server' : null),
    async loadDocuments() {
      served = 'another'
      return { ragList: [stored('a')] }
    },
    // Names the model served at the moment of the search, which is `m` only if the server was made
    // ready again after loading.
    retrieveChunks: async () => [{ pageContent: `Compared by ${served}`, metadata: {} }],
  })
  expect((await answer).systemPrompt).toContain('Compared by m')
})

test('two conversations with different embedding models both get their passages from the one server', async () => {
  let served = ''
  const { answer, ask } = retrieve({
    ensureEmbeddingServerReady: async (_service, model) => void (served = model),
    async retrieveChunks({ embeddingModel }) {
      // Gives way to the event loop three times and looks each time, so a switch of models in the
      // middle of a search makes it fail.
      for (let text = 0; text < 3; text += 1) {
        await new Promise(setImmediate)
        if (served !== embeddingModel) throw new Error("The embedding server can't be reached.")
      }
      return [{ pageContent: `Found by ${embeddingModel}`, metadata: {} }]
    },
    getEmbeddingServerUrl: () => 'http://server',
  })
  // Lets the first turn get under way before the second asks for another model.
  await new Promise(setImmediate)
  const prompts = (await Promise.all([answer, ask('other')])).map(({ systemPrompt }) => systemPrompt)
  expect(prompts).toEqual([expect.stringContaining('Found by m'), expect.stringContaining('Found by other')])
})

test('a stopped turn waits for nothing more', async () => {
  const abort = new AbortController()
  // This search never settles, so a turn that missed the signal would hang until the test times
  // out.
  const { answer, warnings } = retrieve({ retrieveChunks: () => new Promise(() => {}) }, abort.signal)
  abort.abort()
  // A stopped turn rejects; it doesn't fall back to its own prompt as after a failure.
  await expect(answer).rejects.toThrow('Stopped')
  expect(warnings).toEqual([])
})

test('whoever waits for a long document to be read sees how far it is', async () => {
  const shown: unknown[] = []
  const { answer } = retrieve({
    async retrieveChunks(_inquiry, { onReading }) {
      onReading?.({ read: 32, total: 64 })
      onReading?.({ read: 64, total: 64 })
      return []
    },
    emitActivity: (action, { label, scope }) => void shown.push([action, label, scope]),
  })
  await answer
  const scope = { kind: 'chat', conversationKey: 'chat' }
  const label = (read: number) => `Reading documents: ${read} of 64 passages…`
  // The first report begins the activity and later ones update it. The end repeats the last label,
  // and comes even though the search found nothing.
  expect(shown).toEqual([
    ['begin', label(32), scope],
    ['update', label(64), scope],
    ['end', label(64), scope],
  ])
})
