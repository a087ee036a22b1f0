import { expect, test } from 'vitest'
import { ANSWER_FAILURES } from '../../../common/lib/chat/answerFailures.ts'
import german from '../../i18n/de.json'
import { showLanguage } from '../texts.ts'
import { translateAnswerFailure } from './mainTexts.ts'

test("why an answer failed is told in the user's language, with its names of the settings", () => {
  const memory =
    'Model failed to load: not enough memory to run "maker/small.gguf" with a context size of 8192. Try reducing the context size and load the model again.'
  const reasons = [...Object.values(ANSWER_FAILURES), memory, 'vk::DeviceLost']
  expect(reasons.map(translateAnswerFailure)).toEqual(reasons)
  showLanguage(german)
  const told = reasons.map(translateAnswerFailure)
  showLanguage(null)
  expect(told.filter((reason, index) => reason === reasons[index])).toEqual(['vk::DeviceLost'])
  expect(told[1]).toContain('Erhöhen Sie „Max. Token“ in den Einstellungen, oder schalten Sie „Nachdenken“ aus.')
})
