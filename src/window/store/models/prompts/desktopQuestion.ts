import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { useDialogStore, type DownloadDialogOptions } from '../../dialog.ts'
import { whenSessionInView } from './ports.ts'

interface DesktopQuestion {
  /** The models that the user accepted and may have; rejects with the reason of the dialog's end. */
  done: Promise<DownloadModelParam[]>
  wasShown(): boolean
  /** Takes the question back, also before it is shown. */
  dismiss(): void
}

/** Asks in the download dialog, as soon as the session that needs the models is on screen. */
export function askOnDesktop(
  models: DownloadModelParam[],
  options: DownloadDialogOptions,
  session?: string,
): DesktopQuestion {
  let isDismissed = false
  let request: { dismiss(): void } | undefined

  async function ask(): Promise<DownloadModelParam[]> {
    await whenSessionInView(session)
    return new Promise((resolve, reject) => {
      if (!isDismissed) {
        request = useDialogStore().showDownloadDialog(models, (accepted = models) => resolve(accepted), reject, options)
      }
    })
  }

  return {
    done: ask(),
    wasShown: () => request !== undefined,
    dismiss() {
      isDismissed = true
      request?.dismiss()
    },
  }
}
