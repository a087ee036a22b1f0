/** Dialogs of GTK desktops. */
import type { FileFilter } from '../../../common/types/rows.ts'
import type { DialogTool, Question } from '../dialogs.ts'
import type { RunTool, ToolResult } from '../runTool.ts'

/**
 * The exit code of a closed or cancelled dialog, and also of an extra button in a question.
 */
const CLOSED = 1

export const zenity = { program: 'zenity', create }

function create(run: RunTool): DialogTool {
  // Opening and saving share this path: undefined when closed, an error when not shown, else the
  // printed text.
  const choose = async (args: string[]) => chosen(await run('zenity', ['--file-selection', ...args]))
  return {
    async open({ title, defaultPath, filters, properties = [] }) {
      const paths = await choose([
        ...titled(title),
        ...startingAt(defaultPath),
        '--separator=\n',
        ...(properties.includes('openDirectory') ? ['--directory'] : toFilters(filters)),
        ...(properties.includes('multiSelections') ? ['--multiple'] : []),
      ])
      return paths?.split('\n')
    },
    save: ({ title, defaultPath, filters }) =>
      choose([...titled(title), ...startingAt(defaultPath), '--save', '--confirm-overwrite', ...toFilters(filters)]),
    ask,
  }

  async function ask({ type, title, text, buttons, cancelId, defaultId = 0 }: Question) {
    // Other types, and a missing one, become "info", which the question below shows with its own
    // icon.
    const kind = type === 'error' || type === 'warning' ? type : 'info'
    const common = [...titled(title), '--no-markup', '--width=420', `--text=${text}`]
    if (buttons.length === 1) {
      failUnlessShown(await run('zenity', [`--${kind}`, ...common, `--ok-label=${buttons[0]}`]))
      return 0
    }
    // The cancel button has its own option, so the remaining ones are divided between OK and the
    // extra buttons.
    const otherIds = buttons.map((_, id) => id).filter((id) => id !== cancelId)
    // The default becomes the OK button unless it is also the cancel button; then the first other
    // one does. With three buttons, default 0 and cancel 2, OK is 0 and the extra button is 1.
    const okId = otherIds.includes(defaultId) ? defaultId : otherIds[0]
    const result = await run('zenity', [
      '--question',
      ...common,
      `--icon-name=dialog-${kind === 'info' ? 'question' : kind}`,
      `--ok-label=${buttons[okId]}`,
      `--cancel-label=${buttons[cancelId]}`,
      ...otherIds.filter((id) => id !== okId).map((id) => `--extra-button=${buttons[id]}`),
    ])
    failUnlessShown(result)
    if (result.code === 0) return okId
    // An extra button ends with code 1 like Cancel, but prints its label, which leads back to its
    // index. Cancelling prints nothing, so no label matches and the caller falls back to
    // `cancelId`.
    const pressed = buttons.indexOf(result.stdout.trimEnd())
    return pressed === -1 ? undefined : pressed
  }
}

function chosen(result: ToolResult): string | undefined {
  failUnlessShown(result)
  return result.code === CLOSED ? undefined : result.stdout.replace(/\n$/, '')
}

/**
 * Lets code 1 pass, because closing a dialog is an answer and not a failure.
 */
function failUnlessShown({ code, stderr }: ToolResult) {
  if (code > CLOSED) throw new Error(`The dialog could not be shown. ${stderr.trim()}`)
}

function titled(title: string | undefined): string[] {
  return title ? [`--title=${title}`] : []
}

function startingAt(path: string | undefined): string[] {
  // Without a path the option is left out, and zenity picks the starting folder.
  return path ? [`--filename=${path}`] : []
}

function toFilters(filters: FileFilter[] = []): string[] {
  return filters.map(({ name, extensions }) => {
    // A lone star stands for all files and gets no dot, as "*.*" would leave out names without
    // one.
    const patterns = extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`))
    return `--file-filter=${name} | ${patterns.join(' ')}`
  })
}
