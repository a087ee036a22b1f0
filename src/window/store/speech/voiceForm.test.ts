/*
 * Saves one voice while the user already describes the next, and checks that the save under way
 * neither takes up the new words nor empties the form.
 */
import { expect, test } from 'vitest'
import { pretend } from '../../testing/standIns.ts'
import { openChatWindow } from '../chat/testing.ts'
import { useQwen3TextToSpeech } from './qwen3TextToSpeech.ts'
import { useVoiceForm } from './voiceForm.ts'

test('the next voice can be described while one is made', async () => {
  await openChatWindow()
  const store = useQwen3TextToSpeech()
  const { promise: spoken, resolve } = Promise.withResolvers<{ audioBase64: string }>()
  pretend(store, {
    ensureModelInstalled: async () => {},
    isModelLoaded: async () => true,
    synthesize: () => spoken as ReturnType<typeof store.synthesize>,
    savePreview: async (name) => `/${name}.wav`,
  })
  const voice = useVoiceForm()
  Object.assign(voice.form, { name: 'Night porter', instruct: 'Low and hoarse' })
  // The form is copied before the first wait, so what is typed on the next line can't reach this
  // voice. As 'Skipper' differs from 'Night porter' at the end, the form isn't cleared.
  const saved = voice.save()
  Object.assign(voice.form, { name: 'Skipper', instruct: 'Loud' })
  resolve({ audioBase64: '' })
  expect([await saved, store.savedVoices.map(({ name }) => name), voice.form.name]).toEqual([
    '/Night porter.wav',
    ['Night porter'],
    'Skipper',
  ])
})
