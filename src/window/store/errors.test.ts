/*
 * Checks how a failure travels through the error store: it becomes one record, is logged to the
 * console and is shown as a toast. Both outlets are replaced by spies, and what the toasts would
 * say is gathered in one shared list. The list and the store are renewed before a test, so the
 * texts found in it come from that test's own reports.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { createAppError, createCancellation } from '../../common/lib/appErrors.ts'
import { failure } from '../../common/lib/codedTexts.ts'
import { useErrors } from './errors.ts'
import { toast } from './toast.ts'

/**
 * Holds the toast method and its text, as in "error: Text", so one comparison proves both the kind
 * and the wording.
 */
const shown: string[] = []

beforeEach(() => {
  setActivePinia(createPinia())
  // Emptied in place, because the spies below push into this same array.
  shown.length = 0
  for (const kind of ['show', 'error', 'warning'] as const) {
    vi.spyOn(toast, kind).mockImplementation((text: string) => {
      shown.push(`${kind}: ${text}`)
      return { hide() {} }
    })
  }
  for (const channel of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, channel).mockImplementation(() => {})
})

test('a failure that is reported on every level of its way up is shown once', () => {
  const { report } = useErrors()
  const failure = new Error('The model is gone')
  const first = report(failure, { category: 'model', userMessage: 'Choose another model.' })
  // The first report stored its record under the raw Error, so this one gets that record back and
  // its code is ignored.
  expect(report(failure, { code: 'chat/turn-failed' })).toBe(first)
  // Works because the record is also stored under itself as a key.
  expect(report(first)).toBe(first)
  expect(shown).toEqual(['error: Choose another model.'])
  expect(console.error).toHaveBeenCalledExactlyOnceWith('[model] model/unspecified: The model is gone', failure)
})

test("what the main process says is shown in the window's words, and logged in its own", () => {
  useErrors().report(failure('game/no-folder', { path: '/games/boats' }))
  expect(shown).toEqual(['error: The workspace folder is missing: /games/boats'])
  expect(vi.mocked(console.error).mock.calls[0]![0]).toContain('Not a game folder: /games/boats')
})

test('an error that brings its own description keeps it and only gains context', () => {
  const { report } = useErrors()
  const silent = createAppError({
    code: 'rag/slow',
    surface: 'silent',
    userMessage: 'Slow',
    context: { file: 'a.txt' },
  })
  // Only the context of these defaults is used. They are spread first and the error's own context
  // over them, so `file` stays a.txt while `conversationKey` is added.
  const reported = report(silent, {
    code: 'other',
    surface: 'toast',
    context: { file: 'b.txt', conversationKey: 'c1' },
  })
  expect([reported === silent, reported.code, reported.context]).toEqual([
    true,
    'rag/slow',
    { file: 'a.txt', conversationKey: 'c1' },
  ])
  expect(shown).toEqual([])
})

// The severity picks the toast method, and fatal falls through to error. The surface only matters
// when it is inline or silent, which shows nothing and leaves `shown[0]` undefined.
test.each([
  ['error', 'toast', 'error: Text'],
  ['fatal', 'modal', 'error: Text'],
  ['warning', 'toast', 'warning: Text'],
  ['info', 'toast', 'show: Text'],
  ['error', 'inline', undefined],
] as const)('%s on surface %s shows %s', (severity, surface, expected) => {
  useErrors().report('Text', { severity, surface })
  expect(shown[0]).toBe(expected)
})

test('a cancellation is no noise, and a page that can neither log nor draw still gets its record', () => {
  const errors = useErrors()
  errors.report(createCancellation())
  expect([shown, vi.mocked(console.error).mock.calls, vi.mocked(console.debug).mock.calls.length]).toEqual([[], [], 1])
  // The record is kept before logging and showing, and each of those runs in its own try, so two
  // throwing outlets still leave a returned error.
  vi.mocked(console.error).mockImplementation(() => {
    throw new Error('no console')
  })
  vi.mocked(toast.error).mockImplementation(() => {
    throw new Error('no page')
  })
  expect(errors.report('Broken').userMessage).toBe('Broken')
})

test('the newest fifty are kept', () => {
  const errors = useErrors()
  // With 51 reports the first falls off the end: index 0 holds failure 51 and index 49 holds
  // failure 2.
  for (let number = 1; number <= 51; number++) errors.report(`failure ${number}`, { surface: 'silent' })
  expect([errors.recentErrors.length, errors.recentErrors[0].userMessage, errors.recentErrors[49].userMessage]).toEqual(
    [50, 'failure 51', 'failure 2'],
  )
})
