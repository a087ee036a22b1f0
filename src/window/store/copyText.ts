/*
 * Writes a text to the clipboard and tells the user the outcome; a refusal is logged and shown,
 * not thrown to the caller.
 */
import { t, type MessageKey } from '../lib/texts.ts'
import { toast } from './toast.ts'

export async function copyText(
  text: string,
  tellCopied: () => unknown = () => toast.success(t('COM_COPY_SUCCESS_TIP')),
  failure: MessageKey = 'COM_COPY_FAILED',
): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    tellCopied()
  } catch (error) {
    console.error('[clipboard] The text could not be copied:', error)
    toast.error(t(failure))
  }
}
