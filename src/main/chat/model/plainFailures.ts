/** For a client that knows one form of failure: what a server says, in that form and without the user's key. */
import { failureTextOf } from '../../../common/lib/failureText.ts'
import type { ChatModelConfig } from '../../../common/types/chat.ts'
import type { ChatModelOptions, ChatModels } from './chatModels.ts'

/** Failures have to be read whole anyway, so their length is bounded where they come in. */
export function createPlainModelFetch({ createModelFetch, withoutKey }: ChatModels) {
  return (
    config: ChatModelConfig,
    options: Pick<ChatModelOptions, 'conversationKey' | 'needsTools' | 'onFailure'> = {},
  ): ReturnType<typeof createModelFetch> => {
    const send = createModelFetch(config, options)
    return async (request) => {
      const response = await send(request)
      if (response.ok) return response
      const body = await response.text()
      const message = await withoutKey(failureTextOf(body) ?? body, config)
      const retry = response.headers.get('x-should-retry')
      return Response.json(
        { error: { message: message || response.statusText } },
        { status: response.status, ...(retry && { headers: { 'x-should-retry': retry } }) },
      )
    }
  }
}
