import { t } from '../../lib/texts.ts'
import { useDialogStore } from '../dialog.ts'

/** Nobody can say again what he said. */
export function mayDiscard(): Promise<boolean> {
  return useDialogStore().requestConfirmation(t('SPEECH_UNWRITTEN_DISCARD_QUESTION'), {
    confirmLabel: t('COM_DELETE'),
  })
}
