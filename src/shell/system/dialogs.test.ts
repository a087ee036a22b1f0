/*
 * Runs the dialogs against made-up tool runners, so no real window opens. `record` notes the
 * command lines of the dialogs and gives one fixed answer; the tests then compare those lines, or
 * what the exit code and output were turned into. Dialogs keep the tool and runner they found, so
 * a case with another answer gets new ones from `createDialogs`. The last table tests the choice
 * of the cancel button alone.
 */
import { expect, test } from 'vitest'
import type { MessageBoxOptions } from '../../common/types/rows.ts'
import { createDialogs, findCancelButton } from './dialogs.ts'
import type { RunTool, ToolResult } from './runTool.ts'

const desktop = { DISPLAY: ':0' }

/** `answer` is what the dialog prints and how it ends; asked for its version, a tool only says that it is there. */
function record(answer: Partial<ToolResult>) {
  const shown: string[][] = []
  const run: RunTool = async (program, args) => {
    // The probe succeeds whatever `answer` holds and stays out of `shown`, so the expected lists
    // contain dialogs only.
    if (args[0] === '--version') return { code: 0, stdout: '3.44', stderr: '' }
    shown.push([program, ...args])
    return { code: 0, stdout: '', stderr: '', ...answer }
  }
  return { run, shown }
}

test('a question gives the button that was pressed', async () => {
  const question: MessageBoxOptions = {
    type: 'warning',
    title: 'Install',
    message: 'Needs <b> & more',
    detail: 'a\nb',
    buttons: ['Install now', 'Later', 'Cancel'],
  }
  const { run, shown } = record({})
  await createDialogs('linux', desktop, run).showMessageBox(question)
  expect(shown).toEqual([
    [
      'zenity',
      '--question',
      '--title=Install',
      '--no-markup',
      '--width=420',
      '--text=Needs <b> & more\n\na\nb',
      '--icon-name=dialog-warning',
      '--ok-label=Install now',
      '--cancel-label=Cancel',
      '--extra-button=Later',
    ],
  ])

  const pressed: number[] = []
  // Code 0 is the OK button, index 0. Code 1 with "Later" printed is the extra button, found by
  // its label at index 1. Code 1 with no output is a closed question, which falls back to "Cancel"
  // at index 2.
  for (const answer of [{}, { code: 1, stdout: 'Later\n' }, { code: 1 }]) {
    pressed.push((await createDialogs('linux', desktop, record(answer).run).showMessageBox(question)).response)
  }
  expect(pressed).toEqual([0, 1, 2])
})

test('chosen files come back whole, also with odd names', async () => {
  // A bar is zenity's usual separator and may be part of a name; splitting at line breaks keeps
  // the first path whole. The final line break must go first, or a third, empty path would follow.
  const { showOpenDialog } = createDialogs('linux', desktop, record({ stdout: '/a/one|two.png\n/b/ä b.png\n' }).run)
  expect(await showOpenDialog({ properties: ['multiSelections'] })).toEqual({
    canceled: false,
    filePaths: ['/a/one|two.png', '/b/ä b.png'],
  })

  const closed = createDialogs('linux', desktop, record({ code: 1 }).run)
  expect(await closed.showOpenDialog({})).toEqual({ canceled: true, filePaths: [] })
  expect(await closed.showSaveDialog({})).toEqual({ canceled: true })
})

test('KDE gets its own dialogs', async () => {
  const { run, shown } = record({ stdout: '1\n' })
  const { showMessageBox } = createDialogs('linux', { ...desktop, XDG_CURRENT_DESKTOP: 'KDE' }, run)
  // kdialog prints the key of the chosen row, here "1", and the keys are the buttons' indexes.
  expect((await showMessageBox({ message: 'Really?', buttons: ['Yes', 'No'] })).response).toBe(1)
  expect(shown).toEqual([['kdialog', '--menu', 'Really?', '0', 'Yes', '1', 'No']])
  const closed = createDialogs('linux', { ...desktop, XDG_CURRENT_DESKTOP: 'KDE' }, record({ code: 1 }).run)
  // The given `cancelId` has to win. Worked out from the labels it would be 0, "Remove them",
  // since neither starts with "cancel" or "no" and the last button is the default.
  const question = { message: 'Free disk space?', buttons: ['Remove them', 'Keep them'], defaultId: 1, cancelId: 1 }
  expect((await closed.showMessageBox(question)).response).toBe(1)
})

test('Windows gets its texts as data, never as code', async () => {
  const inputs: unknown[] = []
  const run: RunTool = async (_program, args, { env = {} } = {}) => {
    // Notes the data from the environment, and whether the text also got into the arguments, where
    // PowerShell could run it.
    inputs.push([JSON.parse(env.ZMBX_DATA), args.join(' ').includes('$(evil)')])
    return { code: 0, stdout: '{"pressed":null}', stderr: '' }
  }
  const { showMessageBox } = createDialogs('win32', {}, run)
  expect((await showMessageBox({ title: 'T', message: '$(evil)', buttons: ['OK', 'Cancel'] })).response).toBe(1)
  expect(inputs).toEqual([[{ title: 'T', text: '$(evil)', buttons: ['OK', 'Cancel'], defaultId: 0 }, false]])
})

test('where nothing can be shown, asking fails at once', async () => {
  const noTool: RunTool = async () => ({ code: 127, stdout: '', stderr: 'ENOENT' })
  // The display is looked for before a tool is probed, so this message comes first although the
  // tools are missing too.
  await expect(createDialogs('linux', {}, noTool).showErrorBox('a', 'b')).rejects.toThrow('no display')
  await expect(createDialogs('linux', desktop, noTool).showErrorBox('a', 'b')).rejects.toThrow('Install zenity')
  // The probe still answers 0, so the tool counts as present and the failure comes from the dialog
  // itself.
  const broken = record({ code: 255, stderr: 'cannot open display' })
  await expect(createDialogs('linux', desktop, broken.run).showOpenDialog({})).rejects.toThrow('cannot open display')
})

// A label starting with the word "cancel" or "no" wins, at whatever index. Otherwise it is the
// last button, or the first if the last is the default: "Give up", "Retry" with default 1 gives 0.
test.each([
  [['Install now', 'Cancel setup'], 0, 1],
  [['No', 'Yes'], 1, 0],
  [['Retry', 'Give up'], 0, 1],
  [['Give up', 'Retry'], 1, 0],
  [['OK'], 0, 0],
])('closing %j with the default %i stands for %i', (buttons, defaultId, cancelId) => {
  expect(findCancelButton(buttons, defaultId)).toBe(cancelId)
})
