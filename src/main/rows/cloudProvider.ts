/** Cloud providers: their keys, which the window only edits (requests get them here), and what models they offer. */
import { openAiApiBase } from '../../common/lib/chat/openAiApi.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { cloudProviderRows } from '../../common/types/rows/cloudProvider.ts'
import { withoutKey, type CloudUpstreamRequest } from '../chat/model/cloudUpstream.ts'
import type { ProviderKeys } from '../chat/model/providerKeys.ts'
import { mutation } from '../kernel/wire/answers.ts'
import { ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'

/** The longest lists, of providers that sell everybody's models, have a few million letters. */
const LONGEST_ANSWER = 50_000_000
const LONGEST_WAIT_MS = 30_000

interface CloudProviderDeps extends ProviderKeys {
  fetchCloudUpstream(request: CloudUpstreamRequest): Promise<Response>
}

export function buildCloudProviderRegistry(deps: CloudProviderDeps): InvokeHandlers<typeof cloudProviderRows> {
  const { readCloudProviderKey: getKey, saveCloudProviderKey, deleteCloudProviderKey, fetchCloudUpstream } = deps
  return {
    'cloudProvider:saveKey': (_context, providerId, key, baseUrl) =>
      mutation(() => saveCloudProviderKey(providerId, key ?? '', baseUrl)),
    'cloudProvider:getKey': (_context, providerId, baseUrl) => getKey(providerId, baseUrl),
    'cloudProvider:deleteKey': async (_context, providerId) => {
      await deleteCloudProviderKey(providerId).catch((error) => log.warn(`A provider's key stayed: ${error}`, 'chat'))
      return { success: true }
    },
    // An answer with a status is the provider's refusal, one with a body alone no list, and one with neither no answer.
    'cloudProvider:listModels': async (_context, providerId, baseUrl, authStyle) => {
      const silence = AbortSignal.timeout(LONGEST_WAIT_MS)
      try {
        const response = await fetchCloudUpstream({
          providerId,
          baseUrl,
          url: `${openAiApiBase(baseUrl.replace(/\/+$/, ''))}/models`,
          getKey,
          ...keyForList(baseUrl, authStyle, silence),
        })
        const body = withoutKey(await readText(response), await getKey(providerId, baseUrl))
        if (!response.ok) return { success: false, error: `HTTP ${response.status}`, status: response.status, body }
        const data = readModelList(body)
        return data ? { success: true, data } : { success: false, error: 'invalid json', body }
      } catch (error) {
        return ipcFail(
          silence.aborted ? new Error("The provider doesn't answer. Check its address, or try again later.") : error,
        )
      }
    },
  }
}

/** Anthropic answers chats as others do, but lists its models only for those who ask in its own way. */
function keyForList(
  baseUrl: string,
  authStyle: string,
  signal: AbortSignal,
): Pick<CloudUpstreamRequest, 'authStyle' | 'init'> {
  return URL.parse(baseUrl)?.hostname === 'api.anthropic.com'
    ? { authStyle: 'x-api-key', init: { signal, headers: { 'anthropic-version': '2023-06-01' } } }
    : { authStyle, init: { signal } }
}

/** Of an answer that never ends only so much is taken: it would fill the memory. */
async function readText({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const piece of body ?? []) {
    text += decoder.decode(piece, { stream: true })
    if (text.length > LONGEST_ANSWER)
      throw new Error('The provider answered with far more than a list of models. Check its address.')
  }
  return text + decoder.decode()
}

function readModelList(body: string): Record<string, unknown>[] | undefined {
  try {
    const answer: unknown = JSON.parse(body)
    // Together AI answers the bare list.
    const list = isRecord(answer) ? answer.data : answer
    return Array.isArray(list) ? list : undefined
  } catch {
    return undefined
  }
}
