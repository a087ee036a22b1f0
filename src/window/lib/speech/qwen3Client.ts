/** The requests to the Qwen3 speech service. Every answer is a JSON envelope, a refusal too. */
import { z } from 'zod'
import { CodedError, codedTextOf, failure } from '../../../common/lib/codedTexts.ts'
import type { Qwen3TtsSynthesisMode } from '../../../common/lib/speech/qwen3Voices.ts'
import { mapServiceNameToDisplayName } from '../labels.ts'
import { qwen3TtsFetch } from '../loopbackFetch.ts'
import { t } from '../texts.ts'
import { followProgress, type OnProgress } from './followProgress.ts'
import { DAMAGED, reach } from './reach.ts'

/**
 * A model may be absent from the configuration; `isModelLoaded` then answers false for its mode.
 */
const ConfigSchema = z.object({
  customVoiceModel: z.string().optional(),
  voiceDesignModel: z.string().optional(),
  voiceCloneModel: z.string().optional(),
  status: z.object({ loadedModelIds: z.array(z.string()) }),
})
const ResultSchema = z.object({
  audioBase64: z.string(),
  sampleRate: z.number(),
  mediaType: z.string(),
  speaker: z.string(),
  language: z.string(),
  mode: z.enum(['custom_voice', 'voice_design', 'voice_clone']),
})
/**
 * `data` stays unknown here because the requests expect different shapes: `isModelLoaded` parses
 * it with `ConfigSchema`, `synthesize` with `ResultSchema`, and `load` doesn't read it.
 */
const EnvelopeSchema = z.object({ code: z.number(), data: z.unknown().optional(), message: z.string().optional() })

export type Qwen3TtsSynthesizeResult = z.infer<typeof ResultSchema>

/** What has no value stays out of the request. */
interface Qwen3TtsSynthesisBody {
  text: string
  language: string
  speaker: string
  mode: Qwen3TtsSynthesisMode
  instruct?: string
  seed?: number
  refAudioPath?: string
  refText?: string
}

export function createQwen3Client(
  findBaseUrl: () => string | undefined,
  modelOf: (mode: Qwen3TtsSynthesisMode) => string,
) {
  // Without a body this is a GET, with one a POST of JSON. A refusal in a plain envelope comes
  // back as `isFine: false`, so that each caller can word its own error; a coded one is thrown
  // here.
  async function ask(path: string, body?: unknown, signal?: AbortSignal) {
    const baseUrl = findBaseUrl()
    if (!baseUrl) throw new Error(t('SPEECH_TTS_NO_ADDRESS'))
    const options =
      body === undefined
        ? { signal }
        : { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body), signal }
    const response = await reach(
      mapServiceNameToDisplayName('qwen3-tts-backend'),
      qwen3TtsFetch(baseUrl + path, options),
    )
    const answer: unknown = await response.json()
    // Comes before the envelope is parsed, so that a coded refusal keeps its own text even if its
    // shape is another.
    const coded = codedTextOf(answer)
    if (coded) throw new CodedError(coded)
    const { code, data, message } = EnvelopeSchema.parse(answer)
    // Both must agree: status 200 with code 1 is a refusal, and so is status 500 with code 0.
    return { isFine: response.ok && code === 0, data, message, status: response.status }
  }

  return {
    /** Never fails. */
    async isModelLoaded(mode: Qwen3TtsSynthesisMode): Promise<boolean> {
      try {
        const { customVoiceModel, voiceDesignModel, voiceCloneModel, status } = ConfigSchema.parse(
          (await ask('/api/config')).data,
        )
        const id = { custom_voice: customVoiceModel, voice_design: voiceDesignModel, voice_clone: voiceCloneModel }[
          mode
        ]
        // A mode without a configured model counts as not loaded. So does one whose model is `a`
        // while the service lists only `b`.
        return id !== undefined && status.loadedModelIds.includes(id)
      } catch {
        return false
      }
    },

    async load(mode: Qwen3TtsSynthesisMode): Promise<void> {
      const { isFine, message, status } = await ask('/api/load', { mode })
      // Asked before `isFine`, since 422 isn't fine either and would end in the general message.
      if (status === DAMAGED) throw failure('model/damaged', { model: modelOf(mode) })
      if (!isFine) throw new Error(message || t('SPEECH_TTS_LOAD_FAILED', { status }))
    },

    /** A service that is asked no more goes on with the next. */
    async synthesize(
      body: Qwen3TtsSynthesisBody,
      signal?: AbortSignal,
      onProgress?: OnProgress,
    ): Promise<Qwen3TtsSynthesizeResult> {
      const run = crypto.randomUUID()
      const askForProgress = (path: string) => qwen3TtsFetch(findBaseUrl() + path)
      const stopAsking = onProgress && followProgress(askForProgress, run, onProgress)
      // The body carries the id that `followProgress` asks about, and only when somebody listens.
      // `finally` ends the asking on success, failure and abort alike; as `ask` is async, even a
      // missing address arrives there as a rejection.
      const answer = ask('/api/synthesize', { ...body, ...(onProgress && { run }) }, signal).finally(stopAsking)
      const { isFine, data, message, status } = await answer
      if (status === DAMAGED) throw failure('model/damaged', { model: modelOf(body.mode) })
      // Code 0 without data counts as failed too, and an empty message gives way to the general
      // text.
      if (!isFine || !data) throw new Error(message || t('SPEECH_TTS_FAILED_STATUS', { status }))
      return ResultSchema.parse(data)
    },
  }
}
