/*
 * Checks that each code of the main process has words in the window, and that a failure reads well
 * in another language. The first test goes through the whole English table, so a new code is
 * covered without a new case.
 */
import { expect, test } from 'vitest'
import { ENGLISH, failure, inEnglish, type CodedText, type TextCode } from '../../common/lib/codedTexts.ts'
import german from '../i18n/de.json'
import { explain, say } from './codedTexts.ts'
import { showLanguage } from './texts.ts'

const values = {
  server: 'hub.example',
  model: 'small.gguf',
  reason: 'ENOTFOUND',
  folder: 'D:\\',
  status: '404',
  names: 'a',
}

test('whatever the main process says has its words in the window, with every value in its place', () => {
  const told = (Object.keys(ENGLISH) as TextCode[]).map((code) => {
    // Each placeholder gets its own name as its value, {model} becoming "<model>", so a value that
    // the window's text loses can be found in the result.
    const filled = Object.fromEntries([...ENGLISH[code].matchAll(/\{(\w+)\}/g)].map(([, name]) => [name, `<${name}>`]))
    return { code, words: say({ code, values: filled }, ''), given: Object.values(filled) }
  })
  expect(
    told.filter(({ words, given }) => !words || /\{\w+\}/.test(words) || given.some((value) => !words.includes(value))),
  ).toEqual([])
})

test("a failure is told in the user's language, with the reason in it; what a server says stays", () => {
  showLanguage(german)
  const full: CodedText = { code: 'changes/not-saved', values: { ...values, reason: { code: 'file/disk-full' } } }
  const told = [
    say(full, inEnglish(full)),
    explain(failure('answer/only-thoughts')),
    explain(new Error('vk::DeviceLost')),
    explain(failure('media/inputs-missing', { names: 'Reference Image, Depth' })),
  ]
  // Set back before the comparison, so that a failing expect doesn't leave German to the tests
  // after it.
  showLanguage(null)
  expect(told).toEqual([
    'Ihre letzten Änderungen konnten nicht in D:\\ gespeichert werden. Der Datenträger ist voll.',
    expect.stringContaining('Erhöhen Sie „Max. Token“ in den Einstellungen, oder schalten Sie „Nachdenken“ aus.'),
    'vk::DeviceLost',
    'Missing required image inputs: Referenzbild, Depth',
  ])
})
