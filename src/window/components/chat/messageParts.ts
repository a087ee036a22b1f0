/** How the parts of an answer become what the transcript shows: which merge into one card, and what is read out or copied. */
import { reasoningTimingOf } from '../../../common/lib/chat/reasoningTimings.ts'
import { isChatWebBrowseToolPart, toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { textOf } from '../../../common/lib/textOf.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { t } from '../../lib/texts.ts'
import { isToolCall, type ToolCall } from './toolCard.ts'
import type { WebBrowseEntry } from './webBrowse.ts'

/** None goes on where the next one may begin: a text full of beginnings would take minutes. */
const MEDIA_IMAGE = /!\[[^[\]]*\]\(zmbx-media:\/\/[^()]+\)/g

/** Media images show in their own card, so they are taken out of the text. */
export function stripZmbxMediaImages(text: string): string {
  // Asked first, since a long answer passes here with every word.
  return (text.includes('(zmbx-media://') ? text.replace(MEDIA_IMAGE, '') : text).trim()
}

/** What the message shows as text; copied and spoken is exactly that. */
export function getMessageTextForCopy({ parts }: ZmbxUiMessage): string {
  return joinTexts(parts.flatMap((part) => (part.type === 'text' ? [stripZmbxMediaImages(part.text)] : [])))
}

export function messageHasVisibleContent({ parts }: ZmbxUiMessage): boolean {
  return parts.some((part) =>
    part.type === 'text'
      ? stripZmbxMediaImages(part.text) !== ''
      : part.type === 'reasoning' || toolPartNameOf(part) !== undefined,
  )
}

export function isFirstReasoningPart({ parts }: ZmbxUiMessage, index: number): boolean {
  return index === parts.findIndex(({ type }) => type === 'reasoning')
}

/** Each step of a turn thinks anew; a reader wants to see it once. */
export function mergedReasoningText({ parts }: ZmbxUiMessage): string {
  return joinTexts(parts.flatMap((part) => (part.type === 'reasoning' ? [part.text.trim()] : [])))
}

export function reasoningStartedAtFor(message: ZmbxUiMessage): number | undefined {
  return reasoningTimes(message, 'startedAt').reduce<number | undefined>(
    (first, time) => Math.min(first ?? time, time),
    undefined,
  )
}

export function reasoningFinishedAtFor(message: ZmbxUiMessage): number | undefined {
  return reasoningTimes(message, 'finishedAt').reduce<number | undefined>(
    (last, time) => Math.max(last ?? time, time),
    undefined,
  )
}

export function isFirstWebBrowsePart({ parts }: ZmbxUiMessage, index: number): boolean {
  return index === parts.findIndex(isChatWebBrowseToolPart)
}

export function webBrowseEntriesFor({ parts }: ZmbxUiMessage): WebBrowseEntry[] {
  return parts.filter(isToolCall).filter(isChatWebBrowseToolPart).map(webBrowseEntry)
}

function webBrowseEntry(part: ToolCall): WebBrowseEntry {
  const input = toolInputRecord(part)
  const toolName = toolPartNameOf(part)
  const entry = {
    toolCallId: part.toolCallId,
    state: part.state as WebBrowseEntry['state'],
    errorText: part.state === 'output-error' ? part.errorText : undefined,
  }
  if (toolName === 'searchWeb') {
    return {
      ...entry,
      title: input.query ? t('CHAT_WEB_SEARCH_FOR', { query: String(input.query) }) : t('CHAT_WEB_SEARCH'),
      action: 'search',
    }
  }
  const page = part.state === 'output-available' && isRecord(part.output) ? part.output : {}
  return {
    ...entry,
    title: textOf(page.title),
    url: textOf(page.url),
    requestedUrl: toolName === 'browseWeb' ? textOf(input.url) : undefined,
    action: toolName === 'interactWithWebPage' ? textOf(input.action) : undefined,
  }
}

export function toolInputRecord({ input }: Pick<ToolCall, 'input'>): Record<string, unknown> {
  return isRecord(input) ? input : {}
}

function reasoningTimes({ parts }: ZmbxUiMessage, which: 'startedAt' | 'finishedAt'): number[] {
  return parts.flatMap((part) => (part.type === 'reasoning' ? [reasoningTimingOf(part)[which] ?? []].flat() : []))
}

function joinTexts(texts: string[]): string {
  return texts.filter(Boolean).join('\n\n')
}
