/** The servers that listen, speak, embed and draw, beside the one that chats. */
import type { SpeechSynthesisRequest } from '../chat.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

/**
 * Starts model servers and tells where they can be reached. For transcription and speech, starting
 * reports only the outcome, and the address takes a second call; embedding is split the same way,
 * by service name. `ensureKsrvImageReady` gives the address in its own answer. `synthesizeSpeech`
 * returns audio as base64 text, which is a third larger than the bytes: 3,000 bytes become 4,000
 * characters.
 */
export const modelServersRows = {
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
  getEmbeddingServerUrl: invoke<[serviceName: string], IpcOkWith<{ url: string }>>(),
  ensureEmbeddingServerReady: invoke<[serviceName: string, embeddingModelName: string], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
