/*
 * Checks the encryption of texts and, apart from it, the places that keep its key. The encryption
 * runs for real on keys held in memory, or on a key ring that can't be read. The key stores run on
 * a fake `RunTool` that returns prepared answers, so no test here touches a key ring of the
 * computer. Much of it is about telling "there is no key yet" from "the key can't be read now",
 * because the first makes `createSecrets` write a new key.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import { dataProtection, secretService } from './keyStore.ts'
import type { RunTool, ToolResult } from './runTool.ts'
import { createMemorySecrets, createSecrets } from './secrets.ts'

const unreachable = { name: 'none', read: () => Promise.reject(new Error('no key ring')), write: async () => {} }

test('a secret comes back as it was, and only with its key', async () => {
  const secrets = createMemorySecrets()
  const stored = await secrets.encrypt('pässword 🔑')
  expect(Buffer.from(stored).includes('word')).toBe(false)
  expect(await secrets.decrypt(stored)).toBe('pässword 🔑')
  // Each memory store makes its own random key, so the check of the authentication tag fails here.
  await expect(createMemorySecrets().decrypt(stored)).rejects.toThrow()
  // Flips the lowest bit of the last byte, which belongs to the encrypted content; GCM then
  // refuses the whole text.
  await expect(secrets.decrypt(stored.with(-1, stored.at(-1)! ^ 1))).rejects.toThrow()
})

test('without a key ring nothing is stored until the user allows plain text', async () => {
  const secrets = createSecrets('', unreachable)
  expect(await secrets.isAvailable()).toBe(false)
  await expect(secrets.encrypt('x')).rejects.toThrow('no key ring')

  secrets.usePlainText()
  expect([await secrets.isAvailable(), secrets.backend]).toEqual([true, 'basic_text'])
  // The first byte is now 0, so `decrypt` returns the rest without asking for a key.
  const stored = await secrets.encrypt('x')
  // It stays readable on a later start that has a key ring again.
  expect(await createMemorySecrets().decrypt(stored)).toBe('x')
})

/** Answers as the real tool was seen to. */
function secretTool(answers: Record<string, Partial<ToolResult>>): RunTool {
  // Picks the answer by the first argument alone; a command without a prepared one succeeds and
  // prints nothing.
  return async (_program, [command]) => ({ code: 0, stdout: '', stderr: '', ...answers[command] })
}

// The last column is the key, `undefined` for none yet, or the error that `read` rejects with. A
// `lookup` that ends with 1 and prints nothing fits two cases: `search` finding an entry means
// that it is locked.
test.each<[string, Record<string, Partial<ToolResult>>, string | undefined | Error]>([
  ['a stored key', { lookup: { stdout: 'a2V5' } }, 'a2V5'],
  ['none yet', { lookup: { code: 1 } }, undefined],
  ['a locked one', { lookup: { code: 1 }, search: { stdout: '[/1]\nlabel = Zembrix' } }, new Error('locked')],
  ['no service', { lookup: { code: 1, stderr: 'Cannot autolaunch D-Bus' } }, new Error('Cannot autolaunch D-Bus')],
  ['no tool', { lookup: { code: 127, stderr: 'ENOENT' } }, new Error('ENOENT')],
])('the key ring with %s', async (_name, answers, expected) => {
  const key = secretService(secretTool(answers)).read()
  if (expected instanceof Error) await expect(key).rejects.toThrow(expected.message)
  else expect(await key).toBe(expected)
})

test('Windows protects the key, which its program gets as data', async () => {
  const runs: [boolean, unknown][] = []
  const run: RunTool = async (_program, args, { env } = {}) => {
    runs.push([args.join(' ').includes('secretkey'), env])
    return { code: 0, stdout: 'cHJvdGVjdGVk\r\n', stderr: '' }
  }
  const folder = temporaryFolder()
  const store = dataProtection(folder, run)
  expect(await store.read()).toBeUndefined()
  await store.write('secretkey')
  expect(await readFile(join(folder, 'storage-key'), 'utf8')).toBe('cHJvdGVjdGVk')
  // The one run is that of `write`: the `read` before it found no file and started no program.
  expect(runs).toEqual([[false, { ZMBX_DATA: '{"bytes":"secretkey"}' }]])
})

test('a key that can not be read now is not taken for a missing one', async () => {
  const folder = temporaryFolder()
  // A folder in the file's place makes reading fail with something other than "not found". Taken
  // for a missing key, it would be replaced by a new one, and everything encrypted before would be
  // lost.
  await mkdir(join(folder, 'storage-key'))
  await expect(dataProtection(folder, secretTool({})).read()).rejects.toThrow('EISDIR')
})
