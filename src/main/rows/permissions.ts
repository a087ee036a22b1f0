/** Consent: what the window asks for, the grants that settle a question in advance, and the answers to questions. */
import { isRecord } from '../../common/lib/isRecord.ts'
import type { PauseReason, PauseReasonKind } from '../../common/types/lifecycle.ts'
import { PermissionGrantOriginSchema } from '../../common/types/permissions.ts'
import type { permissionsRows } from '../../common/types/rows/permissions.ts'
import { duringPage } from '../kernel/window/duringPage.ts'
import type { Questions } from '../kernel/window/questions.ts'
import { demand, mutation, okWith } from '../kernel/wire/answers.ts'
import { ipcErrorText, type InvokeHandlers, type SendHandlers } from '../kernel/wire/ipc.ts'
import type { Permissions } from '../permissions/permissions.ts'

export interface PermissionsDeps extends Permissions, Pick<Questions, 'answer'> {}

export function buildPermissionsRegistry(deps: PermissionsDeps): InvokeHandlers<typeof permissionsRows> {
  // The checks with demand sit inside the work that is wrapped, so a failed one comes back as an
  // answer with success false and its message, and the permission store is not reached.
  return {
    'permissions:requestDownload': async ({ sender }, models, options) => {
      try {
        demand(Array.isArray(models), 'download models must be an array')
        // Without a key the question is charged to the turn whose request the window is handling.
        const owner = options?.conversationKey ? { conversationKey: options.conversationKey } : {}
        // An empty conversationKey counts as none, because the key is spread in only when it is
        // truthy. The signal that duringPage supplies goes along with the question, so its end can
        // be tied to the page that asked.
        await duringPage(sender, (signal) => deps.requestDownloadConsent(models, { ...owner, signal }))
        return { success: true }
      } catch (error) {
        // The flag parts a refusal from a failure. An error that carries cancelled: true gives
        // cancelled true; a plain Error('offline'), or the failed check above, gives false.
        return { success: false, error: ipcErrorText(error), cancelled: isRecord(error) && error.cancelled === true }
      }
    },
    'permissions:requestVramWarning': ({ sender }, request) =>
      okWith(async () => {
        // The empty object stands in for a missing request: both fields are then undefined and the
        // check below answers, where taking them from undefined would throw a TypeError.
        const { presetName, message } = request ?? {}
        const areTexts = typeof presetName === 'string' && typeof message === 'string'
        demand(areTexts, 'vram warning request needs presetName and message')
        const confirmed = await duringPage(sender, (signal) =>
          deps.requestVramWarningConsent({ presetName, message }, signal),
        )
        return { confirmed }
      }),
    'permissions:list': () => okWith(async () => ({ grants: await deps.listGrants() })),
    'permissions:grant': (_context, key, origin) =>
      okWith(async () => {
        demand(typeof key === 'string', 'grant key must be a string')
        // The schema decides what an origin may be, so a value such as 'always' is answered with
        // this message and no grant is stored.
        demand(PermissionGrantOriginSchema.safeParse(origin).success, 'grant origin must be remember or pre-grant')
        return { grant: await deps.grant(key, origin) }
      }),
    'permissions:revoke': (_context, key) =>
      mutation(() => {
        demand(typeof key === 'string', 'grant key must be a string')
        return deps.revoke(key)
      }),
    'permissions:restore': (_context, previous) =>
      okWith(async () => {
        // Of the grant only the key is checked here. The other fields go to restore as they came.
        demand(isRecord(previous) && typeof previous.key === 'string', 'restore payload must be a grant')
        return { grant: await deps.restore(previous) }
      }),
    'permissions:migrate': (_context, incoming) =>
      mutation(() => {
        demand(isRecord(incoming), 'migrate payload must be an object')
        return deps.migrateGrants(incoming)
      }),
    'permissions:respond': (_context, payload) => deps.answer(payload),
  }
}

/** Keyed by the kind, so that none can be missed. */
const PAUSE_KINDS: Record<PauseReasonKind, true> = {
  download: true,
  'vram-warning': true,
  confirmation: true,
  question: true,
}
/**
 * Counted in UTF-16 units, as slice does: of a summary of 250 characters x, the first 200 are
 * kept.
 */
const LONGEST_SUMMARY = 200

export function buildPermissionsSendRegistry(deps: {
  setAwaitingUser(conversationKey: string, waiting: boolean, reason?: PauseReason): void
}): SendHandlers<typeof permissionsRows> {
  return {
    'permissions:awaitingUser': (_context, conversationKey, waiting, reason) => {
      // A send has no answer to carry an error, so a malformed report is dropped. The text 'true'
      // is not a boolean and changes no wait.
      if (typeof conversationKey !== 'string' || typeof waiting !== 'boolean') return
      // When the wait ends, the reason is left out even if the window sent one.
      deps.setAwaitingUser(conversationKey, waiting, waiting ? validPauseReason(reason) : undefined)
    },
  }
}

/** A reason that can't be used doesn't undo the wait. */
function validPauseReason(reason?: PauseReason): PauseReason | undefined {
  const { kind, summary } = reason ?? {}
  // Object.hasOwn keeps inherited names such as 'toString' from passing as a kind, which the in
  // operator would allow. For 'sleep' the result is undefined, and the caller still reports the
  // wait.
  if (kind === undefined || !Object.hasOwn(PAUSE_KINDS, kind)) return undefined
  // An empty summary, or one that is not a text, is left out, and the kind still goes through.
  return typeof summary === 'string' && summary !== '' ? { kind, summary: summary.slice(0, LONGEST_SUMMARY) } : { kind }
}
