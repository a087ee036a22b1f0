/** Media files, generated speech and documents that came from a phone. */
import { invoke, withOptions, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export const filesRows = {
  /** Answers "input/<file>", relative to the media folder. */
  saveImageToMediaInput: invoke<[dataUri: string], string>(),
  saveAudioToMediaInput: invoke<[dataUri: string], string>(),
  /** For a sound of this computer, which may be larger than what the window can hold. */
  copyAudioToMediaInput: invoke<[path: string, mediaType: string], string>(),
  saveGeneratedAudio: invoke<
    [audioBase64: string, filename: string, options?: { overwrite?: boolean }],
    IpcOkWith<{ filePath: string }>
  >(),
  readLocalAudioAsDataUri: invoke<[filePath: string], IpcOkWith<{ dataUri: string }>>(),
  showGeneratedAudioInFolder: invoke<[filePath: string], IpcMutationResult>(),
  deleteGeneratedAudio: invoke<[filePath: string], IpcMutationResult>(),
  readZmbxMediaAsBase64: invoke<[url: string], IpcOkWith<{ data: string }>>(),
  /** Keeps a small copy (a data URI) of a picture in the media folder. Its address: common/lib/media/smallPictures.ts. */
  saveSmallPicture: invoke<[url: string, dataUri: string], IpcMutationResult>(),
  saveHomeAgentDocument: withOptions(invoke<[filename: string, base64: string], IpcOkWith<{ filepath: string }>>(), {
    member: 'homeAgent.saveDocument',
  }),

  getPlatform: invoke<[], string>(),
  existsPath: invoke<[path: string], boolean | undefined>(),
} satisfies Record<string, IpcRow>
