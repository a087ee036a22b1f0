/**
 * The rows for servers inside a backend service (embeddings, transcription, speech, pictures), and the one request that
 * the main process makes to a speech endpoint for the window, where no cross-origin rules apply.
 */
import { failureTextOf } from '../../common/lib/failureText.ts'
import type { SpeechSynthesisRequest } from '../../common/types/chat.ts'
import type { IpcMutationResult, IpcOkWith } from '../../common/types/rows.ts'
import type { modelServersRows } from '../../common/types/rows/modelServers.ts'
import type { ApiService } from '../adapters/backends/apiService.ts'
import type { Backends } from '../adapters/backends/backends.ts'
import { fetchRemote } from '../chat/model/httpClients.ts'
import { ipcErrorText, ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

interface ModelServersDeps extends Pick<Backends, 'services'> {
  log: Log
}

const SOURCE = 'host-backend'

/** Finds a service, or the text that says why there is none. */
type Found = ApiService | string

export function buildModelServersRegistry({
  services,
  log,
}: ModelServersDeps): InvokeHandlers<typeof modelServersRows> {
  const find = (name: string, missing = `Service ${name} not found`): Found => {
    const registry = services()
    return registry ? (registry.getService(name) ?? missing) : 'Service registry not ready'
  }
  const karvex = () => find('karvex-backend', 'Karvex backend service not found')

  const address = (
    service: Found,
    unsupported: string,
    stopped: string,
    read: (service: ApiService) => (() => string | null) | undefined,
  ) => {
    if (typeof service === 'string') return ipcFail(service)
    const getUrl = read(service)
    if (!getUrl) return ipcFail(unsupported)
    const url = getUrl.call(service)
    return url ? { success: true as const, url } : ipcFail(stopped)
  }
  const operate = async (
    service: Found,
    unsupported: string,
    what: string,
    run: (service: ApiService) => Promise<void> | undefined,
  ): Promise<IpcMutationResult> => {
    if (typeof service === 'string') return ipcFail(service)
    try {
      const work = run(service)
      if (!work) return ipcFail(unsupported)
      await work
      return { success: true }
    } catch (error) {
      log.error(`Failed to ${what}: ${ipcErrorText(error)}`, SOURCE)
      return ipcFail(error)
    }
  }

  return {
    getEmbeddingServerUrl: (_, name) =>
      address(
        find(name),
        '',
        'Embedding server not running',
        (service) => service.getEmbeddingServerUrl ?? (() => service.baseUrl),
      ),
    ensureEmbeddingServerReady: async (_, name, model) => {
      const answer = await operate(
        find(name),
        `Service ${name} does not support a standalone embedding server`,
        `ensure embedding server ready for ${name}`,
        (service) => service.ensureEmbeddingServerReady?.(model),
      )
      if (answer.success) log.info(`Embedding server ready for ${name} with model: ${model}`, SOURCE)
      return answer
    },
    startTranscriptionServer: (_, model) =>
      operate(karvex(), 'Transcription server not supported', 'start transcription server', (service) =>
        service.startTranscriptionServer?.(model),
      ),
    stopTranscriptionServer: () =>
      operate(karvex(), 'Transcription server not supported', 'stop transcription server', (service) =>
        service.stopTranscriptionServer?.(),
      ),
    getTranscriptionServerUrl: () =>
      address(
        karvex(),
        'Transcription server not supported',
        'Transcription server not running',
        (service) => service.getTranscriptionServerUrl,
      ),
    startSpeechServer: (_, model) =>
      operate(karvex(), 'Speech server not supported', 'start speech server', (service) =>
        service.startSpeechServer?.(model),
      ),
    stopSpeechServer: () =>
      operate(karvex(), 'Speech server not supported', 'stop speech server', (service) => service.stopSpeechServer?.()),
    getSpeechServerUrl: () =>
      address(
        karvex(),
        'Speech server not supported',
        'Speech server not running',
        (service) => service.getSpeechServerUrl,
      ),
    stopKsrvChatServers: () =>
      operate(karvex(), 'Chat servers not supported', 'stop KSRV chat servers', (service) =>
        service.stopChatServers?.(),
      ),
    getKsrvImageServerUrl: () =>
      address(
        karvex(),
        'Image server not supported',
        'Image server not running',
        (service) => service.getImageServerUrl,
      ),
    ensureKsrvImageReady: async (_, name, model, keepModelsLoaded, resolution) => {
      const service = find(name)
      const started = await operate(
        service,
        'Image server not supported by this backend',
        'ensure KSRV image readiness',
        (host) => host.startImageServer?.(model, keepModelsLoaded, resolution),
      )
      if (!started.success) return started
      return address(service, '', 'Image server started but URL not available', (host) => host.getImageServerUrl)
    },
    synthesizeSpeech: async (_, request) => {
      try {
        return await synthesizeSpeech(request)
      } catch (error) {
        log.error(`Failed to synthesize speech: ${ipcErrorText(error)}`, SOURCE)
        return ipcFail(error)
      }
    },
  }
}

async function synthesizeSpeech({
  baseURL,
  model,
  input,
  voice,
  apiKey,
  format,
}: SpeechSynthesisRequest): Promise<IpcOkWith<{ dataBase64: string; mediaType: string }>> {
  const response = await fetchRemote(`${baseURL.replace(/\/$/, '')}/audio/speech`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify({ model, input, response_format: format || 'wav', ...(voice && { voice }) }),
  })
  if (!response.ok) {
    const words = await response.text().catch(() => '')
    return ipcFail(`Speech synthesis failed (${response.status}): ${failureTextOf(words) ?? words}`)
  }
  const mediaType = response.headers.get('content-type')?.split(';')[0]!.trim() || 'audio/wav'
  return { success: true, dataBase64: Buffer.from(await response.arrayBuffer()).toString('base64'), mediaType }
}
