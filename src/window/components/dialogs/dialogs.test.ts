/*
 * Exercises the warning dialog and the close question together, since both are driven by one
 * dialog store and have to take turns. Every test starts with a new store, a fake host and both
 * dialogs attached to the document; it then sets store state, waits for Vue to render, and looks
 * through the whole document for roles and buttons. The last table checks the wording of the close
 * question's lines without any dialog.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { nextTick } from 'vue'
import type { InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import { useDialogStore } from '../../store/dialog.ts'
import { fakeHostApi, type FakeHostApi } from '../../testing/hostApi.ts'
import CloseDialog from './CloseDialog.vue'
import { closeQuestionLines } from './closeQuestionLines.ts'
import WarningDialog from './WarningDialog.vue'

let host: FakeHostApi
let dialogs: ReturnType<typeof useDialogStore>

// Both dialogs live in the document's body, so without this the ones from earlier tests would
// still be found by the queries below.
enableAutoUnmount(afterEach)
beforeEach(() => {
  // The pinia has to be active before `useDialogStore` is called, so that the test and the mounted
  // dialogs share one store.
  setActivePinia(createPinia())
  host = fakeHostApi()
  dialogs = useDialogStore()
  mount(WarningDialog, { attachTo: document.body })
  mount(CloseDialog, { attachTo: document.body })
})

/**
 * The warning has the role `dialog` and the close question `alertdialog`, which is how the tests
 * tell them apart.
 */
const shown = (role: string) => document.querySelector<HTMLElement>(`[role=${role}]`)
const buttonNamed = (name: string) =>
  [...document.querySelectorAll('button')].find((button) => button.textContent.trim() === name)

/** The focus moves in a task of its own. */
const settle = () => new Promise((resolve) => setTimeout(resolve))

async function press(name: string) {
  // A missing button is skipped silently; the expectation after the press is what fails then.
  buttonNamed(name)?.click()
  await nextTick()
}

async function pressEscape() {
  // Sent from the focused element and bubbling, as a real key press would be, so handlers further
  // up hear it.
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await nextTick()
}

const chat = (name: string): InFlightWorkItem => ({ kind: 'chat-turn', name, state: { status: 'running' } })

test('the close question names the work, stays open when the work is done, and is answered once', async () => {
  dialogs.closeQuestion = { requestId: 'r', items: [chat('Holiday')], more: 3 }
  await nextTick()
  const lines = [...document.querySelectorAll('li')].map((line) => line.textContent)
  expect([lines, shown('alertdialog')?.querySelector('p')?.textContent]).toEqual([
    ['Chat “Holiday”: running', 'and 3 more'],
    'This work is still running:',
  ])

  // The same request with nothing left: the question changes its text but stays until it is
  // answered, and Escape is no answer.
  dialogs.closeQuestion = { requestId: 'r', items: [], more: 0 }
  await nextTick()
  await pressEscape()
  expect(shown('alertdialog')?.querySelector('p')?.textContent).toBe('Everything has finished in the meantime.')

  // The button is fetched once and clicked twice before Vue can remove it, yet the host must
  // receive a single answer.
  const minimize = buttonNamed('Minimize')
  minimize?.click()
  minimize?.click()
  await nextTick()
  expect(host.callsOf('lifecycle:answerClose')).toEqual([[{ requestId: 'r', answer: 'minimize' }]])
  expect(shown('alertdialog')).toBeNull()
})

test('a key pressed by chance quits nothing and answers no warning, and the prompt has the focus back afterwards', async () => {
  const prompt = document.body.appendChild(document.createElement('input'))
  prompt.focus()
  dialogs.closeQuestion = { requestId: 'r', items: [], more: 0 }
  await settle()
  // The harmless button has the focus, so a stray Enter or Space keeps the app open.
  expect(document.activeElement?.textContent.trim()).toBe('Keep open')
  await press('Keep open')
  await settle()
  expect(document.activeElement).toBe(prompt)

  dialogs.showWarningDialog('Needs memory', () => {})
  await settle()
  // Here the message is focused and not a button, so a stray key confirms nothing.
  expect(document.activeElement?.textContent.trim()).toBe('Needs memory')
  await press('Cancel')
  await settle()
  expect(document.activeElement).toBe(prompt)
  prompt.remove()
})

test('a warning waits while the close question is open', async () => {
  void dialogs.requestConfirmation('Restart?')
  dialogs.closeQuestion = { requestId: 'r', items: [chat('Holiday')], more: 0 }
  await nextTick()
  // The warning was asked for first, but only the close question is on screen; the warning shows
  // once that has been answered.
  expect([shown('dialog'), shown('alertdialog')]).toEqual([null, expect.anything()])
  await press('Keep open')
  expect(shown('dialog')?.textContent).toContain('Restart?')
})

test('a warning shows its Markdown and its own labels, and only its buttons answer it', async () => {
  const answer = dialogs.requestConfirmation('**Restart** the <script>backend</script>?', {
    confirmLabel: 'Restart',
    cancelLabel: 'Not now',
  })
  await nextTick()
  await pressEscape()
  // Finding the dialog still here also proves that Escape didn't dismiss it.
  expect(shown('dialog')?.querySelector('strong')?.textContent).toBe('Restart')
  // The script tag from the Markdown must not become an element, and without a `dontShowAgainKey`
  // there is no box to tick.
  expect([document.querySelector('[role=dialog] script'), document.querySelector('[type=checkbox]')]).toEqual([
    null,
    null,
  ])
  await press('Not now')
  expect([await answer, shown('dialog')]).toEqual([false, null])
})

test('a double click answers one warning, not the next as well', async () => {
  const answers: string[] = []
  const warn = (next: string[]) => {
    const [message, ...others] = next
    // The answer opens the next warning within the same call, so the second press of a double
    // click finds a new Confirm where the old one was.
    if (message) dialogs.showWarningDialog(message, () => void (answers.push(message), warn(others)))
  }
  warn(['First', 'Second'])
  // Stands for the two presses of a double click, with a render in between so that the second one
  // really meets the next warning.
  for (const detail of [1, 2]) {
    await nextTick()
    buttonNamed('Confirm')?.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  }
  expect([answers, shown('dialog')?.textContent]).toEqual([['First'], expect.stringContaining('Second')])
})

test('the box starts unticked each time, tells where to undo it, and its state reaches the caller', async () => {
  const told: unknown[] = []
  const warn = async () => {
    dialogs.showWarningDialog('Needs memory', (dontShowAgain) => told.push(dontShowAgain), {
      dontShowAgainKey: 'memory',
    })
    await nextTick()
  }
  await warn()
  // Ticked in the first round only; the second round uses the same key and must report false.
  document.querySelector<HTMLInputElement>('[type=checkbox]')?.click()
  await nextTick()
  expect(shown('dialog')?.textContent).toContain('You can undo this in Settings → Permissions.')
  await press('Confirm')
  await warn()
  await press('Confirm')
  expect(told).toEqual([true, false])
})

const step = { status: 'step', index: 2, count: 5 } as const
// `test.for` passes each row as one array, which the callback takes apart, and `%#` puts the row's
// index in the title. Rows without a name check the unnamed wordings, and the two queued rows
// differ only in whether a count is given.
test.for<[InFlightWorkItem, string]>([
  [{ kind: 'agent-turn', name: 'Scans', state: { status: 'paused' } }, 'Agent session “Scans”: waiting for you'],
  [{ kind: 'prompt-run', sessionId: 's', state: step }, 'Agent session: step 2 of 5'],
  [{ kind: 'task-run', taskId: 't', state: { status: 'starting' } }, 'Agent session: starting'],
  [{ kind: 'chat-turn', state: { status: 'queued' } }, 'Chat: queued'],
  [{ kind: 'home-agent-turn', state: { status: 'running' } }, 'Home Agent: running'],
  [{ kind: 'media-run', mode: 'video', state: { status: 'queued', count: 3 } }, 'Video generation: 3 queued'],
  [{ kind: 'recording', state: { status: 'running' } }, 'Recording: running'],
  [{ kind: 'file-transcription', state: { status: 'running' } }, 'Speech To Text: running'],
  [{ kind: 'spoken-text', state: { status: 'running' } }, 'Text To Speech: running'],
  [{ kind: 'installation', service: 'comfyui-backend', state: { status: 'installing' } }, 'ComfyUI: Installing'],
])('a line says what runs and how it stands: %#', ([item, line]) => {
  expect(closeQuestionLines({ items: [item], more: 0 })).toEqual([line])
})
