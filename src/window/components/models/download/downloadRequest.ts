/**
 * One request in the download dialog, from the question to its end. In ask mode the asker runs the download after a
 * yes; in progress mode it happens here: queued, followed, and tried again after a failure that can be resumed from.
 */
import { computed, onUnmounted, ref, shallowRef, watch } from 'vue'
import { createCancellation } from '../../../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { t } from '../../../lib/texts.ts'
import { useDialogStore, type DownloadDialogRequest } from '../../../store/dialog.ts'
import { useErrors } from '../../../store/errors.ts'
import { fetchModelMeta, type ModelDownloadError, type ModelMeta } from '../../../store/models/downloads/client.ts'
import { describeDownloadFailure } from '../../../store/models/downloads/describeDownloadFailure.ts'
import { EtaEstimator, parseHumanSize, sumHumanSizes } from '../../../store/models/downloads/figures.ts'
import { holdOpenDownloadQuestion, modelDownloads } from '../../../store/models/downloads/modelDownloads.ts'
import type { ModelDownloadWaiter } from '../../../store/models/downloads/queue.ts'
import { useModels } from '../../../store/models/models.ts'

export type DownloadRequest = ReturnType<typeof useDownloadRequest>

export function useDownloadRequest(request: DownloadDialogRequest) {
  const { id, list, options } = request
  const progressMode = options.mode === 'progress' ? options : undefined
  const alreadyDownloading = options.alreadyDownloading ?? []
  const dialogs = useDialogStore()
  const queue = modelDownloads()

  const view = ref<'confirmation' | 'progress' | 'failure'>('confirmation')
  const rows = shallowRef(
    list.map((model): ModelMeta => ({ ...model, size: '???', gated: false, accessGranted: false })),
  )
  const isLoading = ref(false)
  const failure = ref({ text: '', isResumable: false })
  /** What the yes was for: the user's here, or somebody else's that covers all. */
  let accepted: readonly DownloadModelParam[] = list
  let waiter: ModelDownloadWaiter | undefined
  let stopHolding = () => {}

  /** Those that the user may have, as they were asked for. */
  const accessible = computed(() =>
    rows.value
      .filter(({ accessGranted }) => accessGranted)
      .map(({ size: _size, gated: _gated, accessGranted: _granted, ...model }): DownloadModelParam => model),
  )
  /** A sum that leaves out a model could be gigabytes too small. */
  const total = computed(() => {
    const sizes = rows.value.map(({ size }) => size)
    return isLoading.value || sizes.some((size) => parseHumanSize(size) === undefined)
      ? undefined
      : sumHumanSizes(sizes)
  })

  const wait = computed(() => progressMode && queue.snapshot(progressMode.group))
  const eta = new EtaEstimator()
  const timeLeft = ref('')
  watch(
    () => wait.value?.progress,
    (progress) => {
      if (progress?.speed !== undefined) timeLeft.value = eta.updateAndEstimate(progress.percent)
    },
  )

  const isShown = () => dialogs.currentDownloadRequest?.id === id

  function end(reason: unknown): void {
    dialogs.downloadFailed(reason)
    dialogs.closeDownloadDialog()
  }

  async function lookUp(): Promise<void> {
    isLoading.value = true
    try {
      rows.value = await fetchModelMeta(list, useModels().hfToken)
    } catch (error) {
      if (!isShown() || view.value !== 'confirmation') return
      const text = explain(error)
      if (progressMode) {
        // Whoever asked for a turn shows it there; here nobody else would.
        useErrors().report(error, {
          code: 'model/lookup-failed',
          category: 'model',
          userMessage: t('MODEL_DOWNLOAD_LOOKUP_FAILED', { reason: text }),
        })
        end({ type: 'error', error: text })
      } else {
        // A chat whose model is missing would only complain about the hub.
        const models = list.map(({ repo_id: id }) => id).join(', ')
        end({ type: 'error', error: t('MODEL_DOWNLOAD_NOT_HERE', { models, reason: text }) })
      }
    } finally {
      isLoading.value = false
    }
  }

  async function follow(followed: ModelDownloadWaiter): Promise<void> {
    waiter = followed
    const outcome = await followed.settled
    if (!isShown() || waiter !== followed) return
    if (outcome.state === 'done') dialogs.downloadCompleted()
    else if (outcome.state === 'cancelled') end(createCancellation({ technicalMessage: 'Download cancelled' }))
    else showFailure(outcome.detail)
  }

  function showFailure(detail: ModelDownloadError | undefined): void {
    const text = describeDownloadFailure(detail)
    // Before the yes there is nothing of this request's to go on with.
    const isResumable = detail?.retryable === true && view.value === 'progress'
    failure.value = { text, isResumable }
    view.value = 'failure'
    if (isResumable) dialogs.downloadFailedResumable({ type: 'error', error: text })
    else dialogs.downloadFailed({ type: 'error', error: text })
  }

  /** Everything is on its way already. */
  function join(): void {
    view.value = 'progress'
    waiter?.release()
  }

  function confirm(): void {
    accepted = accessible.value
    if (progressMode) {
      view.value = 'progress'
      stopHolding()
      waiter?.start(accepted, t('MODEL_DOWNLOAD_FOR_OTHER'))
    }
    dialogs.downloadConfirmed(accessible.value)
  }

  function retry(): void {
    if (!progressMode) return
    eta.reset()
    timeLeft.value = ''
    view.value = 'progress'
    const next = queue.waiter(progressMode.group)
    void follow(next)
    next.start([...accepted, ...alreadyDownloading], t('MODEL_DOWNLOAD_FOR_OTHER'))
  }

  function cancelDownload(): void {
    for (const download of waiter?.downloads() ?? []) queue.cancel(download.id)
  }

  if (progressMode) {
    const own = progressMode.waiter ?? queue.waiter(progressMode.group)
    void follow(own)
    own.attach(alreadyDownloading)
    if (own.attach(list).length === 0 || progressMode.joined) join()
    else stopHolding = holdOpenDownloadQuestion({ waiter: own, models: list, join })
  }
  if (view.value === 'confirmation') void lookUp()
  onUnmounted(() => {
    stopHolding()
    waiter?.detach()
  })

  return {
    view,
    rows,
    isLoading,
    failure,
    accessible,
    total,
    wait,
    timeLeft,
    alreadyDownloading,
    confirm,
    retry,
    cancelDownload,
    decline: () => end(createCancellation({ technicalMessage: 'Download cancelled by user' })),
    close: () => dialogs.closeDownloadDialog(),
  }
}
