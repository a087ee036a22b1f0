import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, test } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import CameraButton from './CameraButton.vue'

enableAutoUnmount(afterEach)

const open = () => mount(CameraButton, { global: { plugins: [getActivePinia()!] } })

test('the camera is off while the prompt waits for a model, and not there where nobody may write', async () => {
  await openChatWindow()
  expect(open().get('button').element.disabled).toBe(false)
  await openChatWindow({ others: { downloads: { downloadOf: () => ({ percent: 5, queued: false }) } } })
  expect(open().get('button').element.disabled).toBe(true)
  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModePromptDisabled: true }
  expect(open().find('button').exists()).toBe(false)
})
