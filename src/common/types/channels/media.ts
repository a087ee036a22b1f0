/** Media files, speech and image servers, window controls and dialogs, the close question, and the raw pushes. */
import type { SpeechSynthesisRequest } from '../chat.ts'
import type { ComputeSnapshot } from '../compute.ts'
import type { CloseAnswerPayload, CloseAskPayload, InFlightWorkItem } from '../lifecycle.ts'
import {
  invoke,
  push,
  send,
  withOptions,
  type IpcMutationResult,
  type IpcOkWith,
  type IpcRow,
  type MessageBoxOptions,
  type MessageBoxResult,
  type OpenDialogOptions,
  type OpenDialogResult,
  type SaveDialogOptions,
  type SaveDialogResult,
} from '../rows.ts'
import type { SetupProgress } from '../services.ts'

export interface WindowSizeRecord {
  width: number
  height: number
  /**
   * Travels only towards the window: `getWinSize` answers it, but `setWinSize` takes just a width
   * and a height.
   */
  maxChatContentHeight: number
}

/**
 * Payload of the `debugLog` push, one line for each message.
 */
export interface LogLine {
  /**
   * A closed set, unlike `ToastPayload.type`: a fourth level is a compile error until it is added
   * here.
   */
  level: 'error' | 'warn' | 'info'
  source: string
  message: string
}

/**
 * Payload of the `show-toast` push. Since `type` is an open string, a misspelt "eror" compiles and
 * merely shows as a plain toast.
 */
export interface ToastPayload {
  /** "warning", "error" and "success" have a look of their own; any other is a plain toast. */
  type: string
  message: string
}

/**
 * The keys are the names on the wire; where `member` is given, `hostApi` offers the row under that
 * name instead, so `ondragstart` is reached as `startDrag` and `display-metrics-changed` as
 * `screenChange`. Renaming a key therefore changes the channel, renaming a `member` only what the
 * window calls. The pushes marked `raw: true` make up this table's share of `RawPushChannelName`;
 * the three `lifecycle:` pushes stay out of it. Starting a speech or transcription server answers
 * no address, which takes a second call to the matching `get…Url`. An undefined from
 * `showSaveDialog` has to be handled before its result is read.
 */
export const mediaChannels = {
  /** Answers "input/<file>", relative to the media folder. */
  saveImageToMediaInput: invoke<[dataUri: string], string>(),
  saveAudioToMediaInput: invoke<[dataUri: string], string>(),
  saveGeneratedAudio: invoke<
    [audioBase64: string, filename: string, options?: { overwrite?: boolean }],
    IpcOkWith<{ filePath: string }>
  >(),
  readLocalAudioAsDataUri: invoke<[filePath: string], IpcOkWith<{ dataUri: string }>>(),
  deleteGeneratedAudio: invoke<[filePath: string], IpcMutationResult>(),
  readZmbxMediaAsBase64: invoke<[url: string], IpcOkWith<{ data: string }>>(),
  /** Of a file in the media folder, as a picture in a data URI. Its address: common/lib/media/smallPictures.ts. */
  saveSmallPicture: invoke<[url: string, dataUri: string], IpcMutationResult>(),

  startTranscriptionServer: invoke<[modelName: string], IpcMutationResult>(),
  stopTranscriptionServer: invoke<[], IpcMutationResult>(),
  getTranscriptionServerUrl: invoke<[], IpcOkWith<{ url: string }>>(),
  startSpeechServer: invoke<[modelName: string], IpcMutationResult>(),
  stopSpeechServer: invoke<[], IpcMutationResult>(),
  getSpeechServerUrl: invoke<[], IpcOkWith<{ url: string }>>(),
  synthesizeSpeech: invoke<[options: SpeechSynthesisRequest], IpcOkWith<{ dataBase64: string; mediaType: string }>>(),
  ensureKsrvImageReady: invoke<
    [serviceName: string, modelName: string, keepModelsLoaded?: boolean, resolution?: string],
    IpcOkWith<{ url: string }>
  >(),
  stopKsrvChatServers: invoke<[], IpcMutationResult>(),
  getKsrvImageServerUrl: invoke<[], IpcOkWith<{ url: string }>>(),

  getWinSize: invoke<[], WindowSizeRecord>(),
  setWinSize: invoke<[width: number, height: number], void>(),
  zoomIn: invoke<[], void>(),
  zoomOut: invoke<[], void>(),
  showOpenDialog: invoke<[options: OpenDialogOptions], OpenDialogResult>(),
  /** No value when the dialog itself fails. */
  showSaveDialog: invoke<[options: SaveDialogOptions], SaveDialogResult | undefined>(),
  showMessageBox: invoke<[options: MessageBoxOptions], MessageBoxResult>(),

  ondragstart: withOptions(send<[fileName: string]>(), { member: 'startDrag' }),
  openDevTools: send<[]>(),
  setVerboseAgentLogging: send<[enabled: boolean]>(),
  openUrl: send<[url: string]>(),
  miniWindow: send<[]>(),
  saveImage: send<[url: string]>(),
  openImageWin: send<[url: string, title: string, width: number, height: number]>(),
  openImageWithSystem: send<[url: string]>(),
  openImageInFolder: send<[url: string]>(),
  setFullScreen: send<[enable: boolean]>(),
  laminarTelemetryEvent: send<[name: string, payload: string]>(),

  'lifecycle:reportWork': withOptions(send<[work: InFlightWorkItem[]]>(), { member: 'reportInFlightWork', flat: true }),
  'lifecycle:requestClose': withOptions(send<[]>(), { member: 'requestAppClose', flat: true }),
  'lifecycle:askClose': push<CloseAskPayload>(),
  'lifecycle:closeQuestionChanged': push<CloseAskPayload>(),
  'lifecycle:holdSchedules': push<boolean>(),
  'lifecycle:bridgeReady': send<[]>(),
  'lifecycle:answerClose': send<[payload: CloseAnswerPayload]>(),

  'display-metrics-changed': withOptions(push<{ width: number; height: number }>(), {
    member: 'screenChange',
    raw: true,
  }),
  debugLog: withOptions(push<LogLine>(), { raw: true }),
  serviceSetUpProgress: withOptions(push<SetupProgress>(), { raw: true }),
  computeMetricsUpdate: withOptions(push<ComputeSnapshot>(), { member: 'onComputeMetricsUpdate', raw: true }),
  'show-toast': withOptions(push<ToastPayload>(), { member: 'onShowToast', raw: true }),
} satisfies Record<string, IpcRow>
