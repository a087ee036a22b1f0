/** What a provider answers when it is asked for its models: the list, or why there is none. Loaded with the first question. */
import { createAppError } from '../../../common/lib/appErrors.ts'
import { HYBRID_CLOUD_NAME, openAiApiBase } from '../../../common/lib/chat/openAiApi.ts'
import { failureTextOf } from '../../../common/lib/failureText.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { CloudModelListFailure } from '../../../common/types/rows.ts'
import { say } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import type { CloudModelCapabilities, CloudProvider } from '../chat/cloudProviders.ts'
import { canChat, parseModelCapabilities } from './modelCapabilities.ts'

/**
 * The most characters of a provider's answer that the user's message quotes; the technical message
 * keeps the whole body.
 */
const SHOWN_ANSWER = 300

/**
 * Entries that are no records go first, because canChat and the parser read fields from them.
 */
export function readModelList(entries: unknown[]): Pick<CloudProvider, 'models' | 'modelCapabilities'> {
  // A missing id becomes an empty name, which the last filter drops; without the fallback, String
  // would list a model called 'undefined'.
  const described = entries
    .filter(isRecord)
    .filter(canChat)
    .map((entry): [string, CloudModelCapabilities] => [String(entry.id ?? ''), parseModelCapabilities(entry)])
    .filter(([name]) => name !== '')
  // A name that occurs twice stays twice in the list, while its later entry supplies the
  // capabilities.
  return { models: described.map(([name]) => name), modelCapabilities: Object.fromEntries(described) }
}

/** The provider refused, answered something else than a list, or didn't answer. */
export function describeFailure(
  { error, coded, status, body }: CloudModelListFailure,
  context: { providerId: string; upstream: string },
) {
  const request = `GET ${openAiApiBase(context.upstream)}/models`
  const common = { category: 'inference', surface: 'inline' } as const
  // The status is asked first because a refusal can carry a body too: a 401 with a text is
  // reported as an HTTP error, not as bad JSON.
  if (status !== undefined) {
    // The text is trimmed before it is cut, so blanks at the front don't use up the 300
    // characters. An empty reason leaves out the dash as well.
    const reason = (failureTextOf(body ?? '') ?? body)?.trim().slice(0, SHOWN_ANSWER)
    return createAppError({
      ...common,
      code: 'cloud/fetch-models-http-error',
      context: { ...context, status },
      userMessage: t('CLOUD_FETCH_HTTP_ERROR', { status }) + (reason ? ` — ${reason}` : ''),
      technicalMessage: `${request} -> ${status}: ${body ?? ''}`,
    })
  }
  // A body without a status means that an answer came but couldn't be parsed. An empty string
  // counts as a body here.
  if (body !== undefined) {
    return createAppError({
      ...common,
      code: 'cloud/fetch-models-bad-json',
      context,
      userMessage: t('CLOUD_FETCH_BAD_ANSWER'),
      technicalMessage: `${request} returned unparseable JSON: ${error}`,
    })
  }
  // A refused address has no better reason than the text itself.
  const reason = coded && coded.code !== 'server/address-refused' ? ` — ${say(coded, error)}` : ''
  return createAppError({
    ...common,
    code: 'cloud/fetch-models-unreachable',
    context,
    userMessage: t('CLOUD_FETCH_UNREACHABLE', { name: HYBRID_CLOUD_NAME }) + reason,
    technicalMessage: `${request} failed: ${error}`,
  })
}
