import { t } from '../texts.ts'

/** The status by which the application's own services tell a damaged model. */
export const DAMAGED = 422

export class Unreachable extends Error {}

/** The browser only says "Failed to fetch" of a server that isn't there, or ended over the request. */
export async function reach(server: string, answer: Promise<Response>): Promise<Response> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof TypeError)) throw error
    throw new Unreachable(t('SPEECH_NO_ANSWER', { server }), { cause: error })
  }
}
