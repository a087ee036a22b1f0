/*
 * Shows a finished video in a chat, makes its player fail, and checks that the chat gives the
 * reason.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import ChatWorkflowResult from './ChatWorkflowResult.vue'

test('a chat says why its video can’t be played', async () => {
  freshWindow()
  vi.stubGlobal('fetch', async () => new Response('', { status: 404 }))
  onTestFinished(() => void vi.unstubAllGlobals())
  const film = { id: 'a', type: 'video', state: 'done', mode: 'video', settings: {} } as const
  const images = [{ ...film, videoUrl: 'zmbx-media://media/a.mp4' }]
  const view = mount(ChatWorkflowResult, { props: { images }, global: { stubs: { MediaActions: true } } })
  onTestFinished(() => view.unmount())
  // The failure is dispatched by hand. Only then is the file asked for, and the 404 decides which
  // message appears.
  await view.get('video').trigger('error')
  await flushPromises()
  expect(view.text()).toContain('no longer in its folder')
})
