/*
 * Checks how the language instruction joins a preset's prompt, and that the table of language
 * names matches the translation files on disk.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { RESPONSE_LANGUAGE_NAMES, withResponseLanguage } from './responseLanguage.ts'

const japanese =
  "The user's interface language is Japanese. Use Japanese as the default response language. If the user clearly asks " +
  'a question in a different language or specifically requests a different response language, that takes priority.'

test('the language of the interface is asked for behind the preset’s own prompt', () => {
  expect(withResponseLanguage('Help. \n', 'ja')).toBe(`Help.\n\n${japanese}`)
  // A prompt of blanks only is trimmed to nothing, so the instruction stands alone without blank
  // lines before it.
  expect(withResponseLanguage(' \n', 'ja')).toBe(japanese)
})

test('every language of the interface has a name', () => {
  const files = readdirSync(join(import.meta.dirname, '../../../window/i18n')).filter((name) => name.endsWith('.json'))
  // Compared both ways: a translation without a name fails, and so does a name without a
  // translation.
  expect(Object.keys(RESPONSE_LANGUAGE_NAMES).sort()).toEqual(files.map((name) => name.replace('.json', '')).sort())
})
