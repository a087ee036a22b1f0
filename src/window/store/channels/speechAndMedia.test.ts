/*
 * Checks what a channel gets when it asks for a picture. The fresh window's host sends service and
 * artifact events, and the tests read what mediaRunner and its phase method make of them. One
 * covers the wait for the image panel, the other keeps two runs apart by their ids.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import { parts } from '../../parts/parts.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import { quietStores, standIn } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { useImageGenerationPresets } from '../media/imageGeneration.ts'
import { mediaRunner } from './speechAndMedia.ts'

test('whoever wants a picture from a phone before the image panel is there waits for it', async () => {
  const host = freshWindow()
  useBackendServices()
  const coming = Promise.withResolvers<never>()
  vi.spyOn(parts.media, 'load').mockReturnValue(coming.promise)
  // No service has been reported yet, so the answer is undefined even though the panel's load is
  // still pending.
  expect(await mediaRunner()).toBeUndefined()
  host.emit({ type: 'service', info: service('comfyui-backend', { status: 'running', isSetUp: true }) })
  const runner = mediaRunner()
  // The part arrives only after the runner was asked for, so its promise is still open at this
  // point.
  coming.resolve({ part: { start: () => quietStores() }, english: {} } as never)
  expect(await runner).toHaveProperty('run')
})

test('whoever waits for a picture reads how far theirs is, not the film that is being made before it', async () => {
  const host = freshWindow()
  useBackendServices()
  standIn({ imagePanel: {} })
  await flushPromises()
  host.emit({ type: 'service', info: service('comfyui-backend', { status: 'running', isSetUp: true }) })
  const runner = (await mediaRunner())!
  await useImageGenerationPresets().init()
  const tell = (runId: string, phase: ArtifactPhase, current = 0) => {
    const progress = phase === 'running' ? { progress: { current, max: 20 } } : {}
    host.emit({ type: 'artifact-phase', runId, phase, owner: { kind: 'panel' }, ...progress } as never)
    return runner.phase('picture')
  }
  // The picture's run is first unknown, then queued; neither the film at 19 of 20 nor its
  // completion moves it.
  expect([tell('film', 'running', 19), tell('picture', 'queued'), tell('film', 'completed')]).toEqual(
    Array(3).fill({ state: 'no_start' }),
  )
  expect(tell('picture', 'running', 1)).toEqual({ state: 'generating', step: 'Generating 1/20' })
})
