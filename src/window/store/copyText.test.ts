/*
 * Runs copyText against a clipboard that accepts the first text and refuses the second, and
 * collects the toasts that follow.
 */
import { expect, test, vi } from 'vitest'
import { copyText } from './copyText.ts'
import { toast } from './toast.ts'

test('whoever copies a text hears whether it is in the clipboard', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const told: string[] = []
  for (const kind of ['success', 'error'] as const) {
    vi.spyOn(toast, kind).mockImplementation((text: string) => {
      told.push(text)
      return { hide: () => {} }
    })
  }
  const writeText = vi.fn().mockResolvedValueOnce(undefined).mockRejectedValueOnce(new Error('Not allowed'))
  // The real navigator is replaced for the whole test, so it must be restored before the test
  // ends.
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText } })
  await copyText('a')
  await copyText('b')
  vi.unstubAllGlobals()
  expect(told).toEqual(['Copy Success', 'Could not be copied.'])
})
