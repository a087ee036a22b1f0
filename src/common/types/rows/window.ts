/** The window's size and zoom, the operating system's dialogs, pictures, links and toasts. */
import {
  invoke,
  lockable,
  push,
  send,
  withOptions,
  type IpcRow,
  type MessageBoxOptions,
  type MessageBoxResult,
  type OpenDialogOptions,
  type OpenDialogResult,
  type SaveDialogOptions,
  type SaveDialogResult,
} from '../rows.ts'

interface ToastPayload {
  /** "warning", "error" and "success" have a look of their own; any other is a plain toast. */
  type: string
  message: string
}

export interface LogLine {
  level: 'error' | 'warn' | 'info'
  source: string
  message: string
}

interface WindowSizeRecord {
  width: number
  height: number
  maxChatContentHeight: number
}

export const windowRows = {
  getWinSize: invoke<[], WindowSizeRecord>(),
  setWinSize: invoke<[width: number, height: number], void>(),
  zoomIn: invoke<[], void>(),
  zoomOut: invoke<[], void>(),
  showOpenDialog: invoke<[options: OpenDialogOptions], OpenDialogResult>(),
  /** No value when the dialog itself fails. */
  showSaveDialog: invoke<[options: SaveDialogOptions], SaveDialogResult | undefined>(),
  showMessageBox: invoke<[options: MessageBoxOptions], MessageBoxResult>(),

  ondragstart: withOptions(send<[fileName: string]>(), { member: 'startDrag' }),
  openDevTools: lockable(send<[]>()),
  /** The user has left the window alone: whatever takes a moment may take it now. */
  leftAlone: send<[]>(),
  openUrl: send<[url: string]>(),
  miniWindow: send<[]>(),
  saveImage: send<[url: string]>(),
  openImageWin: lockable(send<[url: string, title: string, width: number, height: number]>()),
  openImageWithSystem: send<[url: string]>(),
  openImageInFolder: send<[url: string]>(),
  setFullScreen: send<[enable: boolean]>(),

  'display-metrics-changed': withOptions(push<{ width: number; height: number }>(), {
    member: 'screenChange',
    raw: true,
  }),
  debugLog: withOptions(push<LogLine>(), { raw: true }),
  'show-toast': withOptions(push<ToastPayload>(), { member: 'onShowToast', raw: true }),
} satisfies Record<string, IpcRow>
