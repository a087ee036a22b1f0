/** What an agent is doing right now, in a few words, read from the newest part of its message. */
import { toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { textOf } from '../../../common/lib/textOf.ts'
import { t, type MessageKey } from '../texts.ts'
import { isReasoningPart, isUnfinishedCall } from './transcriptParts.ts'

const LONGEST_VALUE = 48

const SIMPLE_LABELS: Record<string, MessageKey> = {
  ls: 'AGENT_DOING_LIST',
  list_console_messages: 'AGENT_DOING_READ_CONSOLE',
  list_pages: 'AGENT_DOING_LIST_PAGES',
  take_screenshot: 'AGENT_DOING_SCREENSHOT',
  take_snapshot: 'AGENT_DOING_SNAPSHOT',
  evaluate_script: 'AGENT_DOING_SCRIPT',
  generateImage: 'AGENT_DOING_CREATE_IMAGE',
  editImage: 'AGENT_DOING_EDIT_IMAGE',
  media: 'AGENT_DOING_CREATE_MEDIA',
}

function toolActionLabel(tool: string, input?: Record<string, unknown>): string {
  const value = (field: string) => shorten(textOf(input?.[field]) ?? '')
  // The agent's own tools say `path`; others, and older sessions, `file_path`.
  const path = value('file_path') || value('path')
  switch (tool) {
    case 'read':
      return t('AGENT_DOING_READ', { path })
    case 'edit':
      return t('AGENT_DOING_EDIT', { path })
    case 'write':
      return t('AGENT_DOING_WRITE', { path })
    case 'bash':
      // The call itself stands above, with the command.
      return t('AGENT_DOING_COMMAND')
    case 'navigate_page':
      return value('url') ? t('AGENT_DOING_OPEN_PAGE', { url: value('url') }) : t('AGENT_DOING_NAVIGATE')
    default:
      return Object.hasOwn(SIMPLE_LABELS, tool) ? t(SIMPLE_LABELS[tool]!) : t('AGENT_DOING_TOOL', { tool })
  }
}

/** Of a picture only that it is being made: its own card counts the steps, and nobody wants to hear each of them. */
export function busyLabelOf(parts: readonly unknown[]): string {
  const last = parts.at(-1)
  if (!isRecord(last)) return t('AGENT_BUSY')
  if (isReasoningPart(last) && last.state !== 'done') return t('AGENT_BUSY_THINKING')
  if (last.type === 'text' && last.state === 'streaming') return t('AGENT_BUSY_WRITING')
  const tool = toolPartNameOf(last)
  if (tool === undefined) return t('AGENT_BUSY')
  // The model is deciding what comes next.
  if (!isUnfinishedCall(last)) return t('AGENT_BUSY_THINKING')
  const input = Object.entries(isRecord(last.input) ? last.input : {})
  // A screen reader would say each letter of the field that is being written.
  if (last.state === 'input-streaming') input.pop()
  return toolActionLabel(tool, Object.fromEntries(input))
}

function shorten(text: string): string {
  return text.length > LONGEST_VALUE ? `${text.slice(0, LONGEST_VALUE)}…` : text
}
