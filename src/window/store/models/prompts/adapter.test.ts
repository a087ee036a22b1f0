/*
 * Plays the main process and the user against the code that answers permission prompts. ask pushes
 * a prompt as a host event, and answers picks the replies to it out of the recorded calls. In
 * between, a test acts as the dialog, as a session's channel or as the downloader, whose runs stay
 * open until they are settled. A request that waits for a download usually hears twice: that its
 * question is answered, then the result or the error. Shared variables are reset before each test,
 * so generated ids start at r1 again.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCancellation } from '../../../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { PermissionsPromptBody } from '../../../../common/types/permissions.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import type { FakeHostApi } from '../../../testing/hostApi.ts'
import { standIn } from '../../../testing/standIns.ts'
import { startAnswers } from '../../asks/answers.ts'
import { useConversations } from '../../chat/conversations.ts'
import { useDialogStore } from '../../dialog.ts'
import { modelDownloads } from '../downloads/modelDownloads.ts'
import { answerDownloadKey, type DownloadQuestionContext, type RemoteTurnPort, type SessionPrompts } from './ports.ts'

const [X, Y] = ['x', 'y'].map((name): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'ggufLLM',
  backend: 'llama_cpp',
  model_path: '/m',
}))
/**
 * Cuts the leading own/ off each id and joins the rest: X and Y give x+y, and no models give an
 * empty string.
 */
const namesOf = (models: readonly DownloadModelParam[] = []) => models.map(({ repo_id: id }) => id.slice(4)).join('+')

let host: FakeHostApi
let runs: { names: string; finish(): void; fail(error: Error): void }[]
let count: number

beforeEach(() => {
  runs = []
  count = 0
  host = freshWindow({ 'permissions:respond': () => undefined })
  // Empty at first. openSession puts in its own after startAnswers has run, so these have to be
  // looked up when a prompt comes in.
  standIn({ sessionPrompts: {}, homeAgent: {} })
  startAnswers()
  standIn({
    modelDownloader: {
      // Nothing finishes by itself, so a test can look at the state while a download is still
      // running.
      download: (models) =>
        new Promise((resolve, reject) => runs.push({ names: namesOf(models), finish: resolve, fail: reject })),
      stop: async () => {},
    },
  })
})
afterEach(async () => {
  // map makes a separate list of ids first, so cancelling can't change the list under the loop.
  // The wait afterwards lets the effects settle before the next test sets up its window.
  modelDownloads()
    .downloads.map(({ id }) => id)
    .forEach(modelDownloads().cancel)
  await flushPromises()
})

/** Asks as the main process does; gives the request's id. */
async function ask(
  body: PermissionsPromptBody,
  conversationKey?: string,
  requestId = `r${(count += 1)}`,
): Promise<string> {
  host.push('permissions:prompt', { ...body, requestId, ...(conversationKey && { conversationKey }) })
  await flushPromises()
  return requestId
}
const download = (models: DownloadModelParam[], key?: string, skipConfirmation = false) =>
  ask({ kind: 'download', models, skipConfirmation }, key)
const drop = (requestId: string) => ask({ kind: 'drop' }, undefined, requestId)

/**
 * Takes off the requestId and keeps the order, so a whole exchange can be compared as one list.
 */
const answers = (id: string) =>
  host.callsOf('permissions:respond').flatMap(([{ requestId, ...answer }]) => (requestId === id ? [answer] : []))
const shown = () => namesOf(useDialogStore().downloadList)

/**
 * The default is a copy of what the dialog shows at the time of the call; passing fewer models
 * confirms only a part of the question.
 */
async function confirm(models = [...useDialogStore().downloadList]) {
  useDialogStore().downloadConfirmed(models)
  await flushPromises()
}
async function cancel() {
  useDialogStore().downloadFailed(createCancellation({ technicalMessage: 'Download cancelled by user' }))
  useDialogStore().closeDownloadDialog()
  await flushPromises()
}
async function finish() {
  runs.at(-1)?.finish()
  await flushPromises()
}

const waiting = [{ answered: true }]
const done = [...waiting, { result: true }]
const refused = (error: string) => ({ error, cancelled: true })

/** A session with a running turn; its channel can be asked. */
function openSession({ inView = Promise.resolve() } = {}) {
  // The arrays are handed out by reference, so a test also sees what is pushed after openSession
  // has returned.
  const channel = {
    log: [] as unknown[],
    contexts: [] as DownloadQuestionContext[],
    answer: [] as ((yes: boolean) => void)[],
  }
  const turnEnd = Promise.withResolvers<void>()
  const sessionPrompts: SessionPrompts = {
    // Stays pending for a session that nobody looks at, and the dialog then doesn't open.
    whenInView: () => inView,
    isAgentTurn: (key) => key.startsWith('agent'),
    whenTurnEnds: () => turnEnd.promise,
    answerOrigin: (key) => (key === 'agent-answered' ? { channel: 'telegram', replyTo: '7' } : undefined),
  }
  const remoteTurnPort: RemoteTurnPort = {
    isActive: () => true,
    canAskChannelQuestion: () => true,
    async downloadModels(models, options) {
      channel.log.push([namesOf(models), options?.conversationKey, options?.skipConfirmation])
    },
    askDownloadQuestion(models, context) {
      channel.contexts.push(context)
      channel.log.push(`asks ${namesOf(models)}`)
      return {
        answer: new Promise((resolve) => channel.answer.push(resolve)),
        follow: (_id, options) => void channel.log.push(['follow', options]),
        retire: (outcome) => void channel.log.push(['retire', outcome]),
      }
    },
  }
  standIn({ agentTasks: { sessionLabel: (key) => `“${key}”` }, sessionPrompts, homeAgent: { remoteTurnPort } })
  return { ...channel, endTurn: turnEnd.resolve }
}

test('a question that is dropped at once is never shown', async () => {
  // Both prompts are pushed before either is awaited, so the drop arrives while the first is still
  // being prepared. The first generated id is r1.
  await Promise.all([download([X], 'chat'), drop('r1')])
  expect(shown()).toBe('')
})

test('a chat is asked in the dialog, waits for its download, and hears when it is there', async () => {
  const id = await download([X], 'chat')
  expect([shown(), answers(id)]).toEqual(['x', []])
  await confirm()
  expect([shown(), answers(id), modelDownloads().snapshot('chat')?.status]).toEqual(['', waiting, 'downloading'])
  await finish()
  expect(answers(id)).toEqual(done)
})

test('a no is a cancellation, and downloads nothing', async () => {
  const id = await download([X], 'chat')
  await cancel()
  expect([answers(id), runs]).toEqual([[refused('Download cancelled by user')], []])
})

test('a model that the account may not have leaves the request unfulfilled', async () => {
  const id = await download([X, Y], 'chat')
  // Only Y is confirmed out of two. It is still downloaded, but the request needed both and so
  // ends in an error that names own/x.
  await confirm([Y])
  await finish()
  expect([runs[0].names, answers(id)]).toEqual(['y', [...waiting, { error: expect.stringContaining('own/x') }]])
})

test('what is on its way is not asked about, and one yes serves everybody', async () => {
  const [first, second, more] = [await download([X], 'a'), await download([X], 'b'), await download([X, Y], 'c')]
  await confirm()
  // The yes to a also serves b; c needs y as well and stays open with its full list.
  expect([shown(), answers(second)]).toEqual(['x+y', waiting])
  const late = await download([X], 'd')
  expect(answers(late)).toEqual(waiting)
  await confirm()
  // y starts only after x has ended, so the newest run is still x here. That completes a, b and d,
  // while c goes on waiting for y.
  await finish()
  expect([answers(first), answers(second), answers(late), answers(more)]).toEqual([done, done, done, waiting])
  await finish()
  expect([answers(more), runs.map(({ names }) => names)]).toEqual([done, ['x', 'y']])
})

test('a failure reaches every turn that waits', async () => {
  const ids = [await download([X], 'a'), await download([X], 'b')]
  await confirm()
  runs[0].fail(new Error('Disk full'))
  await flushPromises()
  const failed = [...waiting, { error: 'Disk full' }]
  expect(ids.map(answers)).toEqual([failed, failed])
})

test('a dropped turn leaves its download to the others, and takes the last one with it', async () => {
  const [first, second] = [await download([X], 'a'), await download([X], 'b')]
  await confirm()
  // b still waits for x, so the download goes on; dropping b leaves nobody, and it is cancelled.
  await drop(first)
  expect(modelDownloads().downloads).toHaveLength(1)
  await drop(second)
  expect(modelDownloads().downloads).toEqual([])
})

test('a question that is dropped before all who may answer are there is never asked', async () => {
  const asked = download([X], 'a')
  await drop('r1')
  await asked
  expect(shown()).toBe('')
})

test('a session is asked here and in its channel, and the first answer counts', async () => {
  const { log, answer, contexts } = openSession()
  // The request says to skip the confirmation, yet an agent session is asked all the same.
  const id = await download([X], 'agent-answered', true)
  expect([shown(), contexts]).toEqual([
    'x',
    [{ label: '“agent-answered”', conversationKey: 'agent-answered', answer: { channel: 'telegram', replyTo: '7' } }],
  ])
  answer[0](true)
  await flushPromises()
  await finish()
  expect([shown(), answers(id), log]).toEqual(['', done, ['asks x', ['follow', { answeredInApp: false }]]])
})

test('a session that nobody looks at is asked in its channel only', async () => {
  const { log, answer } = openSession({ inView: new Promise(() => {}) })
  const id = await download([X], 'agent')
  expect(shown()).toBe('')
  answer[0](false)
  await flushPromises()
  expect([answers(id), log, runs]).toEqual([[refused('Download declined in the Notification Channel')], ['asks x'], []])
})

test.for<{ what: string; act: (session: ReturnType<typeof openSession>) => unknown; log: unknown; answer: unknown[] }>([
  {
    what: 'a yes here is reported there',
    // Wrapped because act is given the session, which confirm would take for its list of models.
    act: () => confirm(),
    log: ['follow', { answeredInApp: true }],
    answer: waiting,
  },
  {
    what: 'a no here ends the question there',
    act: cancel,
    log: ['retire', 'declined-in-app'],
    answer: [refused('Download cancelled by user')],
  },
  {
    what: 'the end of the turn ends the question',
    act: ({ endTurn }) => endTurn(),
    log: ['retire', 'closed'],
    answer: [refused('The turn stopped waiting for this download')],
  },
  {
    what: "somebody else's yes ends the question",
    log: ['retire', { alreadyDownloadingFor: 'another' }],
    answer: waiting,
    // Another waiter starts the same model, so the request joins that download, and the channel is
    // told whose it is.
    act: () => modelDownloads().waiter('other').start([X], 'another'),
  },
])('$what', async ({ act, log, answer }) => {
  const session = openSession()
  const id = await download([X], 'agent')
  await act(session)
  await flushPromises()
  expect([shown(), session.log.at(-1), answers(id)]).toEqual(['', log, answer])
})

test('a remote turn downloads in its own way; a spoken answer may skip the question', async () => {
  const { log } = openSession()
  // This key goes to the remote port, which settles at once: the request gets a result with no
  // earlier notice that a question was answered. The wish to skip the confirmation is handed on.
  const remote = await download([X], 'phone', true)
  const spoken = await download([Y], answerDownloadKey('s'), true)
  expect([log, answers(remote), answers(spoken), shown(), runs[0].names]).toEqual([
    [['x', 'phone', true]],
    [{ result: true }],
    waiting,
    '',
    'y',
  ])
})

// The port says that a remote turn is active. Of these keys only the agent's is then answered with
// false; that a conversation called chat exists here makes no difference.
test.for([
  { key: undefined, remote: true },
  { key: 'agent', remote: false },
  { key: 'chat', remote: true },
  { key: answerDownloadKey('s'), remote: true },
])('whether a question for $key belongs to a remote turn: $remote', async ({ key, remote }) => {
  openSession()
  useConversations().ensureConversationBucket('chat')
  expect(answers(await ask({ kind: 'is-remote' }, key))).toEqual([{ result: remote }])
})

test('a run that no turn owns leaves the download to the dialog', async () => {
  const id = await download([X])
  const { options } = useDialogStore().currentDownloadRequest!
  expect(options).toMatchObject({ mode: 'progress', group: `panel:${id}`, joined: false })
  await confirm()
  expect(answers(id)).toEqual(waiting)
  // The dialog looks after this download, so the request ends when the dialog reports completion
  // and not through an entry in runs.
  useDialogStore().downloadCompleted()
  await flushPromises()
  expect(answers(id)).toEqual(done)
})

test('such a run fails when a model that it needs is cancelled elsewhere', async () => {
  modelDownloads().waiter('chat').start([X], 'a chat')
  const id = await download([X, Y])
  expect([shown(), namesOf(optionsOfDialog().alreadyDownloading)]).toEqual(['y', 'x'])
  // x is under way for a chat and the dialog asks only about y. Without x the run can't have what
  // it needs, so the open question closes as well.
  modelDownloads().cancel(modelDownloads().downloads[0].id)
  await flushPromises()
  expect([shown(), answers(id)]).toEqual(['', [refused('Download cancelled')]])
})

test('a run whose models are all on their way ends with them, also while its dialog waits behind another', async () => {
  await download([Y], 'chat')
  modelDownloads().waiter('other').start([X], 'other')
  const id = await download([X])
  expect([shown(), answers(id)]).toEqual(['y', waiting])
  // The only run is x; the question about y is still unanswered and holds the dialog.
  await finish()
  expect([shown(), answers(id)]).toEqual(['y', done])
})

const optionsOfDialog = () => {
  const { options } = useDialogStore().currentDownloadRequest!
  if (options.mode !== 'progress') throw new Error('asks only')
  return options
}

test('memory warnings are shown one after another, and each is answered', async () => {
  const dialogs = useDialogStore()
  const warn = (presetName: string) => ask({ kind: 'vram-warning', presetName, message: `${presetName} is large` })
  const [first, second] = [await warn('Draft'), await warn('HD')]
  expect(dialogs.warning?.message).toBe('Draft is large')
  dialogs.answerWarning(true, true)
  await flushPromises()
  expect(dialogs.warning?.message).toBe('HD is large')
  // Another warning takes the place of the open one, which then counts as a no; otherwise its
  // request would stay unanswered.
  dialogs.showWarningDialog('Something else', () => {})
  await flushPromises()
  expect([answers(first), answers(second)]).toEqual([
    [{ result: { confirmed: true, remember: true } }],
    [{ result: { confirmed: false, remember: false } }],
  ])
})

test('a prompt that takes long says that it is still being worked on', async () => {
  vi.useFakeTimers()
  try {
    host.push('permissions:prompt', {
      kind: 'download',
      models: [X],
      skipConfirmation: false,
      requestId: 'slow',
      conversationKey: 'chat',
    })
    await vi.advanceTimersByTimeAsync(60_000)
    host.push('permissions:prompt', { kind: 'drop', requestId: 'slow' })
    // Two notices came within the first minute. A second minute adds none, which shows that
    // dropping the prompt stops them.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(answers('slow')).toEqual([
      { progress: true },
      { progress: true },
      refused('The turn stopped waiting for this download'),
    ])
  } finally {
    // Stands in finally so that a failed expectation doesn't leave afterEach and the next tests on
    // a fake clock.
    vi.useRealTimers()
  }
})

test('a turn is told why its download failed in the words of the dialog', async () => {
  const full = { errType: 'not_enough_disk_space', retryable: false, message: 'full' } as const
  standIn({
    modelDownloader: {
      async download(_models, { onError }) {
        // The details come through onError before the rejection, whose own text is only "full".
        // The answer has to be made from the details: 5.00G becomes 5.0 GB.
        onError?.({ ...full, requiresSpace: '5.00G', freeSpace: '1.00G' })
        throw new Error('full')
      },
      stop: async () => {},
    },
  })
  const id = await download([X], 'chat')
  await confirm()
  await flushPromises()
  expect(answers(id).at(-1)).toEqual({
    error: 'Not enough disk space: 5.0 GB needed, only 1.0 GB free.',
  })
})
