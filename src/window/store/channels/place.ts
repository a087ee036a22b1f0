/** Where something is said: a channel, and the message that is being answered there. */
import { isAppError } from '../../../common/lib/appErrors.ts'
import { codedTextOf } from '../../../common/lib/codedTextOf.ts'
import type { ChannelAdapter, ChannelSendResult, InboundMeta } from '../../lib/channels/adapter.ts'
import { explain } from '../../lib/codedTexts.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'

export interface Place {
  adapter: ChannelAdapter
  meta?: InboundMeta
}

/** One of the Home Agent's own small HTML texts; what comes from elsewhere stands in it escaped. */
export function reply({ adapter, meta }: Place, snippet: string): Promise<ChannelSendResult> {
  return adapter.reply(adapter.formatRichSnippet(snippet), meta)
}

/** The same beside what is just being written there, which a reply would end. */
export function tell({ adapter, meta }: Place, snippet: string): Promise<ChannelSendResult> {
  return adapter.post(adapter.formatRichSnippet(snippet), meta)
}

export function replyMarkdown({ adapter, meta }: Place, markdown: string): Promise<ChannelSendResult> {
  return adapter.reply(adapter.formatMarkdown(markdown), meta)
}

export function relayTurnError(place: Place, failure: unknown): Promise<ChannelSendResult> {
  const [text, cause] = isAppError(failure) ? [failure.userMessage, failure.cause] : [explain(failure), failure]
  const isFull = ['answer/too-long', 'answer/too-long-there'].includes(codedTextOf(cause)?.code ?? '')
  return reply(place, `⚠️ ${escapeHtml(text)}${isFull ? howToStartAnew() : ''}`)
}

/** All channels speak in one thread, until somebody begins another. */
export const howToStartAnew = () => `\n<code>/new</code> — ${t('CHANNEL_HELP_NEW')}`

/** Shows that something is done there for as long as the work lasts, or until it says otherwise. */
export async function whileTyping<Result>(
  { adapter, meta }: Place,
  work: (stopTyping: () => void) => Promise<Result>,
  action = 'typing',
): Promise<Result> {
  const stop = adapter.startTypingHeartbeat(action, meta)
  let isOver = false
  const stopOnce = () => {
    if (!isOver) stop()
    isOver = true
  }
  try {
    return await work(stopOnce)
  } finally {
    stopOnce()
  }
}

/** Reports a failure of which no channel hears. */
export function reportSilently(technicalMessage: string, error: unknown): void {
  useErrors().report(error, { surface: 'silent', technicalMessage })
}
