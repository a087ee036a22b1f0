import { expect, test, vi } from 'vitest'
import { parts } from '../../parts/parts.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import { quietStores } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { mediaRunner } from './speechAndMedia.ts'

test('whoever wants a picture from a phone before the image panel is there waits for it', async () => {
  const host = freshWindow()
  useBackendServices()
  const coming = Promise.withResolvers<never>()
  vi.spyOn(parts.media, 'load').mockReturnValue(coming.promise)
  expect(await mediaRunner()).toBeUndefined()
  host.emit({ type: 'service', info: service('comfyui-backend', { status: 'running', isSetUp: true }) })
  const runner = mediaRunner()
  coming.resolve({ part: { start: () => quietStores() }, english: {} } as never)
  expect(await runner).toHaveProperty('run')
})
