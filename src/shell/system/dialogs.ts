/**
 * The desktop's own dialogs, shown by the program that each desktop has for scripts. Where there is none, asking fails
 * with a text that says what to install; nothing ever waits for a dialog that nobody can see.
 */
import type {
  MessageBoxOptions,
  MessageBoxResult,
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
} from '../../common/types/rows.ts'
import { kdialog } from './dialogs/kdialog.ts'
import { windowsDialogs } from './dialogs/windows.ts'
import { zenity } from './dialogs/zenity.ts'
import { MISSING, runTool, type RunTool } from './runTool.ts'

/** One program that shows dialogs. Each call answers nothing when the user closed the dialog. */
export interface DialogTool {
  open(options: OpenDialogOptions): Promise<string[] | undefined>
  save(options: SaveDialogOptions): Promise<string | undefined>
  /** `buttons` has at least one text; the answer is an index into it. */
  ask(question: Question): Promise<number | undefined>
}

export interface Question extends Omit<MessageBoxOptions, 'message' | 'detail'> {
  text: string
  buttons: string[]
  /** The button that closing the dialog stands for. */
  cancelId: number
}

export interface Dialogs {
  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult>
  showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogResult>
  showMessageBox(options: MessageBoxOptions): Promise<MessageBoxResult>
  /** Settles when the user has closed it. */
  showErrorBox(title: string, message: string): Promise<void>
}

const NO_DISPLAY = 'There is no display to show a dialog on.'
const NO_TOOL = 'This desktop has no program that shows dialogs. Install zenity or kdialog.'

export function createDialogs(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, run: RunTool): Dialogs {
  let tool: Promise<DialogTool> | undefined

  async function findTool(): Promise<DialogTool> {
    if (platform === 'win32') return windowsDialogs(run)
    if (!env.DISPLAY && !env.WAYLAND_DISPLAY) throw new Error(NO_DISPLAY)
    const tools = env.XDG_CURRENT_DESKTOP?.includes('KDE') ? [kdialog, zenity] : [zenity, kdialog]
    for (const { program, create } of tools) {
      if ((await run(program, ['--version'])).code !== MISSING) return create(run)
    }
    throw new Error(NO_TOOL)
  }

  function useTool(): Promise<DialogTool> {
    // One that is missing now may be installed before the next dialog.
    tool ??= findTool().catch((error) => {
      tool = undefined
      throw error
    })
    return tool
  }

  async function showMessageBox({ message, detail, ...options }: MessageBoxOptions): Promise<MessageBoxResult> {
    const text = detail ? `${message}\n\n${detail}` : message
    const buttons = options.buttons?.length ? options.buttons : ['OK']
    const cancelId = options.cancelId ?? findCancelButton(buttons, options.defaultId ?? 0)
    const response = await (await useTool()).ask({ ...options, text, buttons, cancelId })
    return { response: response ?? cancelId, checkboxChecked: options.checkboxChecked ?? false }
  }

  return {
    async showOpenDialog(options) {
      const filePaths = await (await useTool()).open(options)
      return { canceled: filePaths === undefined, filePaths: filePaths ?? [] }
    },
    async showSaveDialog(options) {
      const filePath = await (await useTool()).save(options)
      return filePath === undefined ? { canceled: true } : { canceled: false, filePath }
    },
    showMessageBox,
    async showErrorBox(title, message) {
      await showMessageBox({ type: 'error', title, message })
    },
  }
}

/** Whoever closes a question has not agreed to anything: the button that says so, else one that isn't the default. */
export function findCancelButton(buttons: string[], defaultId: number): number {
  const cancel = buttons.findIndex((label) => /^(cancel|no)\b/i.test(label))
  if (cancel !== -1) return cancel
  const last = buttons.length - 1
  return last === defaultId ? 0 : last
}

export const { showOpenDialog, showSaveDialog, showMessageBox, showErrorBox } = createDialogs(
  process.platform,
  process.env,
  runTool,
)
