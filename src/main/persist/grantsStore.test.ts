import { beforeEach, expect, test } from 'vitest'
import {
  grantPermission,
  hasPermissionGrant,
  listPermissionGrants,
  migratePermissionGrants,
  resetPermissionGrants,
  restorePermissionGrant,
  revokePermissionGrant,
  setPermissionGrantsDeps,
} from './grantsStore.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()
const stored: string[] = []

beforeEach(() => {
  stored.length = 0
  resetPermissionGrants()
  setPermissionGrantsDeps({ logger: { warn() {} }, emitStored: (kind) => void stored.push(kind) })
})

const REMOTE = 'download:remote-turns'
const VIDEO = 'vram-warning:LTX-Video'

test('a revoked grant comes back with its date, and every change is announced', async () => {
  const granted = await grantPermission(VIDEO, 'pre-grant')
  await revokePermissionGrant(VIDEO)
  expect(await hasPermissionGrant(VIDEO)).toBe(false)
  await restorePermissionGrant({ key: REMOTE, origin: 'remember', createdAt: 5 })
  await restorePermissionGrant(granted)
  expect(await listPermissionGrants()).toEqual([granted, { key: REMOTE, origin: 'remember', createdAt: 5 }])
  expect(stored).toEqual(['grants', 'grants', 'grants', 'grants'])
})

test('an upload adds only grants that are missing and can have a key', async () => {
  await restorePermissionGrant({ key: REMOTE, origin: 'pre-grant', createdAt: 9 })
  const old = {
    [REMOTE]: { origin: 'remember' },
    [VIDEO]: { key: 'other', origin: 'odd', createdAt: 5 },
    'a/b': {},
    ['x'.repeat(201)]: {},
  }
  expect(await migratePermissionGrants(old)).toBe(1)
  expect(await migratePermissionGrants(old)).toBe(0)
  expect(await listPermissionGrants()).toEqual([
    { key: REMOTE, origin: 'pre-grant', createdAt: 9 },
    { key: VIDEO, origin: 'remember', createdAt: 5 },
  ])
  expect(stored).toEqual(['grants', 'grants'])
})

test('nothing is granted by a name that every object has', async () => {
  expect(await hasPermissionGrant('toString')).toBe(false)
  await expect(hasPermissionGrant('../escape')).rejects.toThrow('invalid permission grant key: ../escape')
  await expect(grantPermission('', 'remember')).rejects.toThrow('invalid permission grant key: ')
})

test('an unreadable file grants nothing and is set aside', async () => {
  await data.put('permission-grants.json', '{"schemaVersion":1,"gra')
  expect(await listPermissionGrants()).toEqual([])
  const grant = await grantPermission(VIDEO, 'remember')
  expect(await data.json('permission-grants.json')).toEqual({ schemaVersion: 1, grants: { [VIDEO]: grant } })
  expect(await data.names()).toEqual(['permission-grants.json', 'permission-grants.json.unreadable-TIME'])
})
