import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { useBackendServices } from '../../store/backendServices.ts'
import type { ModelDownloadCallbacks } from '../../store/models/downloads/client.ts'
import { modelDownloads, turnDownload } from '../../store/models/downloads/modelDownloads.ts'
import { fakeAiBackend } from '../../testing/aiBackend.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import { standIn } from '../../testing/standIns.ts'
import DownloadCard from './DownloadCard.vue'

const [a, b] = ['model-a', 'model-b'].map((name): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'vae',
  backend: 'comfyui',
  model_path: '',
}))

test('a turn shows what it waits for, and can end it', async () => {
  freshWindow({ getServices: () => [service('ai-backend')] })
  fakeAiBackend({
    '/api/getModelSize': (models) => ({
      sizeList: Object.fromEntries(models.map((model: DownloadModelParam) => [`${model.repo_id}_vae`, '1.00G'])),
    }),
    '/api/isModelGated': () => ({ gatedList: {} }),
    '/api/isAccessGranted': () => ({ accessList: {} }),
  })
  await useBackendServices().hydrateFromMain()
  const runs: (ModelDownloadCallbacks & { finish(): void })[] = []
  standIn({
    modelDownloader: {
      // The promise stays open until the test calls finish, so each download lasts as long as the
      // test needs.
      download: (_, options) => new Promise((resolve) => runs.push({ ...options, finish: resolve })),
      stop: async () => {},
    },
  })

  const card = mount(DownloadCard, { props: { group: 'chat' } })
  expect(card.text()).toBe('')
  modelDownloads().waiter('other').start([a], 'other')
  const waiter = modelDownloads().waiter('chat')
  // The chat asks for b first, but a is already running for the other group and is named first on
  // the card. Both count towards its size: 1.00G twice is 2.0 GB.
  waiter.start([b, a], 'chat')
  await flushPromises()
  runs[0].onProgress?.({ repoId: a.repo_id, percent: 42.9, taskPercent: 0, completed: 0, total: 1, speed: '3M/s' })
  await flushPromises()
  const rest = 'The answer continues when the download is finished.'
  expect(card.text()).toBe(`Model downloadCancelmodel-a, model-b · 2.0 GB42% · 3.0 MB/s · ${rest}`)
  expect(turnDownload('chat')).toEqual({ percent: 42, queued: false })

  // Only the date is faked, because flushPromises needs real timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Five points in five seconds make one point a second. At 57.9 there are 42.1 points left, hence
  // 42 seconds. The percentage itself is cut, not rounded: 57.9 shows as 57.
  for (const percent of [47.9, 52.9, 57.9]) {
    vi.setSystemTime(Date.now() + 5000)
    runs[0].onProgress?.({ repoId: a.repo_id, percent, taskPercent: 0, completed: 0, total: 1, speed: '3M/s' })
    await flushPromises()
  }
  expect(card.text()).toContain('57% · 3.0 MB/s · 42s left · ')
  vi.useRealTimers()

  // With a finished, the chat waits only for b, so the name and the size of a leave the card.
  runs[0].finish()
  await flushPromises()
  expect(card.text()).toContain('model-b · 1.0 GB')
  await card.get('button').trigger('click')
  // Cancelling settles the waiter as well as emptying the card; otherwise the turn would wait for
  // ever.
  expect([await waiter.settled, card.text()]).toEqual([{ state: 'cancelled' }, ''])
})
