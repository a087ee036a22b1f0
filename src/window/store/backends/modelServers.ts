/**
 * Calls that make a backend ready for a model, or start and stop the model server's speech helpers. The main process
 * answers failures as records; here they become errors, as their callers await them.
 */
import type { IpcFail } from '../../../common/types/rows.ts'

export const speechServers = {
  startTranscriptionServer: (model: string) =>
    demand(() => hostApi.startTranscriptionServer(model), 'Failed to start transcription server'),
  stopTranscriptionServer: () => demand(() => hostApi.stopTranscriptionServer(), 'Failed to stop transcription server'),
  startSpeechServer: (model: string) => demand(() => hostApi.startSpeechServer(model), 'Failed to start speech server'),
  stopSpeechServer: () => demand(() => hostApi.stopSpeechServer(), 'Failed to stop speech server'),
  getTranscriptionServerUrl: () => urlOrNull(() => hostApi.getTranscriptionServerUrl()),
  getSpeechServerUrl: () => urlOrNull(() => hostApi.getSpeechServerUrl()),
}

/** The answer, or an error with the main process's words. */
export async function demand<Answer extends { success: true }>(
  ask: () => Promise<Answer | IpcFail>,
  fallback: string,
): Promise<Answer> {
  const answer = await ask()
  if (!answer.success) throw new Error(answer.error || fallback)
  return answer
}

/** null: the server isn't there. */
async function urlOrNull(ask: () => Promise<{ success: true; url: string } | IpcFail>): Promise<string | null> {
  try {
    const answer = await ask()
    return answer.success ? answer.url || null : null
  } catch (error) {
    console.warn('The address of a speech server could not be read:', error)
    return null
  }
}
