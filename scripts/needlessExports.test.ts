/*
 * Writes two files to a temporary folder, and hands what `needlessExports` finds there to
 * `takeBack`, which rewrites the file itself.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { needlessExports, takeBack } from './needlessExports.ts'

test('an export that nothing imports is found and taken back, and the others stay', () => {
  const folder = mkdtempSync(join(tmpdir(), 'exports-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [rules, caller] = ['rules.ts', 'Caller.vue'].map((name) => join(folder, name))
  writeFileSync(rules, 'export const used = 1\nexport async function unused() {}\nexport type Own = typeof used\n')
  writeFileSync(caller, "<script setup>\nimport { used } from './rules.ts'\n</script>\n")
  const found = needlessExports([rules, caller])
  // The word `used` stands in Caller.vue too, so it stays. `Own` and `unused` stand in rules.ts
  // alone. Only the word `export` goes, and `async` is kept.
  expect(found).toEqual([
    { file: rules, name: 'unused' },
    { file: rules, name: 'Own' },
  ])
  takeBack(found)
  expect(readFileSync(rules, 'utf8')).toBe(
    'export const used = 1\nasync function unused() {}\ntype Own = typeof used\n',
  )
})
