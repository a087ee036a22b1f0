/*
 * Mounts the actions of one finished picture or film in a window whose presets cover only some
 * categories, and checks which modes it can be posted to.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { usePresets } from '../../store/presets.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import MediaActions from './MediaActions.vue'

const made = { id: 'boat', state: 'done', settings: {} } as const
const picture = { ...made, type: 'image', mode: 'imageGen', imageUrl: 'zmbx-media://media/boat.png' } as const
const film = { ...made, type: 'video', mode: 'video', videoUrl: 'zmbx-media://media/boat.mp4' } as const

test.each([
  ['a picture goes on only to the modes that there are here', ['edit-images'], picture, ['Image Edit']],
  ['a film goes on only to the mode of films', ['edit-images', 'create-videos'], film, ['Video']],
] as const)('%s', async (_, categories, item, modes) => {
  freshWindow({ reloadPresets: () => asFiles(...categories.map((category) => comfyPreset(category, { category }))) })
  // The catalogue loads asynchronously, and it decides which modes there are.
  await vi.waitUntil(() => usePresets().catalogLoaded)
  const buttons = mount(MediaActions, { props: { item, canMove: true } }).findAll('button')
  // The buttons for other actions are dropped by their labels. What is left must match exactly, so
  // a button for a mode without a preset fails the test.
  expect(buttons.map((button) => button.attributes('aria-label')).filter((name) => name?.startsWith('Post'))).toEqual(
    modes.map((mode) => `Post To ${mode} Mode`),
  )
})
