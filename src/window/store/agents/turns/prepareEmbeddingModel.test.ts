import { expect, test } from 'vitest'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { service } from '../../../testing/services.ts'
import { useBackendServices } from '../../backendServices.ts'
import { prepareEmbeddingModel } from './prepareEmbeddingModel.ts'

test('an agent searches documents also while the model service does not run, if their model lies on the disk', async () => {
  const model = 'own/embed/embed.gguf'
  freshWindow({
    getServices: () => [service('ai-backend', { status: 'failed' })],
    startService: () => 'failed',
    getDownloadedEmbeddingModels: () => [{ name: model, type: 'embedding', downloaded: true, default: false }],
  })
  // The failed status has to be in the store before the tool looks at it.
  await useBackendServices().hydrateFromMain()
  expect(await prepareEmbeddingModel({ model, backend: 'llamaCPP' }, 's')).toEqual({ status: 'ready' })
})
