/*
 * Runs mutation() with work that throws an ENOSPC error, and expects the raw message kept beside
 * the code file/disk-full.
 */
import { expect, test } from 'vitest'
import { mutation } from './answers.ts'

test('a full disk is told in the user’s words, whatever was to be written', async () => {
  const error = 'ENOSPC: no space left on device, write'
  const answer = await mutation(() => {
    throw Object.assign(new Error(error), { code: 'ENOSPC' })
  })
  expect(answer).toEqual({ success: false, error, coded: { code: 'file/disk-full' } })
})
