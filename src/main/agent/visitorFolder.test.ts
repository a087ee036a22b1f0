/*
 * Checks that a visitor's folder goes when it is forgotten, and at the latest when it is next
 * asked for. Deletion is real; single failures are put in front of it.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import { createVisitorFolder } from './visitorFolder.ts'

// Wraps the real `rm`, so a test can make one call fail while later calls still delete.
vi.mock(import('node:fs/promises'), async (original) => {
  const files = await original()
  return { ...files, rm: vi.fn(files.rm) }
})

function openWithMemory() {
  const path = join(temporaryFolder(), 'visitor')
  const visitor = createVisitorFolder(path, { warn: () => {} })
  writeTree(visitor.folder(), { 'memory.md': 'Likes tea' })
  return { visitor, path }
}

test('what agents keep for a visitor goes also when a virus scanner holds it for a moment', async () => {
  const { visitor, path } = openWithMemory()
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY' }))
  await visitor.forget()
  expect(existsSync(path)).toBe(false)
})

test('what can’t be removed then fails nothing, and is gone before the next visitor’s agents look', async () => {
  const { visitor, path } = openWithMemory()
  vi.mocked(rm).mockRejectedValueOnce(new Error('The disk is slow'))
  await visitor.forget()
  // The order matters: `folder()` deletes what was left, so the path must be looked at first.
  expect([existsSync(path), existsSync(visitor.folder())]).toEqual([true, false])
})
