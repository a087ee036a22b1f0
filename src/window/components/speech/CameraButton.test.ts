/*
 * Checks when the camera button can be pressed, when it is absent, and what a press does at a
 * shared station. Each test first opens a chat window, then sets the station's options on the
 * global object, and only then mounts, so that the components start out with those options.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import { CLASSROOM_OPTIONS, TRADE_SHOW_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useDialogStore } from '../../store/dialog.ts'
import { toast } from '../../store/toast.ts'
import LoadImage from '../media/loaders/LoadImage.vue'
import CameraButton from './CameraButton.vue'

enableAutoUnmount(afterEach)
afterEach(() => void vi.restoreAllMocks())

/**
 * The active pinia is looked up at each call, so that the button shares its stores with the window
 * opened last.
 */
const open = () => mount(CameraButton, { global: { plugins: [getActivePinia()!] } })

test('the camera is off while the prompt waits for a model, and not there where nobody may write', async () => {
  await openChatWindow()
  expect(open().get('button').element.disabled).toBe(false)
  await openChatWindow({ others: { downloads: { downloadOf: () => ({ percent: 5, queued: false }) } } })
  expect(open().get('button').element.disabled).toBe(true)
  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModePromptDisabled: true }
  expect(open().find('button').exists()).toBe(false)
})

test.each([
  [false, 0],
  [true, 3],
])(
  'a station that allows attachments (%s) opens its files and its camera to visitors, wherever they ask',
  async (allowed, opened) => {
    await openChatWindow()
    globalThis.__ZMBX_SHARED_USE__ = { ...TRADE_SHOW_OPTIONS, demoModeAllowAttachments: allowed }
    vi.spyOn(toast, 'show').mockReturnValue({ hide() {} })
    const camera = vi.spyOn(useDialogStore(), 'showCameraDialog').mockReturnValue()
    // A file input is opened by a click from code, so a spy on the prototype counts it for every
    // input, whichever component made it.
    const files = vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
    const picture = mount(LoadImage, { props: { id: 'picture', url: '', take() {} } })
    for (const button of [open().get('button'), ...picture.findAll('button')]) await button.trigger('click')
    // Three buttons are pressed, and each must either open something or show a toast: 0 opened and
    // 3 toasts without attachments, 3 and 0 with them.
    expect([camera.mock.calls.length + files.mock.calls.length, vi.mocked(toast.show).mock.calls.length]).toEqual([
      opened,
      3 - opened,
    ])
  },
)
