/** The model server's speech helpers: started, stopped and found from the window. */
import type { IpcOkWith } from '../../../common/types/rows.ts'
import { demandSuccess } from '../../lib/answers.ts'

/**
 * Starting and stopping await the main process first, so a rejected call reaches the caller as it
 * is, and only an answer that arrived goes to the success check with its fallback text. The two
 * address readers don't reject; they give null.
 */
export const speechServers = {
  startTranscriptionServer: async (model: string) =>
    demandSuccess(await hostApi.startTranscriptionServer(model), 'Failed to start transcription server'),
  stopTranscriptionServer: async () =>
    demandSuccess(await hostApi.stopTranscriptionServer(), 'Failed to stop transcription server'),
  startSpeechServer: async (model: string) =>
    demandSuccess(await hostApi.startSpeechServer(model), 'Failed to start speech server'),
  stopSpeechServer: async () => demandSuccess(await hostApi.stopSpeechServer(), 'Failed to stop speech server'),
  getTranscriptionServerUrl: () => urlOrNull(() => hostApi.getTranscriptionServerUrl()),
  getSpeechServerUrl: () => urlOrNull(() => hostApi.getSpeechServerUrl()),
}

/** null: the server isn't there. */
async function urlOrNull(ask: () => Promise<IpcOkWith<{ url: string }>>): Promise<string | null> {
  try {
    const answer = await ask()
    // An answer without success becomes null with no warning, and an empty address counts as no
    // server too, so callers need to test for null alone.
    return answer.success ? answer.url || null : null
  } catch (error) {
    console.warn('The address of a speech server could not be read:', error)
    return null
  }
}
