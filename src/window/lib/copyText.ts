/*
 * Copying and its feedback go together here: a failure is logged and not thrown, so callers
 * needn't catch.
 */
import { toast } from '../store/toast.ts'
import { t } from './texts.ts'

export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    toast.success(t('COM_COPY_SUCCESS_TIP'))
  } catch (error) {
    console.error('[clipboard] The text could not be copied:', error)
  }
}
