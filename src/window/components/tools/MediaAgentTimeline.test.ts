/*
 * Feeds a media agent's events through the fake host and checks the text of the timeline card. The
 * first test follows a live run from planning to its end; the second gives the card only stored
 * lines, as after a reload, and expects the same wording. The store is created before each test,
 * ahead of the events, so that none of them is missed.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { nextTick } from 'vue'
import type { MediaAgentEvent } from '../../../common/types/kernel.ts'
import { useMediaAgentEvents } from '../../store/tools/mediaAgentEvents.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { FakeHostApi } from '../../testing/hostApi.ts'
import MediaAgentTimeline from './MediaAgentTimeline.vue'

let window: FakeHostApi
beforeEach(async () => {
  window = freshWindow()
  useMediaAgentEvents()
  // Lets one task pass, so that whatever the store starts asynchronously is done before the first
  // event.
  await new Promise((resolve) => setTimeout(resolve))
})

async function tell(...events: MediaAgentEvent[]) {
  // The run key equals the card's toolCallId, 'call', which is how the events find their card.
  for (const event of events) window.emit({ type: 'media-agent-event', runKey: 'call', event })
  await nextTick()
}
const start = (toolCallId: string, toolName: string): MediaAgentEvent => ({
  type: 'tool-start',
  toolCallId,
  toolName,
  input: { workflow: 'Draft Image', prompt: 'a cat' },
})
const image = { id: 'i', mode: 'imageGen', type: 'image', imageUrl: 'zmbx-media://media/a.png', settings: {} }

test('a delegated wish is followed step by step, and ends with its call', async () => {
  const card = mount(MediaAgentTimeline, { props: { toolCallId: 'call', fallbackSteps: [] as string[] } })
  expect(card.text()).toBe('')
  await tell({ type: 'phase', phase: 'planning' }, { type: 'narration-delta', kind: 'reasoning', text: 'A cat first.' })
  expect(card.text()).toContain('Choosing a workflow…')
  await tell(start('a', 'comfyUI'))
  expect(card.text()).toBe('Generating media · Draft ImageStarting…')
  // Call 'a' returns two images, hence '2 images'. Call 'b' finishes too, but with success false,
  // so it reads as failed and gives its message. Planning after finished steps reads 'Finishing
  // up…', where at the start it read 'Choosing a workflow…'.
  await tell(
    { type: 'tool-finish', toolCallId: 'a', output: { images: [image, { ...image, id: 'j' }] } },
    start('b', 'comfyUiImageEdit'),
    { type: 'tool-finish', toolCallId: 'b', output: { success: false, message: 'workflow exploded', images: [] } },
    { type: 'phase', phase: 'planning' },
  )
  expect(card.text()).toContain('Generated media · Draft Image · 2 images')
  expect(card.text()).toContain('Transform failed · Draft Imageworkflow exploded')
  expect(card.text()).toContain('Finishing up…')
  // The call's card says why it has failed.
  await card.setProps({ settled: 'done', told: 'workflow exploded' })
  // Once the call is settled nothing is in progress any more, and a message equal to the one in
  // told isn't repeated.
  expect(card.text()).not.toContain('Finishing up…')
  expect(card.text()).not.toContain('workflow exploded')
})

// The cases fix how a stored line is taken apart: a workflow name may hold brackets itself, a list
// of kinds is counted by kind, so '2 image, video' becomes '1 image, 1 video', a cancelled run
// reads as stopped, not failed, and an unknown line is shown unchanged.
test.each([
  ['comfyUI (HD Image): produced 1 image', 'Generated media · HD Image · 1 image'],
  ['comfyUiImageEdit (A (b)): produced 2 image, video', 'Transformed image · A (b) · 1 image, 1 video'],
  ['comfyUI (HD Image): produced no media', 'Generated media · HD Image'],
  ['comfyUI (HD Image): failed — Out of memory', 'Generation failed · HD Image Out of memory'],
  ['comfyUI (HD Image): failed — Generation cancelled.', 'Stopped · HD Image'],
  ['Something else', 'Something else'],
])('after a reload "%s" reads as it did while it was done', (line, text) => {
  // No event was told for 'old', so the card has only the stored line to go by.
  const card = mount(MediaAgentTimeline, { props: { toolCallId: 'old', fallbackSteps: [line] } })
  expect(card.text().replace(/\s+/g, ' ')).toBe(text)
})
