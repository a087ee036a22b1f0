/**
 * The row model of the channel manifest. A row is a plain constant of a few words; the types of its arguments, result
 * or payload ride along on `types`, a field that no row ever has at run time. So the window's bundle carries names
 * only, and everything else about a channel is known to the compiler alone.
 */
import type { CodedText } from '../lib/codedTexts.ts'

/** Who registers the handler: the main process's registries, or the Home Agent service for itself. */
type IpcOwner = 'main' | 'homeAgent'

export interface InvokeRow<Args extends unknown[] = unknown[], Result = unknown> {
  kind: 'invoke'
  owner: IpcOwner
  /** Overrides the bridge member: a whole path when it holds a ".", else the name in its place. */
  member?: string
  /** Puts the member of a namespaced channel at the root of the bridge. */
  flat?: boolean
  lockable?: true
  types?: { args: Args; result: Result }
}

export interface SendRow<Args extends unknown[] = unknown[]> {
  kind: 'send'
  owner: 'main'
  member?: string
  flat?: boolean
  lockable?: true
  types?: { args: Args }
}

export interface PushRow<Payload = unknown> {
  kind: 'push'
  owner: 'main'
  member?: string
  /** Subscribing returns nothing: the listener stays for the window's life. */
  raw?: boolean
  types?: { payload: Payload }
}

export type IpcRow = InvokeRow | SendRow | PushRow
export type IpcKind = IpcRow['kind']

/** The window asks, the main process answers with one value: `invoke<[id: string], IpcMutationResult>()`. */
export function invoke<Args extends unknown[], Result>(): InvokeRow<Args, Result> & { owner: 'main' } {
  return { kind: 'invoke', owner: 'main' }
}

/** The window tells, nothing comes back: `send<[url: string]>()`. */
export function send<Args extends unknown[]>(): SendRow<Args> {
  return { kind: 'send', owner: 'main' }
}

/** The main process tells the window: `push<ChatAskPayload>()`. */
export function push<Payload>(): PushRow<Payload> {
  return { kind: 'push', owner: 'main' }
}

type RowOptions<Row extends IpcRow> = Partial<Omit<Row, 'kind' | 'types' | 'owner'>> &
  (Row extends InvokeRow ? { owner?: 'homeAgent' } : unknown)

/** A row that differs from the plain rules: `withOptions(push<string>(), { raw: true, member: 'onShowToast' })`. */
export function withOptions<Row extends IpcRow, const Options extends RowOptions<Row>>(
  row: Row,
  options: Options,
): Omit<Row, keyof Options> & Options {
  return { ...row, ...options }
}

/**
 * Changes what belongs to the computer's owner, or starts a program of the caller's choice. While Shared Use locks the
 * settings the main process refuses the call, whoever makes it.
 */
export function lockable<Row extends InvokeRow | SendRow>(row: Row): Row & { lockable: true } {
  return { ...row, lockable: true }
}

/* Result envelopes. A failure's `error` is written for the user. */

export interface IpcOk {
  success: true
}

export interface IpcFail {
  success: false
  error: string
  /** The same with its code, for the window to say it in the user's language. */
  coded?: CodedText
}

export type IpcMutationResult = IpcOk | IpcFail
export type IpcDataResult<Data> = { success: true; data: Data } | IpcFail
/** `IpcOkWith<{ url: string }>`: the named fields beside `success`. */
export type IpcOkWith<Fields extends object> = ({ success: true } & Fields) | IpcFail

/** The failure of the rows that read or upload a whole store. */
export interface IpcStatusError {
  status: 'error'
  error: string
}

export interface CloudModelListFailure extends IpcFail {
  /** The provider's HTTP status and its answer's body, when it answered at all. */
  status?: number
  body?: string
}

export type CloudModelListResult = { success: true; data: Record<string, unknown>[] } | CloudModelListFailure

/* The operating system's dialogs. */

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface OpenDialogOptions {
  title?: string
  defaultPath?: string
  buttonLabel?: string
  filters?: FileFilter[]
  properties?: (
    | 'openFile'
    | 'openDirectory'
    | 'multiSelections'
    | 'showHiddenFiles'
    | 'createDirectory'
    | 'promptToCreate'
    | 'noResolveAliases'
    | 'treatPackageAsDirectory'
    | 'dontAddToRecent'
  )[]
}

export interface OpenDialogResult {
  canceled: boolean
  filePaths: string[]
}

export interface SaveDialogOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
}

export interface SaveDialogResult {
  canceled: boolean
  filePath?: string
}

export interface MessageBoxOptions {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning'
  buttons?: string[]
  defaultId?: number
  /** The button that closing the dialog stands for, where their texts don't tell. */
  cancelId?: number
  title?: string
  message: string
  detail?: string
  checkboxLabel?: string
  checkboxChecked?: boolean
}

export interface MessageBoxResult {
  /** Index of the button that was pressed. */
  response: number
  checkboxChecked: boolean
}
