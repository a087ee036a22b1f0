/*
 * Checks on a real file that adding and removing a note leaves all other lines as they were, and
 * that a file which can't be read isn't replaced by a new one.
 */
import { mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { createMemoryNotes } from './notes.ts'

test('a file of notes keeps what a person has written there, and what it held when it could not be read', () => {
  const notes = createMemoryNotes(temporaryFolder(), '/work')
  notes.add('user', 'Likes tabs.')
  const file = join(notes.memoryDir, 'USER.md')
  writeFileSync(file, `# About me\n\nMy own words.\n${readFileSync(file, 'utf8')}- Lives in Oslo.\n`)
  notes.add('user', 'Plays chess.')
  notes.remove('user', 'Likes tabs.')
  const whole = '# About me\n\nMy own words.\n- Lives in Oslo.\n- Plays chess.\n'
  expect(readFileSync(file, 'utf8')).toBe(whole)

  renameSync(file, `${file}.away`)
  // A folder under this name makes reading fail, unlike a missing file, which just means no notes
  // yet.
  mkdirSync(file)
  expect(() => notes.add('user', 'Has a dog.')).toThrow()
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  expect(readFileSync(file, 'utf8')).toBe(whole)
})
