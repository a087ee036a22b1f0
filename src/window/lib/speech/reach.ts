import { t } from '../texts.ts'

/** The browser only says "Failed to fetch" of a server that isn't there, or ended over the request. */
export async function reach(server: string, answer: Promise<Response>): Promise<Response> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof TypeError)) throw error
    throw new Error(t('SPEECH_NO_ANSWER', { server }), { cause: error })
  }
}
