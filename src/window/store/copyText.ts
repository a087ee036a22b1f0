import { t } from '../lib/texts.ts'
import { toast } from './toast.ts'

export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    toast.success(t('COM_COPY_SUCCESS_TIP'))
  } catch (error) {
    console.error('[clipboard] The text could not be copied:', error)
    toast.error(t('COM_COPY_FAILED'))
  }
}
