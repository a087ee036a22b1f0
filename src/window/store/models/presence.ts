/** Whether models are on the hub and on this computer, as the model service finds. Part of the models store. */
import { codedTextOf, type CodedText } from '../../../common/lib/codedTextOf.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { HUB_HOST } from '../../lib/models/hub.ts'
import { useBackendServices } from '../backendServices.ts'
import { bearer, getFromAiBackend, postToAiBackend, readMember } from './aiBackend.ts'

/**
 * Names a model without its folder, which getModelPath adds when a request is built.
 */
export type ModelReference = Omit<DownloadModelParam, 'model_path'>
export type CheckedModel = DownloadModelParam & { already_loaded: boolean }

type GetModelPath = (type: string, backend: DownloadModelParam['backend']) => string

/**
 * hubToken is a function so that each check uses the token in force at that moment; it gives
 * undefined when there is no usable one.
 */
export function setUpPresence(
  getModelPath: GetModelPath,
  hubToken: () => string | undefined,
  listDownloaded: () => Promise<readonly { name: string }[]>,
) {
  /** Fails when the hub can't be reached, which doesn't mean that the repository is missing. */
  async function checkIfHuggingFaceUrlExists(repoId: string): Promise<boolean> {
    // The slash in an id has to be escaped: own/chat is sent as own%2Fchat.
    const response = await getFromAiBackend(`/api/checkHFRepoExists?repo_id=${encodeURIComponent(repoId)}`, {
      headers: bearer(hubToken()),
    })
    if (response.status === 503) {
      // A body that isn't JSON must not hide the 503. The answer's message ends the text in
      // brackets, as in (timed out); without one it is (read timeout).
      const answer: unknown = await response.json().catch(() => undefined)
      const detail = isRecord(answer) && typeof answer.message === 'string' ? answer.message : 'read timeout'
      const message =
        `Could not reach Hugging Face to verify ${repoId}. ` +
        `Check the machine's network/proxy connectivity to ${HUB_HOST} and try again. (${detail})`
      const unreachable: CodedText = { code: 'server/unreachable', values: { server: 'Hugging Face', reason: detail } }
      // A coded text in the answer wins over the general one made here.
      throw Object.assign(new Error(message), { coded: codedTextOf(answer) ?? unreachable })
    }
    return (await readMember(response, 'exists')) === true
  }

  /** One answer for each model, in their order; each can be handed on as a download request. */
  async function checkModelAlreadyLoaded(models: ModelReference[]): Promise<CheckedModel[]> {
    const requests = models.map((model) => ({ ...model, model_path: getModelPath(model.type, model.backend) }))
    const checked = await readMember(await postToAiBackend('/api/checkModelAlreadyLoaded', { data: requests }), 'data')
    if (!Array.isArray(checked)) throw new Error('The model check gave no list')
    // Answers belong to requests by position, not by name. Two answers to three requests give two
    // results.
    return requests
      .slice(0, checked.length)
      .map((request, index) => ({ ...request, already_loaded: isLoaded(checked[index]) }))
  }

  /**
   * What lies on disk can be chatted with also while the model service still starts or doesn't answer: then its names have
   * to do.
   */
  async function checkForChat(wanted: ModelReference[]): Promise<CheckedModel[]> {
    // A service without an entry counts as not running too. If a name is not on disk, the service
    // is asked after all, and its failure then reaches the caller.
    if (useBackendServices().find('ai-backend')?.status !== 'running') {
      return (await findByName(wanted)) ?? checkModelAlreadyLoaded(wanted)
    }
    try {
      // The await is needed: without it a rejection would pass by the catch.
      return await checkModelAlreadyLoaded(wanted)
    } catch (failure) {
      const found = await findByName(wanted)
      // The caller gets the service's own failure, not the fact that a name wasn't found.
      if (!found) throw failure
      return found
    }
  }

  async function findByName(wanted: ModelReference[]): Promise<CheckedModel[] | undefined> {
    const onDisk = new Set((await listDownloaded()).map(({ name }) => name))
    // All or nothing: one name that isn't on disk leaves the whole question open. An empty request
    // gives an empty list.
    if (wanted.some(({ repo_id: name }) => !onDisk.has(name))) return undefined
    return wanted.map((model) => ({
      ...model,
      model_path: getModelPath(model.type, model.backend),
      already_loaded: true,
    }))
  }

  async function isOnDisk(request: ModelReference): Promise<boolean> {
    // An empty list of answers counts as not there.
    return (await checkModelAlreadyLoaded([request]))[0]?.already_loaded === true
  }

  const speechModel =
    (type: 'STT' | 'TTS') =>
    (repoId: string): ModelReference => ({ repo_id: repoId, type, backend: 'karvex' })
  const [transcription, speech] = [speechModel('STT'), speechModel('TTS')]

  async function missing(request: ModelReference): Promise<DownloadModelParam[]> {
    // Gives a list of none or one, so that the results for several models can be joined with flat.
    return (await isOnDisk(request)) ? [] : [{ ...request, model_path: getModelPath(request.type, request.backend) }]
  }

  return {
    checkIfHuggingFaceUrlExists,
    checkModelAlreadyLoaded,
    checkForChat,
    checkTranscriptionModelExists: (repoId: string) => isOnDisk(transcription(repoId)),
    checkSpeechModelExists: (repoId: string) => isOnDisk(speech(repoId)),
    /** The Qwen3 speech models share the folder with the model server's. */
    checkQwenTtsModelExists: (repoId: string) => isOnDisk(speech(repoId)),
    getMissingTranscriptionModel: (repoId: string) => missing(transcription(repoId)),
    getMissingSpeechModel: (repoId: string) => missing(speech(repoId)),
    async getMissingQwenTtsModels(repoIds: string[]): Promise<DownloadModelParam[]> {
      const lists: DownloadModelParam[][] = []
      // One request after another, which keeps the order of repoIds; the first that fails rejects
      // the whole call.
      for (const repoId of repoIds) lists.push(await missing(speech(repoId)))
      return lists.flat()
    },
  }
}

function isLoaded(answer: unknown): boolean {
  // Only a plain true counts; an answer of another shape reads as not there.
  return isRecord(answer) && answer.already_loaded === true
}
