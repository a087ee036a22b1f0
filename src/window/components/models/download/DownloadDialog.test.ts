/*
 * Takes the download dialog through its requests and checks two things: what the user sees and
 * what the asker hears back. In ask mode the asker gets the list of models to download; in
 * progress mode, which is used when no options are given, the dialog runs the download through the
 * shared queue and reports only its end. The hub's answers and the downloader are faked, so that
 * each test decides when a download advances, finishes or breaks.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { useBackendServices } from '../../../store/backendServices.ts'
import { useDialogStore, type DownloadDialogOptions } from '../../../store/dialog.ts'
import { useErrors } from '../../../store/errors.ts'
import { useGlobalSetup } from '../../../store/globalSetup.ts'
import type { ModelDownloadCallbacks } from '../../../store/models/downloads/client.ts'
import { modelDownloads } from '../../../store/models/downloads/modelDownloads.ts'
import { fakeAiBackend } from '../../../testing/aiBackend.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { service } from '../../../testing/services.ts'
import { standIn } from '../../../testing/standIns.ts'
import DownloadDialog from './DownloadDialog.vue'
import { infoLink, licenseLink } from './modelLinks.ts'

/**
 * Open may be downloaded, gated needs an access that the user doesn't have, and lost is unknown to
 * the hub: no size, no access.
 */
const [open, gated, lost] = ['open', 'gated', 'lost'].map((name): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'ggufLLM',
  backend: 'llama_cpp',
  model_path: '/m',
}))
const sizes: Record<string, string> = { 'own/open_ggufLLM': '1.50G', 'own/gated_ggufLLM': '500.00M' }

/**
 * One entry for each start of the downloader, in order, so a retry is found at index 1. The test
 * settles a run through finish or fail.
 */
let runs: (ModelDownloadCallbacks & {
  models: readonly DownloadModelParam[]
  finish(): void
  fail(error: Error): void
})[]
/** What the asker has heard. */
let heard: unknown[]

enableAutoUnmount(afterEach)
afterEach(async () => {
  // Some tests leave a download running. The ids are collected first, so that cancelling can't
  // disturb the walk through the list.
  modelDownloads()
    .downloads.map(({ id }) => id)
    .forEach(modelDownloads().cancel)
  await flushPromises()
})

beforeEach(async () => {
  runs = []
  heard = []
  freshWindow({ getServices: () => [service('ai-backend')] })
  fakeAiBackend({
    '/api/getModelSize': () => ({ sizeList: sizes }),
    '/api/isModelGated': () => ({ gatedList: { 'own/gated': true } }),
    '/api/isAccessGranted': () => ({ accessList: { 'own/open': true } }),
  })
  await useBackendServices().hydrateFromMain()
  standIn({
    modelDownloader: {
      download: (models, options) =>
        new Promise((resolve, reject) => runs.push({ ...options, models, finish: resolve, fail: reject })),
      stop: async () => {},
    },
  })
})

async function show(models: DownloadModelParam[], options?: DownloadDialogOptions) {
  mount(DownloadDialog, { attachTo: document.body })
  // The first callback gets the accepted models in ask mode and nothing when a download is
  // complete, which is noted as “done”. The second gets the reason for any other end.
  useDialogStore().showDownloadDialog(
    models,
    (accepted) => void heard.push(accepted ?? 'done'),
    (reason) => void heard.push(reason),
    options,
  )
  await flushPromises()
}

const dialog = () => document.querySelector('[role=dialog]')
/**
 * Runs of white space become one space. Neighbouring elements have none between them, which is why
 * expected texts run together, as in “GBAlready”.
 */
const text = () => dialog()?.textContent.replace(/\s+/g, ' ').trim()
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === label)
async function press(label: string) {
  button(label)?.click()
  await flushPromises()
}
/**
 * Does nothing where no terms are offered.
 */
async function agree() {
  document.querySelector<HTMLInputElement>('input[type=checkbox]')?.click()
  await flushPromises()
}

test('the user agrees to the terms, and only what they may have is handed back', async () => {
  await show([open, gated], { mode: 'ask', alreadyDownloading: [lost] })
  // 1.50G and 500.00M make about 2.0 GB. The model that is already on its way is named but not
  // counted.
  expect(text()).toContain('Models: 2 · 2.0 GBAlready downloading: own/lost')
  expect(text()).toContain("You don't have access to some of these models.")
  expect(button('Confirm')?.disabled).toBe(true)
  await agree()
  await press('Confirm')
  // Gated is left out of the answer although it was asked for, so the asker can't start what would
  // be refused.
  expect([heard, dialog()]).toEqual([[[open]], null])
})

test('a model without access leaves nothing to confirm', async () => {
  await show([gated], { mode: 'ask' })
  await agree()
  // The terms are ticked, yet Confirm stays off, because the list of accessible models is empty.
  expect([button('Confirm')?.disabled, text()?.includes("You don't have access to this model.")]).toEqual([true, true])
  await press('Cancel')
  expect(heard).toMatchObject([{ code: 'user/cancelled', technicalMessage: 'Download cancelled by user' }])
})

test('each model says what it is for', async () => {
  const types = ['karvexLLM', 'embedding', 'vae', 'TTS']
  await show(types.map((type) => ({ ...open, repo_id: `own/${type}`, type })))
  expect([...document.querySelectorAll('td.good')].map(({ textContent }) => textContent)).toEqual([
    'Chat model',
    'Embedding model for document retrieval',
    'Media creation',
    'Speech',
  ])
})

test('a size that nobody knows leaves out the total', async () => {
  await show([open, lost], { mode: 'ask' })
  // “Model” is the heading of the table. That it follows the count directly shows that no sum
  // stands between them.
  expect(text()).toContain('Models: 2Model')
})

test('a read-only model folder is explained, and offers no terms', async () => {
  // Has to be set before the dialog opens, which offers no checkbox then.
  useGlobalSetup().state.modelFolderReadOnly = true
  await show([open])
  expect([
    text()?.includes("can't be written to"),
    document.querySelector('input'),
    button('Confirm')?.disabled,
  ]).toEqual([true, null, true])
})

async function begin() {
  await show([open])
  await agree()
  await press('Confirm')
}

test('a download of its own shows its progress and ends with it', async () => {
  await begin()
  runs[0].onProgress?.({
    repoId: 'own/open',
    percent: 42,
    taskPercent: 0,
    completed: 0,
    total: 1,
    downloadSize: '1G',
    totalSize: '2G',
    speed: '3M/s',
  })
  await flushPromises()
  // One report gives no speed to reckon with, so the time left stays at “--”.
  expect(text()).toContain(
    'Completed model downloads 0/1Downloading model own/open 1.0 GB/2.0 GB 42% Download speed: 3.0 MB/s ETA: --',
  )
  runs[0].finish()
  await flushPromises()
  expect([heard, dialog()]).toEqual([['done'], null])
})

/**
 * Brings a confirmed download to a break. The error comes in two steps, as details through onError
 * and then as the rejection that ends the run; the dialog's text comes from the details.
 */
async function breakDown(errType: 'download_exception' | 'not_enough_disk_space') {
  await begin()
  runs[0].onError?.({
    errType,
    message: '',
    ...(errType === 'download_exception'
      ? { retryable: true, reason: 'The hub is gone' }
      : { retryable: false, requiresSpace: '5G', freeSpace: '1G' }),
  })
  runs[0].fail(new Error())
  await flushPromises()
}

test('after a break it goes on where it stopped, and has succeeded once', async () => {
  await breakDown('download_exception')
  // A failure that can be resumed from is held back while the dialog is open. Reported at once,
  // the asker would have given up before the retry succeeds.
  expect(heard).toEqual([])
  await press('Retry')
  runs[1].finish()
  await flushPromises()
  expect([heard, dialog()]).toEqual([['done'], null])
})

test('a break that the user leaves at that is a failure', async () => {
  await breakDown('download_exception')
  await press('Close')
  // Closing hands over the failure that was held back, made of the general sentence and the reason
  // from the hub.
  const error = 'The model file could not be downloaded. The hub is gone'
  expect([heard, dialog()]).toEqual([[{ type: 'error', error }], null])
})

test('a full disk is final, and says how much is missing', async () => {
  // Not retryable, so the asker hears of it at once while the dialog stays open to explain it.
  await breakDown('not_enough_disk_space')
  const message = 'Not enough disk space: 5.0 GB needed, only 1.0 GB free.'
  expect([heard, text()?.includes(message), button('Retry')]).toEqual([
    [{ type: 'error', error: message }],
    true,
    undefined,
  ])
})

test('the second click on Retry is no Cancel, which may have come there', async () => {
  await breakDown('download_exception')
  await press('Retry')
  // A detail of 2 marks the second click of a double click. Retry brings back the progress view,
  // whose Cancel may lie under the same pointer.
  button('Cancel')?.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }))
  await flushPromises()
  expect([heard, modelDownloads().downloads.length]).toEqual([[], 1])
})

test('a cancelled download ends for everybody who waits for it', async () => {
  await begin()
  const other = modelDownloads().waiter('chat')
  // Attaching joins the download that is running instead of starting another. Cancel ends the
  // download itself in the queue, so this waiter settles too.
  other.attach([open])
  await press('Cancel')
  expect([heard, await other.settled, dialog()]).toMatchObject([
    [{ technicalMessage: 'Download cancelled' }],
    { state: 'cancelled' },
    null,
  ])
})

test("somebody else's yes turns the question into their progress", async () => {
  await show([open])
  // The chat's start covers everything the open question asks for. The dialog joins in without a
  // yes of its own, and one run serves both.
  modelDownloads().waiter('chat').start([open], 'a chat')
  await flushPromises()
  expect(text()).toContain('Completed model downloads 0/1')
  runs[0].finish()
  await flushPromises()
  expect(heard).toEqual(['done'])
})

test('a download that was joined and breaks goes on for what it had', async () => {
  modelDownloads().waiter('chat').start([open], 'a chat')
  // Joined means that no question is asked: the view starts with the progress and takes the whole
  // list as accepted. That list is what Retry starts again.
  await show([open], { mode: 'progress', group: 'panel', joined: true })
  runs[0].onError?.({ errType: 'download_exception', retryable: true, message: '' })
  runs[0].fail(new Error())
  await flushPromises()
  await press('Retry')
  expect([heard, runs[1]?.models]).toEqual([[], [open]])
})

test('a needed model that fails elsewhere ends the question before it is answered', async () => {
  modelDownloads().waiter('chat').start([lost], 'a chat')
  await show([open], { mode: 'progress', group: 'panel', alreadyDownloading: [lost] })
  // Although the error is retryable, nothing has been confirmed here yet, so there is nothing to
  // resume. The failure is final and offers no Retry.
  runs[0].onError?.({ errType: 'download_exception', retryable: true, message: '' })
  runs[0].fail(new Error())
  await flushPromises()
  expect([heard, button('Retry'), text()?.includes('could not be downloaded')]).toEqual([
    [{ type: 'error', error: 'The model file could not be downloaded.' }],
    undefined,
    true,
  ])
})

test('a lookup that fails ends the question, and never silently', async () => {
  // Replaces the answer from the setup before the dialog asks for sizes. In progress mode the
  // error is also reported to the window, since the dialog closes and would take the message with
  // it.
  fakeAiBackend({ '/api/getModelSize': () => Response.json({ message: 'The hub does not answer' }, { status: 503 }) })
  await show([open])
  expect([heard, dialog(), useErrors().recentErrors.map(({ userMessage }) => userMessage)]).toEqual([
    [{ type: 'error', error: 'The hub does not answer' }],
    null,
    ['The download could not start: The hub does not answer'],
  ])
})

test('a chat whose model is missing hears so when the hub can’t be asked about it', async () => {
  fakeAiBackend({ '/api/getModelSize': () => Response.json({ message: 'No network' }, { status: 503 }) })
  // In ask mode the asker shows the error itself. The text therefore names the missing model first
  // and gives the hub's answer only as the reason.
  await show([open], { mode: 'ask' })
  expect(heard).toEqual([
    { type: 'error', error: "Not on this computer, and can't be downloaded now: own/open. No network" },
  ])
})

// An id is cut after owner and repository, so paths to single files, and whatever follows “..”,
// don't get into the address. The last two rows have fixed pages: one chosen by the type, one by
// the model.
test.for([
  ['vae', 'own/repo/sub/file.gguf', 'https://huggingface.co/own/repo'],
  ['vae', 'own/../a b', 'https://huggingface.co/own/..'],
  ['upscale', 'own/repo', 'https://github.com/xinntao/Real-ESRGAN'],
  ['vae', 'maker/dreamshaper-8-inpainting', 'https://huggingface.co/spaces/CompVis/stable-diffusion-license'],
] as const)('a model of type %s, %s, tells about itself at %s', ([type, id, link]) => {
  expect(infoLink({ type, repo_id: id })).toBe(link)
})

test('only a web address is a licence', () => {
  // A script, a local file, a word that is no address and a missing value all give undefined, so
  // no link is offered for them.
  const links = ['https://example.org/x', 'javascript:alert(1)', 'file:///etc/passwd', 'none', undefined]
  expect(links.map((additionalLicenseLink) => licenseLink({ additionalLicenseLink }))).toEqual([
    links[0],
    ...links.slice(1).map(() => undefined),
  ])
})
