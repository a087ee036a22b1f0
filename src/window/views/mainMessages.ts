/** Shows what the main process has to say by itself: passing messages, and its log lines in this window's console. */
import { toast } from '../store/toast.ts'

const WARNING_MS = 10_000

/** Once in a page's life: these subscriptions can't be ended. */
export function showMainMessages(): void {
  hostApi.onShowToast(({ type, message }) => {
    if (type === 'warning') toast.warning(message, { duration: WARNING_MS })
    else if (type === 'error') toast.error(message)
    else if (type === 'success') toast.success(message)
    else toast.show(message)
  })
  hostApi.onDebugLog(({ level, source, message }) => {
    // The inference runtime writes its timings to the error output.
    if (level === 'error' && message.startsWith('onednn_verbose')) return
    const write = level === 'error' ? console.error : level === 'warn' ? console.warn : console.info
    write(`[${source}] ${message}`)
  })
}
