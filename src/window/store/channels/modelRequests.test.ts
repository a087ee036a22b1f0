import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isCancellation } from '../../../common/lib/appErrors.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { createChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { fakeAiBackend } from '../../testing/aiBackend.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import '../../testing/partTexts.ts'
import { pretend, standIn } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { useOpenChats } from '../chat/openChats.ts'
import { useConfirmations } from '../confirmations.ts'
import type { ModelDownloadCallbacks } from '../models/downloads/client.ts'
import { modelDownloads } from '../models/downloads/modelDownloads.ts'
import { createModelRequests } from './modelRequests.ts'
import { createRemoteTurns, type RemoteTurn } from './remoteTurns.ts'

const model = (name: string): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'ggufLLM',
  backend: 'llama_cpp',
  model_path: '/m',
})
const [X, Y] = [model('x'), model('y')]
const garden = { conversationKey: 'garden', label: 'Agent "Garden"' }

type Run = ModelDownloadCallbacks & { names: string[]; finish(): void; fail(error: Error): void }
let runs: Run[]

beforeEach(() => {
  runs = []
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  modelDownloads()
    .downloads.map(({ id }) => id)
    .forEach(modelDownloads().cancel)
  await flushPromises()
  vi.unstubAllGlobals()
})

async function open({ gated = false } = {}) {
  freshWindow({ getServices: () => [service('ai-backend')] })
  standIn({
    modelDownloader: {
      download: (models, callbacks) =>
        new Promise((resolve, reject) => {
          runs.push({ ...callbacks, names: models.map(({ repo_id: id }) => id), finish: resolve, fail: reject })
        }),
      stop: async () => {},
    },
  })
  await useBackendServices().hydrateFromMain()
  fakeAiBackend({
    '/api/getModelSize': () => ({ sizeList: { 'own/x_ggufLLM': '3.20G' } }),
    '/api/isModelGated': () => ({ gatedList: { 'own/x': gated } }),
    '/api/isAccessGranted': () => ({ accessList: {} }),
  })
  const messenger = fakeMessenger()
  const state = { channel: 'telegram' as ChannelKind | null }
  const questions = createChannelQuestions(() => {})
  const turns = createRemoteTurns(questions, () => true)
  const requests = createModelRequests({
    turns,
    questions,
    thread: () => 'phone',
    questionChannel: () => state.channel,
    adapterOf: () => messenger.adapter,
  })
  const say = async (text: string) => {
    questions.handleInbound(messenger.adapter, text.startsWith('confirm:') ? { callback: text } : { text })
    await flushPromises()
  }
  return { ...messenger, ...requests, turns, say, state }
}

/** A turn of the Home Agent that needs these models. */
async function need(session: Awaited<ReturnType<typeof open>>, ...models: DownloadModelParam[]) {
  const outcome = session.turns
    .during({ adapter: session.adapter }, () => session.downloadModels(models))
    .then(
      () => 'done',
      (failure: Error) => (isCancellation(failure) ? 'declined' : failure.message),
    )
  await expect.poll(() => session.said.length).toBeGreaterThan(0)
  await flushPromises()
  return outcome
}

test('a yes from the phone downloads, and one message tells how far it is', async () => {
  const session = await open()
  const outcome = (async () => need(session, X))()
  await expect.poll(() => session.buttons().length).toBe(2)
  expect(session.said).toEqual(['keyboard: I need to download a model before I can answer:\n• `own/x` (3.2 GB)'])
  expect(useConfirmations().pending).toHaveLength(1)
  await session.say('Yes')
  await expect.poll(() => runs.length).toBe(1)
  runs[0]!.onProgress?.({ repoId: 'own/x', percent: 40.4, taskPercent: 0, completed: 0, total: 1, speed: '1 MB/s' })
  runs[0]!.onProgress?.({ repoId: 'own/x', percent: 41, taskPercent: 0, completed: 0, total: 1, speed: '1 MB/s' })
  await flushPromises()
  runs[0]!.finish()
  expect(await outcome).toBe('done')
  await flushPromises()
  const post = session.said.findIndex((line) => line.startsWith('post'))
  expect(session.said.slice(post)).toEqual([
    'post: ⬇️ Starting the download…',
    expect.stringContaining('40% (0/1 models)'),
    expect.stringContaining('✅ Download complete.'),
  ])
  expect([useConfirmations().pending, runs[0]!.names]).toEqual([[], ['own/x']])
})

test('what a chat at the computer needs is asked about in that chat, and the phone’s answer keeps its place', async () => {
  const session = await open()
  pretend(useOpenChats(), { isBusy: (key) => key === 'phone' })
  const asked = (conversationKey?: string) =>
    session.turns.during({ adapter: session.adapter }, () => session.downloadModels([X], { conversationKey }))
  const places = () => useConfirmations().pending.map(({ conversationKey }) => conversationKey)
  const declined = [asked('desk').catch(() => {})]
  await expect.poll(places).toEqual(['desk'])
  // A picture that is made at the computer has no conversation.
  declined.push(asked().catch(() => {}))
  await expect.poll(places).toHaveLength(2)
  expect(places()).not.toContain('phone')
  await session.say('no')
  await Promise.all(declined)
})

test.each([
  [false, 'no', 0],
  [true, '', 0],
])('nothing is downloaded without a yes, nor what needs a licence (gated: %s)', async (gated, word, count) => {
  const session = await open({ gated })
  const outcome = need(session, X)
  await expect.poll(() => session.said.length).toBeGreaterThan(0)
  if (word) await session.say(word)
  expect([await outcome, runs.length]).toEqual(['declined', count])
})

test('a download that fails is told once', async () => {
  const session = await open()
  const turn: RemoteTurn = { adapter: session.adapter }
  const outcome = session.turns.during(turn, () => session.downloadModels([X]))
  await expect.poll(() => session.buttons().length).toBe(2)
  await session.say('yes')
  await expect.poll(() => runs.length).toBe(1)
  runs[0]!.fail(new Error('Disk full'))
  await expect(outcome).rejects.toMatchObject({ code: 'model/download-failed' })
  await flushPromises()
  expect([session.said.at(-1), turn.isTold]).toEqual([expect.stringContaining('Disk full'), true])
})

test('somebody else’s yes brings the models too, and the question says so', async () => {
  const session = await open()
  const outcome = need(session, X)
  await expect.poll(() => session.buttons().length).toBe(2)
  modelDownloads().waiter('other').start([X, Y], 'Holiday photos')
  await expect.poll(() => runs.length).toBe(1)
  await flushPromises()
  expect(session.said.at(-1)).toContain('Holiday photos')
  runs[0]!.finish()
  expect(await outcome).toBe('done')
})

test('an agent’s question says how the desktop answered, even when that came first', async () => {
  const session = await open()
  const question = session.askDownloadQuestion([X], garden)
  const download = modelDownloads().waiter('garden').start([X], 'Agent "Garden"')
  question.follow(download!, { answeredInApp: true })
  await expect.poll(() => session.said.length).toBeGreaterThan(1)
  runs[0]!.finish()
  await expect.poll(() => session.said.slice(2).at(-1)).toContain('Garden')
  expect(session.said[0]).toMatch(/^post: /)
  expect(session.buttons()).toEqual([])

  const next = session.askDownloadQuestion([Y], garden)
  await expect.poll(() => session.buttons().length).toBe(2)
  next.retire('declined-in-app')
  next.retire('closed')
  await flushPromises()
  expect(session.said.at(-1)).toMatch(/^edit .*\n.*\n\n/s)
  await session.say(session.buttons()[0]!)
  expect([session.said.at(-1), runs.length]).toEqual([expect.stringMatching(/^post: /), 1])
})

test('a channel that was left meanwhile is not asked', async () => {
  const session = await open()
  session.askDownloadQuestion([X], garden)
  session.state.channel = null
  await flushPromises()
  expect(session.said).toEqual([])
})
