/**
 * What the user has allowed once and for all. The main process owns the list; this is the window's copy, which shows a change
 * at once and takes it back when the main process refuses it.
 */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { vramWarningGrantKey } from '../../../common/lib/grantKeys.ts'
import type { PermissionGrant, PermissionGrantOrigin } from '../../../common/types/permissions.ts'
import type { IpcFail, IpcOk } from '../../../common/types/rows.ts'
import { answerOf } from '../../lib/answers.ts'
import { demoAwareStorage, isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'

interface GrantBatchResult {
  done: PermissionGrant[]
  failed: PermissionGrant[]
  /** Why the first change was refused. */
  error?: string
}

type Grants = Record<string, PermissionGrant>

const LEGACY_KEY = 'permissionGrants'
/** Followed by a preset's name; the value 1 means that its memory warning was switched off. */
const LEGACY_WARNING_PREFIX = 'memoryAlertSuppress_'

export const usePermissionGrants = defineStore('permissionGrants', () => {
  const grants = ref<Grants>({})
  const list = computed(() => Object.values(grants.value).toSorted((a, b) => b.createdAt - a.createdAt))

  function put(key: string, grant: PermissionGrant | undefined): void {
    const { [key]: _, ...others } = grants.value
    grants.value = grant ? { ...others, [key]: grant } : others
  }

  /** Only this key goes back after a refusal: others may have changed meanwhile. */
  async function write(
    key: string,
    grant: PermissionGrant | undefined,
    tell: () => Promise<IpcOk | IpcFail>,
  ): Promise<IpcOk | IpcFail> {
    const before = grants.value[key]
    put(key, grant)
    const answer = await answerOf(tell())
    if (!answer.success) put(key, before)
    return answer
  }

  const grant = (key: string, origin: PermissionGrantOrigin) =>
    write(key, { key, origin, createdAt: Date.now() }, () => hostApi.permissions.grant(key, origin))
  const revoke = (key: string) => write(key, undefined, () => hostApi.permissions.revoke(key))
  /** Puts it back as it was, with its date. */
  const restore = (previous: PermissionGrant) =>
    write(previous.key, previous, () => hostApi.permissions.restore({ ...previous }))

  async function refresh(): Promise<void> {
    const answer = await hostApi.permissions.list().catch(() => null)
    if (answer?.success) grants.value = Object.fromEntries(answer.grants.map((found) => [found.key, found]))
  }

  /** The first load, and what older versions kept in the browser's storage. */
  async function init(): Promise<void> {
    await refresh()
    // A visitor's run must not take over what the owner stored.
    if (isDemoModeActive()) return
    const warnings = Object.keys(localStorage).filter((name) => name.startsWith(LEGACY_WARNING_PREFIX))
    const copy = await readLegacyCopy()
    const leftovers = { ...copy, ...switchedOffWarnings(warnings) }
    if (Object.keys(leftovers).length > 0) {
      const answer = await hostApi.permissions.migrate(leftovers).catch(() => null)
      if (!answer?.success) return
      await refresh()
    }
    if (copy) demoAwareStorage.removeItem(LEGACY_KEY)
    for (const name of warnings) localStorage.removeItem(name)
  }

  return {
    grants,
    list,
    grant,
    revoke,
    restore,
    refresh,
    init,
    has: (key: string) => key in grants.value,
    revokeAll: (wanted: readonly PermissionGrant[]) => oneByOne(wanted, ({ key }) => revoke(key)),
    restoreAll: (wanted: readonly PermissionGrant[]) => oneByOne(wanted, restore),
  }
})

async function oneByOne(
  grants: readonly PermissionGrant[],
  write: (grant: PermissionGrant) => Promise<IpcOk | IpcFail>,
): Promise<GrantBatchResult> {
  const result: GrantBatchResult = { done: [], failed: [] }
  for (const grant of grants) {
    const answer = await write(grant)
    if (answer.success) result.done.push(grant)
    else {
      result.failed.push(grant)
      result.error ??= answer.error
    }
  }
  return result
}

/** null: there is none that could be read, and what is there stays. */
async function readLegacyCopy(): Promise<Grants | null> {
  const text = demoAwareStorage.getItem(LEGACY_KEY)
  if (text === null) return null
  try {
    const { PermissionGrantsFileSchema } = await import('../../../common/types/permissions.ts')
    return PermissionGrantsFileSchema.shape.grants.parse(JSON.parse(text).grants)
  } catch {
    return null
  }
}

function switchedOffWarnings(names: string[]): Grants {
  const keys = names
    .filter((name) => localStorage.getItem(name) === '1')
    .map((name) => vramWarningGrantKey(name.slice(LEGACY_WARNING_PREFIX.length)))
  return Object.fromEntries(keys.map((key) => [key, { key, origin: 'remember', createdAt: Date.now() }]))
}
