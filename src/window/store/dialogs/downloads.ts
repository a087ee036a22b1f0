/** Requests for the download dialog. They are shown one after another; none replaces another. */
import { computed, ref } from 'vue'
import { createCancellation } from '../../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ModelDownloadWaiter } from '../models/downloads/queue.ts'

export type DownloadDialogOptions =
  /** Confirm closes the dialog and hands the accepted models back to the asker. */
  | { mode: 'ask'; alreadyDownloading?: DownloadModelParam[] }
  /** The dialog runs the download itself. */
  | {
      mode: 'progress'
      group: string
      /** The group's wait; without one the dialog begins it when it is shown. */
      waiter?: ModelDownloadWaiter
      /** Every model is being downloaded already: the dialog starts with the progress. */
      joined?: boolean
      alreadyDownloading?: DownloadModelParam[]
      onConfirm?: () => void
    }

export interface DownloadDialogRequest {
  id: number
  list: DownloadModelParam[]
  options: DownloadDialogOptions
  onSuccess?: (accepted?: DownloadModelParam[]) => void
  onFailure?: (reason: unknown) => void
  settled: boolean
  /** A failure that the user may still resume from; it counts once the dialog is closed. */
  pendingFailure?: { reason: unknown }
}

export function useDownloadDialog() {
  const requests = ref<DownloadDialogRequest[]>([])
  const currentDownloadRequest = computed(() => requests.value.at(0))
  let lastId = 0

  /** Shows the request once those before it are gone. */
  function showDownloadDialog(
    list: DownloadModelParam[],
    onSuccess?: DownloadDialogRequest['onSuccess'],
    onFailure?: DownloadDialogRequest['onFailure'],
    options?: DownloadDialogOptions,
  ): { dismiss(): void } {
    const id = (lastId += 1)
    requests.value.push({
      id,
      list,
      onSuccess,
      onFailure,
      settled: false,
      options: options ?? { mode: 'progress', group: `download-dialog:${id}` },
    })
    return {
      /** Withdraws the request without calling back. */
      dismiss: () => {
        if (requests.value.some((request) => request.id === id && !request.settled)) remove(id)
      },
    }
  }

  function remove(id: number): void {
    requests.value = requests.value.filter((request) => request.id !== id)
  }

  /** The shown request, if it still waits for its outcome. */
  function openRequest(): DownloadDialogRequest | undefined {
    const request = currentDownloadRequest.value
    return request?.settled ? undefined : request
  }

  function downloadConfirmed(accepted: DownloadModelParam[]): void {
    const request = openRequest()
    if (request?.options.mode === 'progress') request.options.onConfirm?.()
    else if (request) succeed(request, accepted)
  }

  function succeed(request: DownloadDialogRequest, accepted?: DownloadModelParam[]): void {
    request.settled = true
    // A call that asks for the next download finds this one gone.
    remove(request.id)
    request.onSuccess?.(accepted)
  }

  function downloadCompleted(): void {
    const request = openRequest()
    if (request) succeed(request)
    else closeDownloadDialog()
  }

  /** The request stays, so that its dialog can show what went wrong. */
  function downloadFailed(reason: unknown): void {
    const request = openRequest()
    if (!request) return
    request.settled = true
    delete request.pendingFailure
    request.onFailure?.(reason)
  }

  function downloadFailedResumable(reason: unknown): void {
    const request = openRequest()
    if (request) request.pendingFailure = { reason }
  }

  function closeDownloadDialog(): void {
    const request = currentDownloadRequest.value
    if (!request) return
    const { reason } = request.pendingFailure ?? {
      reason: createCancellation({ technicalMessage: 'Download dialog closed' }),
    }
    downloadFailed(reason)
    remove(request.id)
  }

  return {
    currentDownloadRequest,
    downloadList: computed(() => currentDownloadRequest.value?.list ?? []),
    downloadDialogVisible: computed(() => requests.value.length > 0),
    showDownloadDialog,
    downloadConfirmed,
    downloadCompleted,
    downloadFailed,
    downloadFailedResumable,
    closeDownloadDialog,
  }
}
