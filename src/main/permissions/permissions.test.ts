/*
 * Exercises consent for model downloads and memory warnings by running the real permissions,
 * prompts, questions and user waits against a fake window and an in-memory grant store. A request
 * pushes a prompt to the window, which lands in `asked`; the test then replies through
 * `questions.answer` with that prompt's `requestId`, and the consent promise settles. Pauses of
 * the turn are logged as strings along the way, so their order can be compared. The module-level
 * variables are shared by the tests and rebuilt before each one. The last table checks the pause
 * summary on its own.
 */
import { beforeEach, expect, test } from 'vitest'
import type { PermissionsPromptPayload } from '../../common/types/permissions.ts'
import { createUserWaits } from '../kernel/orchestrator/userWaits.ts'
import { createQuestions } from '../kernel/window/questions.ts'
import { downloadPauseReason } from './downloadPauseReason.ts'
import { createPermissions } from './permissions.ts'
import { createPermissionPrompts } from './prompts.ts'

type Asked = PermissionsPromptPayload & { kind: 'download' | 'vram-warning' }

/**
 * Labelled "painter" in a pause: the part after the last slash, with its model file extension
 * removed.
 */
const MODELS = [{ repo_id: 'org/painter.safetensors' }]

let granted: Set<string>
/** What reached the window, the question about remote turns apart: that one is answered at once. */
let asked: PermissionsPromptPayload[]
/**
 * One string when a wait begins and one when it ends, in order, such as "chat download painter"
 * and then "chat answered".
 */
let pauses: string[]
let warnings: string[]
let isRemote: boolean
let window: { destroyed: boolean; push(channel: string, payload: unknown): void } | undefined
let questions: ReturnType<typeof createQuestions>
let permissions: ReturnType<typeof createPermissions>
let userWaits: ReturnType<typeof createUserWaits>

beforeEach(() => {
  granted = new Set()
  asked = []
  pauses = []
  warnings = []
  isRemote = false
  window = {
    destroyed: false,
    push(_channel, payload) {
      const prompt = payload as PermissionsPromptPayload
      // Answered inside the push itself, so tests never see this question and `asked.at(-1)` stays
      // the prompt they mean to answer.
      if (prompt.kind === 'is-remote') questions.answer({ requestId: prompt.requestId, result: isRemote })
      else asked.push(prompt)
    },
  }
  userWaits = createUserWaits({
    // The returned function ends the wait, so an "answered" entry proves that the pause was
    // released.
    beginUserWait(conversationKey, reason) {
      pauses.push(`${conversationKey} ${reason?.kind} ${reason?.summary}`)
      return () => void pauses.push(`${conversationKey} answered`)
    },
    hasPausableRun: () => true,
    turnHolderConversationKey: () => 'holder',
  })
  // Rejects keys with a slash, so a name like "Image/Video" makes the store fail. Called within
  // async functions, the throw becomes a rejected promise.
  const checked = (key: string) => {
    if (key.includes('/')) throw new Error(`invalid permission grant key: ${key}`)
    return key
  }
  // Passed as a getter, so a test that sets `window` to undefined after this setup is still
  // noticed.
  questions = createQuestions(() => window)
  permissions = createPermissions({
    userWaits,
    requestPermissionsPrompt: createPermissionPrompts(questions, {
      tellWindow: (channel, payload) => window?.push(channel, payload),
    }),
    grants: {
      hasPermissionGrant: async (key) => granted.has(checked(key)),
      grantPermission: async (key, origin) => {
        granted.add(checked(key))
        return { key, origin, createdAt: 0 }
      },
      listPermissionGrants: async () => [],
      revokePermissionGrant: async () => {},
      restorePermissionGrant: async (grant) => grant,
      migratePermissionGrants: async () => 0,
    },
    warn: (message) => void warnings.push(message),
  })
})

/**
 * `setImmediate` fires only after the queued promise callbacks have run, which lets a request get
 * through its awaits on the fakes and reach the window.
 */
const settle = () => new Promise(setImmediate)

/**
 * Gives the newest prompt. The cast is unchecked: if nothing was asked the value is undefined, and
 * destructuring it fails the test.
 */
async function question(): Promise<Asked> {
  await settle()
  return asked.at(-1) as Asked
}

test('a download pauses the turn until its user answers, not until the models are there', async () => {
  let signsOfLife = 0
  const onProgress = () => void signsOfLife++
  // Not awaited here, because the promise stays open until the result is sent further down.
  const consent = permissions.requestDownloadConsent(MODELS, { conversationKey: 'chat', onProgress })
  const { requestId, ...prompt } = await question()
  expect(prompt).toEqual({ kind: 'download', models: MODELS, skipConfirmation: false, conversationKey: 'chat' })

  // `answered` ends the pause but leaves the question open, since the download's result is still
  // due. Of these two messages, just one counts as a sign of life.
  questions.answer({ requestId, answered: true })
  questions.answer({ requestId, progress: true })
  expect(signsOfLife).toBe(1)
  expect({ pauses, waiting: userWaits.isWaitingOnUser('chat'), open: questions.openQuestions() }).toEqual({
    pauses: ['chat download painter', 'chat answered'],
    waiting: false,
    open: 1,
  })

  // The result settles the consent without ending the pause a second time, so the log keeps its
  // two entries.
  questions.answer({ requestId, result: true })
  await consent
  expect(pauses).toHaveLength(2)
})

test.for([
  { remote: true, grant: true, skipped: true },
  { remote: true, grant: false, skipped: false },
  { remote: false, grant: true, skipped: false },
])(
  'the question is skipped only for a remote turn with the grant: $remote, $grant',
  async ({ remote, grant, skipped }) => {
    isRemote = remote
    if (grant) granted.add('download:remote-turns')
    void permissions.requestDownloadConsent(MODELS, { conversationKey: 'phone' })
    expect(await question()).toMatchObject({ skipConfirmation: skipped })
    // A skipped confirmation leaves nobody to wait for, so no pause may be logged.
    expect(pauses).toEqual(skipped ? [] : ['phone download painter'])
  },
)

test('a question without a conversation belongs to the turn whose request the window handles, unless there is none', async () => {
  await userWaits.whileRendererAnswers('holder', async () => {
    void permissions.requestDownloadConsent(MODELS)
    expect(await question()).toMatchObject({ conversationKey: 'holder' })
    // An explicit null differs from leaving the key out: it opts out of the fallback to "holder",
    // and the question pauses no turn. Hence the single entry in `pauses` below.
    void permissions.requestDownloadConsent(MODELS, { conversationKey: null })
    expect(await question()).not.toHaveProperty('conversationKey')
  })
  expect(pauses).toEqual(['holder download painter'])
})

test.for([
  {
    what: 'the user declines',
    end: ({ requestId }: Asked) => questions.answer({ requestId, error: 'No', cancelled: true }),
    failure: { message: 'No', cancelled: true },
  },
  {
    what: 'the download breaks down',
    end: ({ requestId }: Asked) => questions.answer({ requestId, error: 'Disk full' }),
    failure: { message: 'Disk full' },
  },
  {
    what: 'the window is replaced',
    end: () => questions.reject('The app window was replaced'),
    failure: { message: 'The app window was replaced' },
  },
])('consent fails and the pause ends when $what', async ({ end, failure }) => {
  // An Error's `message` and `stack` are not enumerable, so `message` is picked by name and the
  // rest holds only added fields such as `cancelled`. Catching at once also keeps the rejection
  // handled while the question is awaited.
  const failed = permissions
    .requestDownloadConsent(MODELS, { conversationKey: 'chat' })
    .catch(({ message, ...error }) => ({ message, ...error }))
  end(await question())
  expect(await failed).toEqual(failure)
  expect({ last: pauses.at(-1), open: questions.openQuestions() }).toEqual({
    last: 'chat answered',
    open: 0,
  })
})

test('the window forgets the question of a turn that has ended, and its late answer changes nothing', async () => {
  const turn = new AbortController()
  const consent = permissions.requestDownloadConsent(MODELS, { conversationKey: 'chat', signal: turn.signal })
  const { requestId } = await question()
  turn.abort()
  await expect(consent).rejects.toThrow('The turn that asked has ended.')
  // The drop notice travels through the same push as the prompts, so it becomes the last entry in
  // `asked`.
  expect(asked.at(-1)).toEqual({ kind: 'drop', requestId })
  questions.answer({ requestId, answered: true })
  expect(pauses).toEqual(['chat download painter', 'chat answered'])
})

test('without a window nobody can agree', async () => {
  window = undefined
  await expect(permissions.requestDownloadConsent(MODELS)).rejects.toThrow(
    'No renderer window available for the permission prompt',
  )
})

// Only a yes with `remember` saves the second question; a remembered no is asked again.
test.for([
  { confirmed: true, remember: true, times: 1 },
  { confirmed: true, remember: false, times: 2 },
  { confirmed: false, remember: true, times: 2 },
])(
  'a memory warning that is answered with $confirmed, remember: $remember, is asked $times time(s) in two runs',
  async ({ times, ...result }) => {
    // The rest pattern above has taken `times` out, so `result` is just `confirmed` and
    // `remember`, the shape sent as the answer.
    const warning = { presetName: 'Draft Image', message: 'Needs 16 GB' }
    const first = permissions.requestVramWarningConsent(warning)
    const { requestId, ...prompt } = await question()
    expect(prompt).toEqual({ kind: 'vram-warning', ...warning })
    questions.answer({ requestId, result })
    expect(await first).toBe(result.confirmed)
    void permissions.requestVramWarningConsent(warning)
    await settle()
    expect(asked).toHaveLength(times)
  },
)

test('a preset whose name can be no key is asked about each time, and a failed save does not turn a yes into a no', async () => {
  const consent = permissions.requestVramWarningConsent({ presetName: 'Image/Video', message: '' })
  const { requestId } = await question()
  // The key "vram-warning:Image/Video" contains a slash, so saving it throws. That must end up as
  // one warning while the consent still resolves to true.
  questions.answer({ requestId, result: { confirmed: true, remember: true } })
  expect(await consent).toBe(true)
  expect(warnings).toEqual([
    'Could not remember the memory warning of Image/Video: Error: invalid permission grant key: vram-warning:Image/Video',
  ])
})

// Five models show three names and 5 - 3 = 2 as "+2". The trailing slash of "org/repo/" is skipped
// to find "repo", and entries without a usable `repo_id` are neither named nor counted.
test.for([
  { models: [{ repo_id: 'org/kokoro-voice.gguf' }], summary: 'kokoro-voice' },
  { models: [{ repo_id: 'org/kokoro-voice.GGUF', size: '2.1 GB' }], summary: 'kokoro-voice (2.1 GB)' },
  { models: ['a/1', 'a/2', 'a/3', 'a/4', 'a/5'].map((repo_id) => ({ repo_id })), summary: '1, 2, 3 +2' },
  { models: [{ repo_id: 'voice' }, { repo_id: 'org/repo/' }, {}, null], summary: 'voice, repo' },
  { models: [{ repo_id: '' }], summary: undefined },
])('a pause for a download names the models: $summary', ({ models, summary }) => {
  // Spreading an undefined summary adds no key, so the last row expects the bare kind.
  expect(downloadPauseReason(models)).toEqual({ kind: 'download', ...(summary && { summary }) })
})
