/**
 * The one warning dialog, for whoever needs a yes or no. Every request ends exactly once; one that is replaced by another
 * ends as cancelled, so nobody waits for an answer that can't come any more.
 */
import { computed, shallowRef } from 'vue'

interface WarningRequest {
  /** Markdown. */
  message: string
  /** Offers a box to not show the warning again. */
  dontShowAgainKey?: string
  confirmLabel?: string
  cancelLabel?: string
}

interface OpenWarning extends WarningRequest {
  confirm(dontShowAgain: boolean): void
  cancel(): void
}

export function useWarningDialog() {
  const warning = shallowRef<OpenWarning | null>(null)

  function show(request: OpenWarning): void {
    const replaced = warning.value
    warning.value = request
    replaced?.cancel()
  }

  /** Closes the dialog before anything follows from the answer, since that may be the next warning. */
  function answerWarning(confirmed: boolean, dontShowAgain = false): void {
    const answered = warning.value
    warning.value = null
    if (confirmed) answered?.confirm(dontShowAgain)
    else answered?.cancel()
  }

  /** `onConfirm` learns whether the box was ticked, when there is one. */
  function showWarningDialog(
    message: string,
    onConfirm: (dontShowAgain?: boolean) => void,
    { dontShowAgainKey, onCancel }: { dontShowAgainKey?: string; onCancel?: () => void } = {},
  ): void {
    show({
      message,
      dontShowAgainKey,
      confirm: (dontShowAgain) => (dontShowAgainKey ? onConfirm(dontShowAgain) : onConfirm()),
      cancel: () => onCancel?.(),
    })
  }

  function requestConfirmation(
    message: string,
    labels: Pick<WarningRequest, 'confirmLabel' | 'cancelLabel'> = {},
  ): Promise<boolean> {
    return new Promise((resolve) => {
      show({ ...labels, message, confirm: () => resolve(true), cancel: () => resolve(false) })
    })
  }

  return {
    warning: computed<WarningRequest | null>(() => warning.value),
    warningDialogVisible: computed(() => warning.value !== null),
    showWarningDialog,
    requestConfirmation,
    answerWarning,
    closeWarningDialog: () => answerWarning(false),
  }
}
