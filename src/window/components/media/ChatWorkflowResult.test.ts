/*
 * Mounts the result of a generation as the chat shows it, with one item at a time, and checks how
 * it handles the pointer: dragging a picture, and the wheel over a 3D model. The actions and the
 * model viewer are stubbed, so only the handling around them is tested.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import type { MediaItem } from '../../../common/types/media.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import ChatWorkflowResult from './ChatWorkflowResult.vue'

const made = { id: 'a', state: 'done', mode: 'imageGen', settings: { prompt: 'a boat' } } as const

function open(item: MediaItem) {
  freshWindow()
  const stubs = { MediaActions: true, Model3DViewer: true }
  const view = mount(ChatWorkflowResult, { props: { images: [item] }, global: { stubs } })
  onTestFinished(() => view.unmount())
  return view
}

test('a picture can be dragged out, and what it was made with can be marked', async () => {
  const view = open({ ...made, type: 'image', imageUrl: 'zmbx-media://media/a.png' })
  const isDraggable = () => view.get('.shown').attributes('draggable')
  const before = isDraggable()
  // Emits the update of the `facts` model, as the real actions would. While the facts are open
  // dragging must be off, since it would get in the way of marking text.
  await view.getComponent({ name: 'MediaActions' }).setValue(true, 'facts')
  expect([before, view.text().includes('a boat'), isDraggable()]).toEqual(['true', true, 'false'])
})

test('over a 3D model the wheel scrolls the chat, and brings the model closer only with Ctrl', () => {
  const view = open({ ...made, type: 'model3d', model3dUrl: 'zmbx-media://media/a.glb' })
  // The stubbed viewer, which stands where the real one would listen for the wheel.
  const model = view.get('.model').element.firstElementChild!
  const heard: boolean[] = []
  model.addEventListener('wheel', (event) => heard.push((event as MouseEvent).ctrlKey))
  for (const ctrlKey of [false, true]) model.dispatchEvent(new MouseEvent('wheel', { ctrlKey, bubbles: true }))
  // Of the two events only the one with Ctrl arrives; the plain one is stopped before the viewer
  // hears it.
  expect(heard).toEqual([true])
})
