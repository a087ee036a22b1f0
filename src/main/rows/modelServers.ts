/**
 * The rows for servers inside a backend service (embeddings, transcription, speech, pictures), and the one request that
 * the main process makes to a speech endpoint for the window, where no cross-origin rules apply.
 */
import { failureTextOf } from '../../common/lib/failureText.ts'
import type { SpeechSynthesisRequest } from '../../common/types/chat.ts'
import type { IpcOkWith } from '../../common/types/rows.ts'
import type { modelServersRows } from '../../common/types/rows/modelServers.ts'
import type { ApiService } from '../adapters/backends/apiService.ts'
import type { Backends } from '../adapters/backends/backends.ts'
import { fetchRemote } from '../chat/model/httpClients.ts'
import { mutation, okWith } from '../kernel/wire/answers.ts'
import { ipcErrorText, ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

interface ModelServersDeps extends Pick<Backends, 'services'> {
  log: Log
}

const SOURCE = 'host-backend'

export function buildModelServersRegistry({
  services,
  log,
}: ModelServersDeps): InvokeHandlers<typeof modelServersRows> {
  // Asks for the registry at each call instead of once at the start, since services() may have
  // nothing to give yet. That case and an unknown name throw different texts, and the callers'
  // wrappers turn them into failed answers.
  function find(name: string, missing = `Service ${name} not found`): ApiService {
    const registry = services()
    if (!registry) throw new Error('Service registry not ready')
    const service = registry.getService(name)
    if (!service) throw new Error(missing)
    return service
  }
  const karvex = () => find('karvex-backend', 'Karvex backend service not found')

  /** `begin` gives nothing where the service can't do it. */
  const operate = (unsupported: string, what: string, begin: () => Promise<void> | undefined) =>
    mutation(async () => {
      // Called inside mutation so that a throw from find also becomes a failed answer. Such a
      // throw is not logged; only a rejection of the work itself is.
      const work = begin()
      // The callers use an optional call, which gives undefined where the service lacks the
      // method.
      if (!work) throw new Error(unsupported)
      // Logs and throws again: without the second throw, mutation would report success.
      await work.catch((error) => {
        log.error(`Failed to ${what}: ${ipcErrorText(error)}`, SOURCE)
        throw error
      })
    })
  // Tells two empty results apart. Undefined comes from a missing method and reads 'Speech server
  // not supported'; null or an empty text means that the method exists but has no address, and
  // reads 'Speech server not running'.
  const address = (server: string, read: () => string | null | undefined) =>
    okWith(async () => {
      const url = read()
      if (!url) throw new Error(`${server} not ${url === undefined ? 'supported' : 'running'}`)
      return { url }
    })

  return {
    getEmbeddingServerUrl: (_, name) =>
      address('Embedding server', () => {
        const service = find(name)
        // A service without an embedding server of its own answers with its base address.
        return service.getEmbeddingServerUrl ? service.getEmbeddingServerUrl() : service.baseUrl
      }),
    ensureEmbeddingServerReady: async (_, name, model) => {
      const answer = await operate(
        `Service ${name} does not support a standalone embedding server`,
        `ensure embedding server ready for ${name}`,
        () => find(name).ensureEmbeddingServerReady?.(model),
      )
      // Failures of the work were already logged by operate, so only success is noted here.
      if (answer.success) log.info(`Embedding server ready for ${name} with model: ${model}`, SOURCE)
      return answer
    },
    startTranscriptionServer: (_, model) =>
      operate('Transcription server not supported', 'start transcription server', () =>
        karvex().startTranscriptionServer?.(model),
      ),
    stopTranscriptionServer: () =>
      operate('Transcription server not supported', 'stop transcription server', () =>
        karvex().stopTranscriptionServer?.(),
      ),
    getTranscriptionServerUrl: () => address('Transcription server', () => karvex().getTranscriptionServerUrl?.()),
    startSpeechServer: (_, model) =>
      operate('Speech server not supported', 'start speech server', () => karvex().startSpeechServer?.(model)),
    stopSpeechServer: () =>
      operate('Speech server not supported', 'stop speech server', () => karvex().stopSpeechServer?.()),
    getSpeechServerUrl: () => address('Speech server', () => karvex().getSpeechServerUrl?.()),
    stopKsrvChatServers: () =>
      operate('Chat servers not supported', 'stop KSRV chat servers', () => karvex().stopChatServers?.()),
    getKsrvImageServerUrl: () => address('Image server', () => karvex().getImageServerUrl?.()),
    // Works in two steps, starting the server and then asking for its address, because
    // startImageServer itself is not expected to return one.
    ensureKsrvImageReady: async (_, name, model, keepModelsLoaded, resolution) => {
      const started = await operate('Image server not supported by this backend', 'ensure KSRV image readiness', () =>
        find(name).startImageServer?.(model, keepModelsLoaded, resolution),
      )
      // Handed back as it is, so the window sees the reason why the start failed.
      if (!started.success) return started
      const url = find(name).getImageServerUrl?.()
      // A start without an address counts as a failure, since the window would have nothing to
      // call.
      return url ? { success: true, url } : ipcFail('Image server started but URL not available')
    },
    synthesizeSpeech: async (_, request) => {
      try {
        // The await matters: without it a rejection would pass by this catch, unlogged and not
        // turned into an answer. A refusal by the endpoint doesn't throw and so isn't logged here.
        return await synthesizeSpeech(request)
      } catch (error) {
        log.error(`Failed to synthesize speech: ${ipcErrorText(error)}`, SOURCE)
        return ipcFail(error)
      }
    },
  }
}

/**
 * Answers an HTTP error status itself and lets a failed connection or a broken body throw to the
 * caller.
 */
async function synthesizeSpeech({
  baseURL,
  model,
  input,
  voice,
  apiKey,
  format,
}: SpeechSynthesisRequest): Promise<IpcOkWith<{ dataBase64: string; mediaType: string }>> {
  // Drops one trailing slash, so bases ending in /v1 and /v1/ both lead to /v1/audio/speech. An
  // empty key or voice is left out of the request altogether, and an empty format becomes wav.
  const response = await fetchRemote(`${baseURL.replace(/\/$/, '')}/audio/speech`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify({ model, input, response_format: format || 'wav', ...(voice && { voice }) }),
  })
  if (!response.ok) {
    // A body that can't be read counts as empty, so the status is still reported.
    const words = await response.text().catch(() => '')
    return ipcFail(`Speech synthesis failed (${response.status}): ${failureTextOf(words) ?? words}`)
  }
  // Keeps only the type before the parameters: 'audio/mpeg; rate=1' becomes 'audio/mpeg'. A
  // missing or empty header falls back to audio/wav, in line with the format requested by default.
  const mediaType = response.headers.get('content-type')?.split(';')[0]!.trim() || 'audio/wav'
  // The whole sound is read into memory and sent as one text, which is about a third longer than
  // the bytes.
  return { success: true, dataBase64: Buffer.from(await response.arrayBuffer()).toString('base64'), mediaType }
}
