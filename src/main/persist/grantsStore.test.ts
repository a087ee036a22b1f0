/*
 * Drives a grants store and compares what it answers, what its file holds and what it announces. A
 * new store is built before each test, and its `emitStored` pushes into one shared list, so the
 * length of that list counts the announced changes.
 */
import { beforeEach, expect, test } from 'vitest'
import { createGrantsStore } from './grantsStore.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()
const stored: string[] = []

let files: ReturnType<typeof createGrantsStore>

beforeEach(() => {
  stored.length = 0
  files = createGrantsStore(testDeps({ logger: { warn() {} }, emitStored: (kind) => void stored.push(kind) }))
})

const REMOTE = 'download:remote-turns'
const VIDEO = 'vram-warning:LTX-Video'

test('a revoked grant comes back with its date, and every change is announced', async () => {
  const granted = await files.grantPermission(VIDEO, 'pre-grant')
  await files.revokePermissionGrant(VIDEO)
  expect(await files.hasPermissionGrant(VIDEO)).toBe(false)
  await files.restorePermissionGrant({ key: REMOTE, origin: 'remember', createdAt: 5 })
  await files.restorePermissionGrant(granted)
  // REMOTE was stored before the other one came back, but the answer is sorted by date, and a
  // grant made just now is newer than 5.
  expect(await files.listPermissionGrants()).toEqual([granted, { key: REMOTE, origin: 'remember', createdAt: 5 }])
  expect(stored).toEqual(['grants', 'grants', 'grants', 'grants'])
})

test('an upload adds only grants that are missing and can have a key', async () => {
  await files.restorePermissionGrant({ key: REMOTE, origin: 'pre-grant', createdAt: 9 })
  // REMOTE is there already and keeps its origin and date. VIDEO loses the inner key, and its odd
  // origin becomes `remember`. A slash or a length of 201 rules a key out, so one of four is
  // added.
  const old = {
    [REMOTE]: { origin: 'remember' },
    [VIDEO]: { key: 'other', origin: 'odd', createdAt: 5 },
    'a/b': {},
    ['x'.repeat(201)]: {},
  }
  expect(await files.migratePermissionGrants(old)).toBe(1)
  expect(await files.migratePermissionGrants(old)).toBe(0)
  expect(await files.listPermissionGrants()).toEqual([
    { key: REMOTE, origin: 'pre-grant', createdAt: 9 },
    { key: VIDEO, origin: 'remember', createdAt: 5 },
  ])
  // One for the restored grant, one for the first upload: the second finds nothing to add, so it
  // neither writes nor announces.
  expect(stored).toEqual(['grants', 'grants'])
})

test('nothing is granted by a name that every object has', async () => {
  expect(await files.hasPermissionGrant('toString')).toBe(false)
  await expect(files.hasPermissionGrant('../escape')).rejects.toThrow('invalid permission grant key: ../escape')
  await expect(files.grantPermission('', 'remember')).rejects.toThrow('invalid permission grant key: ')
})

test('an unreadable file grants nothing and is set aside', async () => {
  // Cut off in the middle, so it can't be parsed; the grant below then starts from an empty map.
  await data.put('permission-grants.json', '{"schemaVersion":1,"gra')
  expect(await files.listPermissionGrants()).toEqual([])
  const grant = await files.grantPermission(VIDEO, 'remember')
  expect(await data.json('permission-grants.json')).toEqual({ schemaVersion: 1, grants: { [VIDEO]: grant } })
  expect(await data.names()).toEqual(['permission-grants.json', 'permission-grants.json.unreadable-TIME'])
})
