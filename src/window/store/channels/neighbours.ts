/** What the channels use of speech and of media runs, as far as those are there. */
import type { RemoteSpeechOptions } from '../../lib/channels/remoteSpeech.ts'
import type { MediaRunner } from './imageRequests.ts'
import type { RenderThumbnail } from './mediaDelivery.ts'
import { reportSilently } from './place.ts'
import type { RemoteTurns } from './remoteTurns.ts'

export const renderThumbnail: RenderThumbnail = async () => {
  throw new Error('Nothing draws 3D models yet')
}

export const mediaRunner = (): MediaRunner | undefined => undefined

export function speechOptions(_turns: RemoteTurns): RemoteSpeechOptions {
  return {
    transcription: {
      ready: async () => {},
      transcribe: async () => '',
      isNoEndpoint: () => false,
      installed: () => false,
      missing: async () => [],
      download: async () => false,
    },
    synthesis: {
      allowed: () => false,
      speakable: (text) => text,
      synthesize: async () => undefined,
      missing: async () => false,
      install: async () => false,
    },
    answerDownload: async () => false,
    log: reportSilently,
  }
}
