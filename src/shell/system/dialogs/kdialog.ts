/** Dialogs of KDE. */
import { homedir } from 'node:os'
import type { FileFilter } from '../../../common/types/rows.ts'
import type { DialogTool } from '../dialogs.ts'
import type { RunTool } from '../runTool.ts'

/**
 * The exit code of a dialog that was closed or cancelled. Higher codes count as failures.
 */
const CLOSED = 1

export const kdialog = { program: 'kdialog', create }

function create(run: RunTool): DialogTool {
  // Gives the printed text, or undefined when the user closed the dialog, and throws when it could
  // not be shown.
  async function answer(title: string | undefined, args: string[]): Promise<string | undefined> {
    const { code, stdout, stderr } = await run('kdialog', [...(title ? ['--title', title] : []), ...args])
    if (code > CLOSED) throw new Error(`The dialog could not be shown. ${stderr.trim()}`)
    // Cuts off one line break and no other space, since a file name may end in a space.
    return code === CLOSED ? undefined : stdout.replace(/\n$/, '')
  }

  return {
    async open({ title, defaultPath = homedir(), filters, properties = [] }) {
      const paths = await answer(
        title,
        properties.includes('openDirectory')
          ? ['--getexistingdirectory', defaultPath]
          : [
              ...(properties.includes('multiSelections') ? ['--multiple', '--separate-output'] : []),
              '--getopenfilename',
              defaultPath,
              ...toFilter(filters),
            ],
      )
      // With several files, `--separate-output` puts each path on its own line; a single path
      // becomes a list of one.
      return paths?.split('\n')
    },
    save: ({ title, defaultPath = homedir(), filters }) =>
      answer(title, ['--getsavefilename', defaultPath, ...toFilter(filters)]),
    async ask({ type, title, text, buttons }) {
      // With one button there is nothing to choose, so closing the message counts as pressing it.
      // A failure still throws.
      if (buttons.length === 1) {
        await answer(title, [type === 'error' ? '--error' : type === 'warning' ? '--sorry' : '--msgbox', text])
        return 0
      }
      // Its questions have at most three buttons; a list takes any number.
      const choice = await answer(title, ['--menu', text, ...buttons.flatMap((label, id) => [String(id), label])])
      // The printed key is the index: "1" becomes 1. Undefined is left for the caller to replace
      // with its `cancelId`.
      return choice === undefined ? undefined : Number(choice)
    },
  }
}

function toFilter(filters: FileFilter[] = []): string[] {
  if (filters.length === 0) return []
  // PNG and JPG under the name Images become "Images (*.png *.jpg)"; several filters are joined by
  // bars into one argument.
  const lines = filters.map(
    ({ name, extensions }) =>
      `${name} (${extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(' ')})`,
  )
  return [lines.join(' | ')]
}
