/** What the channels use of speech and of media runs. */
import { base64ToBytes } from '../../../common/lib/base64.ts'
import { markdownToSpeechText } from '../../../common/lib/speech/speechText.ts'
import type { RemoteSpeechOptions } from '../../lib/channels/remoteSpeech.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useBackendServices } from '../backendServices.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../chat/conversations.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useArtifactRuns } from '../media/artifactRuns.ts'
import { runArtifact, useImageGenerationPresets } from '../media/imageGeneration.ts'
import { artifactKindForMedia } from '../media/runArtifact.ts'
import { requestDownloadConsent } from '../models/consent.ts'
import { answerDownloadKey } from '../models/prompts/ports.ts'
import { NO_TRANSCRIPTION_ENDPOINT, useSpeechIO } from '../speech/speechIO.ts'
import type { MediaRunner } from './imageRequests.ts'
import type { RenderThumbnail } from './mediaDelivery.ts'
import { reportSilently } from './place.ts'
import type { RemoteTurns } from './remoteTurns.ts'

export const renderThumbnail: RenderThumbnail = async (url) => {
  const models3d = await whenThere('models3d')
  return models3d.render3dThumbnail(url)
}

/** Nothing without ComfyUI: else somebody could agree to large downloads first, and hear of it then. */
export async function mediaRunner(): Promise<MediaRunner | undefined> {
  // Stands before the wait, so a caller without a set-up service gets its answer without the panel
  // being needed. A service that hasn't been reported yet counts as not set up.
  if (!useBackendServices().find('comfyui-backend')?.isSetUp) return undefined
  // It reads its settings before it can run anything.
  await whenThere('imagePanel')
  const panel = useImageGenerationPresets()
  const runs = useArtifactRuns()
  return {
    // The media type goes on as the artifact kind; everything else in the request passes through
    // unchanged.
    run: ({ mediaType, ...request }, context) =>
      runArtifact({ ...request, kind: artifactKindForMedia(mediaType, false), mode: 'imageGen' }, context),
    // Only the run's phase belongs to this id; state and step text are the panel's, whichever run
    // it is showing. So the queued check has to come first, or a waiting picture would be given
    // the progress of the run ahead of it. An id without a run counts as queued.
    phase(runId) {
      const { phase = 'queued' } = runs.state.runs.get(runId) ?? {}
      return phase === 'queued' ? { state: 'no_start' } : { state: panel.currentState, step: panel.stepText }
    },
  }
}

export function speechOptions(turns: RemoteTurns): RemoteSpeechOptions {
  const speech = useSpeechIO()
  return {
    transcription: {
      ready: speech.readyTranscriptionUnattended,
      // Only the text of the result is passed on. A failure rejects to the caller, who can sort it
      // with isNoEndpoint.
      async transcribe({ mime, data_base64: content }) {
        return (await speech.transcribe(new Blob([base64ToBytes(content)], { type: mime }))).text
      },
      // The error is recognized by its exact message, so wrapping it in another text on the way
      // would hide it from this check.
      isNoEndpoint: (error) => error instanceof Error && error.message === NO_TRANSCRIPTION_ENDPOINT,
      // A function, so that availability is read at each call and not frozen when the options are
      // built.
      installed: () => speech.transcriptionAvailable,
      missing: speech.missingTranscriptionModels,
      // Passes no conversation key, unlike answerDownload below, which ties its request to the
      // session.
      download: (models) => requestDownloadConsent(models),
    },
    synthesis: {
      // Looked up at each call, so a change of the setting counts from the next answer on.
      allowed: () => useTextInference().speakRepliesAllowed(HOME_AGENT_CHAT_PRESET_NAME),
      speakable: markdownToSpeechText,
      synthesize: (text) => speech.synthesizeClipUnattended({ text }),
      missing: speech.synthesisModelMissing,
      // Asks in the channel that the answer goes to.
      install: (adapter, meta) => turns.within({ adapter, meta }, speech.installSynthesisModel),
    },
    answerDownload: (models, sessionId) =>
      requestDownloadConsent(models, { conversationKey: answerDownloadKey(sessionId) }),
    log: reportSilently,
  }
}
