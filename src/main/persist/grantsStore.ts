/**
 * What the user has consented to in advance, by grant key. Every change is announced once it is written, so that the
 * settings page shows what the file holds. An unreadable file reads as no grants: the user is asked again.
 */
import { isRecord } from '../../common/lib/isRecord.ts'
import {
  PermissionGrantsFileSchema,
  type PermissionGrant,
  type PermissionGrantOrigin,
  type PermissionGrantsFile,
} from '../../common/types/permissions.ts'
import type { Found } from './kit/fileChanges.ts'
import { makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type StoreDeps } from './kit/storeSide.ts'
import { getPermissionGrantsDemoFile, getPermissionGrantsFile } from './userDataPaths.ts'

/** A map, never an object: a key may be named like a member of every object. */
type Grants = Map<string, PermissionGrant>

export function createGrantsStore(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'permissions',
    getPath: getPermissionGrantsFile,
    getDemoPath: getPermissionGrantsDemoFile,
    wipeFailed: 'demo permission-grants wipe failed',
  })
  const grantsFile = makeJsonDocument({
    side,
    schema: PermissionGrantsFileSchema,
    unreadable: 'permission-grants file failed schema; treated as empty',
  })

  /** Newest first. */
  async function listPermissionGrants(): Promise<PermissionGrant[]> {
    return [...grantsOf(await grantsFile.read()).values()].sort((one, other) => other.createdAt - one.createdAt)
  }

  async function hasPermissionGrant(key: string): Promise<boolean> {
    assertSafeGrantKey(key)
    return grantsOf(await grantsFile.read()).has(key)
  }

  async function grantPermission(key: string, origin: PermissionGrantOrigin): Promise<PermissionGrant> {
    return storeGrant(key, { origin })
  }

  async function revokePermissionGrant(key: string): Promise<void> {
    assertSafeGrantKey(key)
    await changeGrants((grants) => void grants.delete(key))
  }

  /** Puts a revoked grant back as it was, its date included. */
  async function restorePermissionGrant(grant: PermissionGrant): Promise<PermissionGrant> {
    return storeGrant(grant.key, grant)
  }

  /** The one-time upload of what the window kept by itself. What is there stays. Answers how many were added. */
  async function migratePermissionGrants(given: Record<string, unknown>): Promise<number> {
    const added = await grantsFile.change((found) => {
      const grants = grantsOf(found)
      const fresh = Object.entries(given).filter(([key]) => isSafeGrantKey(key) && !grants.has(key))
      for (const [key, grant] of fresh) grants.set(key, toGrant(key, grant))
      return { result: fresh.length, ...(fresh.length > 0 && { write: toFile(grants) }) }
    })
    if (added > 0) deps.emitStored('grants')
    return added
  }

  async function storeGrant(key: string, given: Partial<PermissionGrant>): Promise<PermissionGrant> {
    assertSafeGrantKey(key)
    const grant = toGrant(key, given)
    await changeGrants((grants) => void grants.set(key, grant))
    return grant
  }

  async function changeGrants(change: (grants: Grants) => void): Promise<void> {
    await grantsFile.write((found) => {
      const grants = grantsOf(found)
      change(grants)
      return toFile(grants)
    })
    deps.emitStored('grants')
  }

  return {
    listPermissionGrants,
    hasPermissionGrant,
    grantPermission,
    revokePermissionGrant,
    restorePermissionGrant,
    migratePermissionGrants,
    wipeDemo: side.wipeDemo,
  }
}

function grantsOf(found: Found<PermissionGrantsFile>): Grants {
  return new Map(found.status === 'ok' ? Object.entries(found.document.grants) : [])
}

function toFile(grants: Grants): PermissionGrantsFile {
  return { schemaVersion: 1, grants: Object.fromEntries(grants) }
}

/** Older versions of the window may hand in anything. */
function toGrant(key: string, given: unknown): PermissionGrant {
  const { origin, createdAt } = isRecord(given) ? given : {}
  return {
    key,
    origin: origin === 'pre-grant' ? 'pre-grant' : 'remember',
    createdAt: Number.isFinite(createdAt) ? Number(createdAt) : Date.now(),
  }
}

function isSafeGrantKey(key: string): boolean {
  return key.length >= 1 && key.length <= 200 && !/[/\\]/.test(key)
}

function assertSafeGrantKey(key: string): void {
  if (!isSafeGrantKey(key)) throw new Error(`invalid permission grant key: ${key}`)
}
