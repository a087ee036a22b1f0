import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import { nextTick } from 'vue'
import { useImageGenerationPresets } from '../../store/media/imageGeneration.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import WorkflowResult from './WorkflowResult.vue'

test('the newest result is shown, and whoever tidies up goes on from where he is', async () => {
  freshWindow({ 'mediaItems:save': () => ({ success: true }), 'mediaItems:delete': () => ({ success: true }) })
  const panel = useImageGenerationPresets()
  const view = mount(WorkflowResult, { props: { mode: 'imageGen' }, shallow: true })
  onTestFinished(() => view.unmount())
  const seen: unknown[] = []
  const look = async () => {
    await nextTick()
    seen.push(panel.selectedGeneratedImageId)
  }
  for (const id of ['a', 'b', 'c', 'd']) {
    panel.updateImage({
      ...{ id, type: 'image', state: 'done', mode: 'imageGen', settings: {} },
      imageUrl: `zmbx-media://media/${id}.png`,
    })
  }
  await look()
  panel.selectedGeneratedImageId = 'b'
  for (const id of ['c', 'b', 'a']) {
    panel.deleteImage(id)
    await look()
  }
  expect(seen).toEqual(['d', 'b', 'a', 'd'])
})

test('whoever can’t see a run hears that it has begun and what it has made, and which picture is shown', async () => {
  freshWindow({ 'mediaItems:save': () => ({ success: true }) })
  const panel = useImageGenerationPresets()
  panel.processing = true
  const view = mount(WorkflowResult, { props: { mode: 'imageGen' }, global: { stubs: { MediaActions: true } } })
  onTestFinished(() => view.unmount())
  const heard = new Set<string>()
  const listen = async () => {
    await nextTick()
    heard.add(view.get('[role=status]').text())
  }
  for (const id of ['a', 'b', 'c']) {
    for (const step of ['1/2', '2/2']) {
      panel.stepText = step
      await listen()
    }
    const imageUrl = `zmbx-media://media/${id}.png`
    panel.updateImage({ id, type: 'image', state: 'done', mode: 'imageGen', settings: { prompt: 'a boat' }, imageUrl })
  }
  panel.processing = false
  await listen()
  expect([...heard]).toEqual(['Generating', '3 results are ready.'])
  expect(view.get('img').attributes('alt')).toBe('Generated result: a boat, 3 of 3')
})
