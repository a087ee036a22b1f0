/*
 * Holds the English sentences of the main process against the patterns and keys that recognise
 * them. Each is translated with English shown, where it must come out unchanged, or with German,
 * where it must not stay English unless it is unknown. `showLanguage` sets a state that all tests
 * here share, so each switch to German is undone before anything is expected; a failure then
 * leaves no German behind.
 */
import { expect, test } from 'vitest'
import { ANSWER_FAILURES } from '../../../common/lib/chat/answerFailures.ts'
import { WRITE_FAILURES } from '../../../common/lib/writeFailures.ts'
import german from '../../i18n/de.json'
import { showLanguage } from '../texts.ts'
import { translateReason } from './mainTexts.ts'

test("why an answer failed is told in the user's language, with its names of the settings", () => {
  const memory =
    'Model failed to load: not enough memory to run "maker/small.gguf" with a context size of 8192. Try reducing the context size and load the model again.'
  const offline = "https://api.example.com can't be reached (getaddrinfo ENOTFOUND)."
  // Both endings share this start. The one that mentions the context size must meet its own
  // pattern first, as the more general one would match it too.
  const exit = 'Model failed to load: the server for "small.gguf" exited unexpectedly (code 1). This is often caused by'
  // The one with "Last output" is split in two: what precedes the output is translated in its
  // turn, and the output stays as it is.
  const loads = [
    memory,
    'llama.cpp is not installed. Install it in Zembrix Setup and try again.',
    `${exit} running out of memory — try reducing the context size and load the model again.`,
    `${exit} running out of memory — close other programs, or choose a smaller embedding model.\n\nLast output from llama-server:\nload_model: {\nno`,
    'Model failed to load: not enough memory to run "a.gguf". Close other programs, or choose a smaller embedding model.',
    'Model failed to load: Windows lacks a library that the server for "a.gguf" needs. Install the Microsoft Visual C++ Redistributable (x64) and load the model again.',
    'Windows blocked part of this component from running. On Windows 11 this is usually Smart App Control. Turn it off under Windows Security → App & browser control → Smart App Control, then try this step again.',
  ]
  const servers = [
    offline,
    'https://api.example.com redirects to another address, which is not followed. Check its address.',
    'The server answered with HTTP 404 Not Found.',
    "The server answered with a web page instead of a model's answer. Check its address.",
    "The server sent something that can't be read as an answer.",
    'The stored API key holds characters that no key has. Enter it again.',
    'huggingface.co answered with a web page. Does your network ask for a sign-in?',
  ]
  // The last one matches no pattern and no key, so it shows that unknown words pass through
  // untouched.
  const reasons = [...Object.values(ANSWER_FAILURES), ...loads, ...servers, 'vk::DeviceLost']
  // Taking a sentence apart and filling the English text must give the same sentence again; a lost
  // model name or number would show here.
  expect(reasons.map(translateReason)).toEqual(reasons)
  showLanguage(german)
  const told = reasons.map(translateReason)
  showLanguage(null)
  // Keeps what German left unchanged, so a sentence that is no longer recognised turns up by its
  // words.
  expect(told.filter((reason, index) => reason === reasons[index])).toEqual(['vk::DeviceLost'])
  // The second answer failure, by the order of ANSWER_FAILURES; the names of the settings in it
  // are looked up in the same language.
  expect(told[1]).toContain('Erhöhen Sie „Max. Token“ in den Einstellungen, oder schalten Sie „Nachdenken“ aus.')
})

// Found as a whole among the fixed reasons; without that entry the bare words would reach the
// user.
test('an address that is none is told as what the user can mend', () => {
  expect(translateReason('upstream not allowed')).toBe(
    'Could not reach the Hybrid Cloud provider. Check the base URL and try again.',
  )
})

test("what could not be saved is told in the user's language", () => {
  // Both folders are hard to cut out: one has a full stop and a space inside, the other ends in a
  // backslash.
  const places = [
    'Your latest changes could not be saved in /home/a. b/Zembrix.',
    'Your settings could not be saved in D:\\.',
  ]
  // The places alternate, so the second reason goes with the settings and D:\, the others with the
  // first folder.
  const messages = Object.values(WRITE_FAILURES).map((reason, index) => `${places[index % 2]} ${reason}`)
  // A known beginning with an unknown reason is not translated by halves but stays English
  // altogether.
  const others = [`${places[0]} EMFILE: too many open files`, 'The model could not be loaded.']
  showLanguage(german)
  const told = [...messages, ...others].map(translateReason)
  showLanguage(null)
  expect(told).toEqual([
    'Ihre letzten Änderungen konnten nicht in /home/a. b/Zembrix gespeichert werden. Der Datenträger ist voll.',
    'Ihre letzten Änderungen konnten nicht in D:\\ gespeichert werden. Zembrix darf dort nicht schreiben.',
    'Ihre letzten Änderungen konnten nicht in /home/a. b/Zembrix gespeichert werden. Der Ordner ist nicht erreichbar. Liegt er auf einem anderen Laufwerk, schließen Sie es an.',
    ...others,
  ])
})
