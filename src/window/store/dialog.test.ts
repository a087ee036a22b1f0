/*
 * Exercises the dialog store as its callers and dialogs use it: warnings, downloads, the camera
 * and the question on closing. Each test starts with a fresh Pinia and an empty record, so no
 * request is left over from the one before. The callbacks handed to the store write to that
 * record, which shows who was told what and in which order. The last test drives the store through
 * a fake host instead.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import type { CloseAskPayload } from '../../common/types/lifecycle.ts'
import type { DownloadModelParam } from '../../common/types/media.ts'
import { fakeHostApi } from '../testing/hostApi.ts'
import { startCloseAskBridge } from './asks/closeAsk.ts'
import { useDialogStore } from './dialog.ts'

let dialogs: ReturnType<typeof useDialogStore>
/** What callers learned, in order. */
let told: unknown[]
/**
 * Makes a callback that records its name, alone when it is called without arguments and otherwise
 * in a list with them. An argument of undefined counts too, hence ['a done', undefined] further
 * down.
 */
const tell =
  (what: string) =>
  (...details: unknown[]) =>
    void told.push(details.length > 0 ? [what, ...details] : what)

beforeEach(() => {
  setActivePinia(createPinia())
  dialogs = useDialogStore()
  told = []
})

test('a warning that is replaced ends as cancelled, once', async () => {
  dialogs.showWarningDialog('Needs memory', tell('confirmed'), {
    dontShowAgainKey: 'memory',
    onCancel: tell('cancelled'),
  })
  // Replacing the first warning calls its onCancel at once. The later yes reaches only this
  // confirmation, so 'confirmed' is never recorded.
  const confirmation = dialogs.requestConfirmation('Restart?', { confirmLabel: 'Restart' })
  expect({ ...dialogs.warning }).toMatchObject({ message: 'Restart?', confirmLabel: 'Restart' })
  expect(dialogs.warning?.dontShowAgainKey).toBeUndefined()
  dialogs.answerWarning(true)
  expect([await confirmation, told, dialogs.warningDialogVisible]).toEqual([true, ['cancelled'], false])
})

test('a warning that an answer opens stays on the screen', () => {
  // The store clears the answered warning before it calls back; clearing it afterwards would wipe
  // out the second one.
  dialogs.showWarningDialog('First', () => dialogs.showWarningDialog('Second', () => {}))
  dialogs.answerWarning(true)
  expect(dialogs.warning?.message).toBe('Second')
})

test('a dismissed confirmation is a no', async () => {
  const confirmation = dialogs.requestConfirmation('Restart?')
  dialogs.closeWarningDialog()
  expect(await confirmation).toBe(false)
})

const model = (repo_id: string): DownloadModelParam => ({ repo_id, type: 'llm', backend: 'llama_cpp', model_path: '' })

/**
 * In 'ask' mode confirming ends the request; in 'progress' mode it only calls onConfirm, and the
 * request stays open for an outcome.
 */
function ask(name: string, mode: 'ask' | 'progress' = 'ask') {
  const options = mode === 'ask' ? { mode } : { mode, group: name, onConfirm: tell(`${name} starts`) }
  return dialogs.showDownloadDialog([model(name)], tell(`${name} done`), tell(`${name} failed`), options)
}

test('download requests are shown one after another, and one can be withdrawn without a word', () => {
  const first = ask('a')
  const second = ask('b')
  ask('c')
  // Request b is withdrawn while it waits behind a, so nothing is recorded for it. Dismissing a
  // after its success does nothing either, which leaves c on the screen.
  second.dismiss()
  dialogs.downloadConfirmed([model('a')])
  first.dismiss()
  expect([told, dialogs.downloadList]).toEqual([[['a done', [model('a')]]], [model('c')]])
})

test.for([
  {
    what: 'a download that is resumed succeeds',
    // Success wins over the resumable failure noted before it, which is never told.
    steps: () => dialogs.downloadCompleted(),
    told: ['a starts', ['a done', undefined]],
  },
  {
    what: 'one that is given up failed',
    // Closing turns the noted failure into the final one, with its own reason instead of a
    // cancellation.
    steps: () => dialogs.closeDownloadDialog(),
    told: ['a starts', ['a failed', 'no network']],
  },
  {
    what: 'a final failure is told at once and stays on the screen',
    steps: () => {
      // The request is settled here but stays in the queue; closing then removes it without a
      // second call to onFailure.
      dialogs.downloadFailed('disk full')
      expect(dialogs.downloadDialogVisible).toBe(true)
      dialogs.closeDownloadDialog()
    },
    told: ['a starts', ['a failed', 'disk full']],
  },
])('$what', ({ steps, told: expected }) => {
  ask('a', 'progress')
  dialogs.downloadConfirmed([model('a')])
  dialogs.downloadFailedResumable('no network')
  steps()
  expect([told, dialogs.downloadDialogVisible]).toEqual([expected, false])
})

test('whoever asked for a download hears of it when the dialog is closed without an answer', () => {
  ask('a')
  dialogs.closeDownloadDialog()
  expect(told).toEqual([['a failed', expect.objectContaining({ code: 'user/cancelled' })]])
})

test('a picture goes to whoever opened the camera last, and a failure there still closes it', () => {
  const picture = new File([], 'camera.png')
  dialogs.showCameraDialog(() => {
    throw new Error('full')
  })
  // The dialog closes and forgets its callback before calling it, so the error still reaches the
  // caller.
  expect(() => dialogs.handleCameraCapture(picture)).toThrow('full')
  dialogs.showCameraDialog(tell('taken'))
  dialogs.handleCameraCapture(picture)
  // The second picture finds no callback any more and is dropped.
  dialogs.handleCameraCapture(picture)
  expect([told, dialogs.cameraDialogVisible]).toEqual([[['taken', picture]], false])
})

test('the close question follows its own refreshes only, and the main process is told when the page can be asked', () => {
  const host = fakeHostApi()
  const question: CloseAskPayload = { requestId: 'one', items: [], more: 2 }
  startCloseAskBridge()
  expect(host.calls).toEqual([['lifecycle:bridgeReady']])

  host.push('lifecycle:holdSchedules', true)
  host.push('lifecycle:askClose', question)
  // A refresh with another requestId must leave the open question as it is.
  host.push('lifecycle:closeQuestionChanged', { ...question, requestId: 'two', more: 5 })
  expect([dialogs.schedulesHeld, dialogs.closeQuestion]).toEqual([true, question])

  host.push('lifecycle:closeQuestionChanged', { ...question, more: 1 })
  expect(dialogs.closeQuestion).toEqual({ ...question, more: 1 })
  // Once the question is gone, even a refresh with the matching id must not open it again.
  dialogs.closeQuestion = null
  host.push('lifecycle:closeQuestionChanged', question)
  expect(dialogs.closeQuestion).toBeNull()
})
