/*
 * Runs the permission grants store against a fresh window whose main process is played by a few
 * handlers over a Map. Each test opens the store through `open`, changes grants, and compares the
 * list it shows with the expected keys. The cases cover undoing a revocation, refusals by the main
 * process, and moving old browser entries to the file. Single handlers are replaced to provoke a
 * refusal.
 */
import { expect, test } from 'vitest'
import type { PermissionGrant } from '../../../common/types/permissions.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { usePermissionGrants } from './permissionGrants.ts'

const first: PermissionGrant = { key: 'vram-warning:Video', origin: 'remember', createdAt: 1 }
const second: PermissionGrant = { key: 'vram-warning:Draft', origin: 'remember', createdAt: 2 }

/**
 * The order matters: browser entries have to be in place before `init`, which looks for them.
 * `answers` is spread last, so a test's own handler wins over the default one.
 */
async function open(answers: Answers = {}, stored: Record<string, string> = {}) {
  const file = new Map([first, second].map((grant) => [grant.key, grant]))
  freshWindow({
    'permissions:list': () => ({ success: true, grants: [...file.values()] }),
    'permissions:revoke': (key) => ({ success: file.delete(key) }) as { success: true },
    'permissions:restore': (grant) => ({ success: Boolean(file.set(grant.key, grant)) as true, grant }),
    'permissions:migrate': (incoming) => {
      // A grant that the file already has wins over an incoming one with the same key.
      for (const grant of Object.values(incoming)) if (!file.has(grant.key)) file.set(grant.key, grant)
      return { success: true }
    },
    ...answers,
  })
  for (const [name, value] of Object.entries(stored)) localStorage.setItem(name, value)
  const grants = usePermissionGrants()
  await grants.init()
  return { grants, keys: () => grants.list.map(({ key }) => key) }
}

test('a revoked permission comes back with its date', async () => {
  const { grants, keys } = await open()
  // Newest first: `second` has createdAt 2, `first` has 1, though the Map holds them the other way
  // round.
  expect(keys()).toEqual([second.key, first.key])
  expect(await grants.revoke(second.key)).toEqual({ success: true })
  expect(keys()).toEqual([first.key])
  await grants.restore(second)
  expect(grants.list).toEqual([second, first])
})

test('of two changes at once only the refused one is taken back', async () => {
  // Held open so that the list can be checked while the first revocation has no answer yet.
  const refusal = Promise.withResolvers<{ success: false; error: string }>()
  const { grants, keys } = await open({
    'permissions:revoke': (key) => (key === first.key ? refusal.promise : { success: true }),
  })
  const both = Promise.all([grants.revoke(first.key), grants.revoke(second.key)])
  // Both are gone before any answer has come, as the store removes them at once.
  expect(keys()).toEqual([])
  refusal.resolve({ success: false, error: 'locked' })
  expect(await both).toEqual([{ success: false, error: 'locked' }, { success: true }])
  expect(keys()).toEqual([first.key])
})

test('a batch goes on after a refusal and says what came of each', async () => {
  // Rejects instead of answering with `success: false`, so this covers a call that throws; its
  // message has to arrive as `error`.
  const refuseFirst = (key: string) =>
    key === first.key ? Promise.reject(new Error('locked')) : { success: true as const }
  const { grants, keys } = await open({ 'permissions:revoke': refuseFirst })
  expect(await grants.revokeAll([first, second])).toEqual({ done: [second], failed: [first], error: 'locked' })
  expect(keys()).toEqual([first.key])
})

/**
 * Only the entry with '1' becomes a grant. The one with '0' is removed without one, and `other`
 * must survive.
 */
const leftovers = { memoryAlertSuppress_Old: '1', memoryAlertSuppress_No: '0', other: '1' }

test('what older versions kept in the browser moves to the file once', async () => {
  const { keys } = await open(
    {},
    { ...leftovers, permissionGrants: JSON.stringify({ grants: { a: { ...first, key: 'a' } } }) },
  )
  // `a` copies the createdAt of `first`, 1, and comes after it on the tie.
  expect(keys()).toEqual(['vram-warning:Old', second.key, first.key, 'a'])
  expect(Object.keys(localStorage)).toEqual(['other'])
})

test.each<[string, Answers, boolean]>([
  ['the main process refuses', { 'permissions:migrate': () => ({ success: false, error: 'full' }) }, false],
  ['a visitor uses the computer', {}, true],
])('it stays where it is while %s', async (_, answers, isVisitor) => {
  // Opened before the leftovers exist, so this first `init` has nothing to move; the second one
  // below meets them under the tested condition.
  const { grants } = await open(answers)
  for (const [name, value] of Object.entries(leftovers)) localStorage.setItem(name, value)
  globalThis.__ZMBX_DEMO_MODE__ = isVisitor
  await grants.init()
  // All three browser entries remain, and the list still holds just the two grants from the file.
  expect([Object.keys(localStorage).length, grants.list.length]).toEqual([3, 2])
})
