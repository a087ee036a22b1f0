/*
 * Saves a voice, presses its delete button and answers the question that follows, checking the
 * store before and after. The question is looked up in the document, as it isn't drawn inside the
 * panel.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { useQwen3TextToSpeech } from '../../store/speech/qwen3TextToSpeech.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import VoiceDesign from './VoiceDesign.vue'

test('a voice that was made goes only after a question that names it', async () => {
  freshWindow({})
  const store = useQwen3TextToSpeech()
  store.saveVoice({ name: 'Narrator', instruct: 'Calm' })
  const panel = mount(VoiceDesign, { global: { plugins: [getActivePinia()!] } })
  await panel.get('[aria-label="Delete Narrator"]').trigger('click')
  await expect.poll(() => document.querySelector('[role=alertdialog] b')?.textContent).toBe('Narrator')
  // The press alone must not delete anything; the voice is still there until the question is
  // answered.
  expect(store.savedVoices).toHaveLength(1)
  document.querySelector<HTMLElement>('[role=alertdialog] .danger')!.click()
  await flushPromises()
  expect(store.savedVoices).toEqual([])
  panel.unmount()
})
