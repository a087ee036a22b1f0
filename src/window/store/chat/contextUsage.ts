/** What the gauge of the context window says. Its host passes the figures; the gauge only draws this. */
import { compactCount } from '../../lib/counts.ts'
import { t } from '../../lib/texts.ts'

export interface ContextProps {
  /** What the context holds now. */
  usedTokens: number
  /** The window in force; 0: unknown. */
  maxTokens: number
  /** The largest that the model supports. */
  maxContextSize?: number
  /** The server chooses the window when it runs. */
  dynamicContext?: boolean
  /** An agent has shortened its context and not called its model since. */
  usedTokensUnknown?: boolean
  /** What the last model call has used. */
  usage?: { inputTokens?: number; outputTokens?: number }
}

interface ContextRow {
  label: string
  value: string
}

interface ContextUsage {
  /** 0 to 1. */
  share: number
  text: string
  /** The accessible name. */
  name: string
  rows: ContextRow[]
  /** A sentence below the rows. */
  note?: string
}

const UNKNOWN = '—'

export function contextUsage({
  usedTokens,
  maxTokens,
  maxContextSize,
  dynamicContext,
  usedTokensUnknown,
  usage,
}: ContextProps): ContextUsage {
  const used = usedTokensUnknown ? UNKNOWN : compactCount(usedTokens)
  const row = (label: string, count: number | undefined) =>
    count === undefined ? [] : [{ label, value: compactCount(count) }]
  // A window as large as the model's isn't named twice.
  const configured = dynamicContext
    ? [{ label: t('CONTEXT_CONFIGURED'), value: t('CONTEXT_DYNAMIC') }]
    : row(t('CONTEXT_CONFIGURED'), maxTokens === maxContextSize ? undefined : maxTokens)
  return {
    share: maxTokens > 0 ? Math.min(1, Math.max(0, usedTokens / maxTokens)) : 0,
    text: maxTokens > 0 ? `${used}/${compactCount(maxTokens)}` : UNKNOWN,
    name: t('CONTEXT_USAGE_LABEL', { used, max: compactCount(maxTokens) }),
    rows: [
      ...row(t('CONTEXT_MAX'), maxContextSize),
      ...configured,
      { label: t('CONTEXT_USED'), value: used },
      ...row(t('CONTEXT_INPUT'), usage?.inputTokens),
      ...row(t('CONTEXT_OUTPUT'), usage?.outputTokens),
    ],
    note: dynamicContext ? t('CONTEXT_DYNAMIC_HINT') : undefined,
  }
}
