import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { usePresets } from '../../store/presets.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import MediaActions from './MediaActions.vue'

test('a picture goes on only to the modes that there are here', async () => {
  freshWindow({ reloadPresets: () => asFiles(comfyPreset('Edit', { category: 'edit-images' })) })
  await vi.waitUntil(() => usePresets().catalogLoaded)
  const imageUrl = 'zmbx-media://media/boat.png'
  const item = { id: 'boat', type: 'image', state: 'done', mode: 'imageGen', imageUrl, settings: {} } as const
  const buttons = mount(MediaActions, { props: { item, canMove: true } }).findAll('button')
  expect(buttons.map((button) => button.attributes('aria-label')).filter((name) => name?.startsWith('Post'))).toEqual([
    'Post To Image Edit Mode',
  ])
})
