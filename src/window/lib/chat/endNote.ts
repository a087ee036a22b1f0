import type { ZmbxMetadata } from '../../../common/types/message.ts'
import { say } from '../codedTexts.ts'
import { t } from '../texts.ts'

/** Why an answer stops where it does, when the model hadn't come to its end. */
export function endNote(metadata: ZmbxMetadata | undefined, canRaiseContextSize: boolean): string | undefined {
  const { cutOff, failure } = metadata ?? {}
  if (failure) return t('ANSWER_BROKE_OFF', { reason: say(failure.coded, failure.text) })
  if (cutOff === 'context') return t(canRaiseContextSize ? 'ANSWER_CUT_CONTEXT' : 'ANSWER_CUT_CONTEXT_THERE')
  if (cutOff === 'filter') return t('ANSWER_CUT_FILTER')
  return cutOff && t('ANSWER_CUT_LENGTH', { maxTokens: t('ANSWER_MAX_TOKENS') })
}
