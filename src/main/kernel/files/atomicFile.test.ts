/*
 * Makes a replacement fail, and then its cleanup as well, to check that the caller gets the first
 * error and that the old file alone remains in the end.
 */
import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { replaceFileSync } from './atomicFile.ts'

vi.mock(import('node:fs'), { spy: true })

function refuse(reason: string): never {
  throw new Error(reason)
}

test('a failed write tells its reason, also while a virus scanner holds the new file, which goes later', async () => {
  const folder = writeTree(temporaryFolder(), { 'settings.json': 'old' })
  vi.mocked(renameSync).mockImplementationOnce(() => refuse('The disk is full'))
  // `removeWhenFree` catches this one and turns to the asynchronous `rm`, which isn't mocked, so
  // the folder has to be polled below.
  vi.mocked(rmSync).mockImplementationOnce(() => refuse('in use'))
  expect(() => replaceFileSync(join(folder, 'settings.json'), 'new')).toThrow('The disk is full')
  await expect.poll(() => readTree(folder)).toEqual({ 'settings.json': 'old' })
})
