/*
 * Writes each stored state to a real file and checks that, of these, the light theme alone gives
 * false: a missing or unreadable choice counts as dark.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { isThemeDark } from './documentTheme.ts'

test.each([
  ['no preferences yet', undefined, true],
  ['no choice yet', '{"schemaVersion":1,"sections":{}}', true],
  ['the light theme', '{"schemaVersion":1,"sections":{"theme":{"selected":"light"}}}', false],
  ['another dark one', '{"schemaVersion":1,"sections":{"theme":{"selected":"qzt"}}}', true],
  ['a damaged file', '{"sections":', true],
])('the browser begins in the shade of the window: %s', (_, preferences, isDark) => {
  const file = join(temporaryFolder(), 'preferences.json')
  // Without preferences no file is written, so the read itself throws and the catch answers true.
  if (preferences !== undefined) writeFileSync(file, preferences)
  expect(isThemeDark(file)).toBe(isDark)
})
