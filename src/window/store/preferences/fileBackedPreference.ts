/**
 * Ties fields of a store to one section of a file that the main process owns, by default the preferences. They are read
 * once before the window mounts; the copy that an older version kept in the browser's storage is uploaded once, when
 * the file never had the section; from then on each change is written a moment later.
 */
import { onScopeDispose, readonly, ref, watch, type Ref } from 'vue'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { IpcMutationResult, IpcOkWith } from '../../../common/types/rows.ts'
import { demandSuccess } from '../../lib/answers.ts'
import { readPreferences } from '../../lib/openingReads.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { isSameKind } from '../../lib/storage/persistPick.ts'
import { reportPersistFailure } from './forwardPersist.ts'
import { captureLegacyFields } from './legacyFields.ts'

const WRITE_DELAY_MS = 300
/** For a file that the disk doesn't give. */
const READ_AGAIN_MS = 2000

type Section = Record<string, unknown>

/** The file's owner. Its `migrate` writes only a section that the file doesn't have. */
export interface FileBackedPreferencesApi {
  read(): Promise<IpcOkWith<{ sections: Section; unread?: 'damaged' | 'refused' }>>
  migrate(section: string, payload: unknown): Promise<IpcMutationResult>
  write(section: string, value: unknown): Promise<IpcMutationResult>
}

export interface FileBackedPreferenceOptions {
  section: string
  /** The fields by their names in the section. */
  refs: Record<string, Ref>
  /** Where the browser's storage had them before. */
  legacyKey?: string
  /** Other fields live under that key as well. */
  legacySlim?: boolean
  /** For a file that always has the section: upload the old copy all the same. */
  alwaysMigrateLegacy?: boolean
  /** Leaves out what doesn't belong in the file. A change to only that writes nothing. */
  toFile?: (section: Section) => Section
  /** The fields are large, and replaced at every change: nobody looks inside to see whether there is one. */
  areReplaced?: boolean
  /** What tells the entries of a list apart, for fields that are lists of what the user has made. */
  entryName?: (entry: unknown) => string
  api?: FileBackedPreferencesApi
  /** The file could only be read after the store had begun with its defaults. */
  readLate?: () => void
  /** First part of every error code, and the store's name in log lines. */
  errorScope?: string
}

export interface FileBackedPreference {
  /** Never fails; later calls share the first. */
  init(): Promise<void>
  /** Resolves when the file has every change so far, or has refused it. */
  save(): Promise<void>
  hydrated: Readonly<Ref<boolean>>
  /** Happens by itself when the store ends that made it. */
  dispose(): void
  /** What the browser's storage held under the legacy key when the store was made. */
  legacyRaw: string | null
}

export function makeFileBackedPreference(options: FileBackedPreferenceOptions): FileBackedPreference {
  const { section: name, refs, alwaysMigrateLegacy = false, areReplaced = false } = options
  const scope = options.errorScope ?? 'preferences'
  const api = options.api ?? hostApi.preferences
  const toFile = options.toFile ?? ((section) => section)
  const legacy =
    options.legacyKey === undefined
      ? undefined
      : captureLegacyFields(options.legacyKey, Object.keys(refs), options.legacySlim ?? false)

  const defaults = new Map(Object.entries(refs).map(([key, field]) => [key, field.value]))
  const hydrated = ref(false)
  let initialising: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let writing: Promise<void> | undefined
  /** The section as the file has it, and as it will have it when the write in flight has landed. */
  let storedText = ''
  let textInFlight: string | undefined
  /** After a failed read: the fields as they were then, which tells what the user has changed since. */
  let unreadFields: Map<string, unknown> | undefined
  /** Why the main process can't read the file, which it has told the user. */
  let unread: 'damaged' | 'refused' | undefined
  let nextRead: ReturnType<typeof setTimeout> | undefined

  /** Tells one state of some fields from another. */
  const toText = (fields: Section) => (areReplaced ? Object.values(fields).map(nameOf).join() : JSON.stringify(fields))
  const takeSnapshot = () => {
    const section = toFile(Object.fromEntries(Object.entries(refs).map(([key, field]) => [key, field.value])))
    return areReplaced ? section : cloneForIpc(section)
  }
  const report = (
    error: unknown,
    failure: 'read-failed' | 'migrate-failed' | 'write-failed',
    technicalMessage: string,
  ) => reportPersistFailure(error, { code: `${scope}/${failure}`, technicalMessage })

  async function readSections(read = () => api.read()): Promise<Section | undefined> {
    try {
      const answer = await read()
      if (!answer.success) return undefined
      unread = answer.unread
      return unread ? undefined : answer.sections
    } catch {
      return undefined
    }
  }

  function fill(section: Section) {
    for (const [key, field] of Object.entries(refs)) {
      const isUsable = Object.hasOwn(section, key) && isSameKind(section[key], defaults.get(key))
      if (isUsable) field.value = withChanges(section[key], key, field.value)
    }
  }

  /** What the user has changed since a failed read goes over what the file has: of several entries only the changed ones. */
  function withChanges(stored: unknown, key: string, current: unknown): unknown {
    return unreadFields ? merge(stored, unreadFields.get(key), current) : stored
  }

  function merge(stored: unknown, before: unknown, current: unknown): unknown {
    const isSame = (one: unknown, other: unknown) => toText({ field: one }) === toText({ field: other })
    if (isSame(before, current)) return stored
    const { entryName } = options
    if (entryName && Array.isArray(stored) && Array.isArray(before) && Array.isArray(current)) {
      const byName = (list: unknown[]) => Object.fromEntries(list.map((entry) => [entryName(entry), entry]))
      return Object.values(merge(byName(stored), byName(before), byName(current)) as Section)
    }
    if (!isRecord(stored) || !isRecord(before) || !isRecord(current)) return current
    const changed = Object.entries(current).filter(([name, value]) => !isSame(before[name], value))
    // An entry that is new here may be one that the file has, with all that was chosen for it before.
    const merged = changed.map(([name, value]) => [name, merge(stored[name], before[name] ?? {}, value)])
    return { ...stored, ...Object.fromEntries(merged) }
  }

  /** Answers the section that the file has now. */
  async function uploadLegacy(fromFile: Section | undefined): Promise<Section | undefined> {
    const payload = legacy?.read()
    if (!payload) {
      legacy?.forget()
      return fromFile
    }
    if (!fromFile) fill(payload)
    const message = `the '${name}' legacy upload failed; keeping the key to retry`
    try {
      demandSuccess(await api.migrate(name, toFile(cloneForIpc(payload))), message)
    } catch (error) {
      report(error, 'migrate-failed', message)
      return fromFile
    }
    legacy?.forget()
    if (isDemoModeActive()) {
      // Such a run changes no file of the user's, but shall look as the user left it.
      fill(payload)
    } else if (fromFile) {
      const merged = (await readSections())?.[name]
      if (isRecord(merged)) {
        fill(merged)
        return merged
      }
    }
    return fromFile
  }

  /** Takes over what the file has, then what only the old copy has. Answers whether that leaves something to write. */
  async function adopt(sections: Section): Promise<boolean> {
    let fromFile = isRecord(sections[name]) ? sections[name] : undefined
    if (fromFile) fill(fromFile)
    if (legacy && (!fromFile || alwaysMigrateLegacy)) fromFile = await uploadLegacy(fromFile)
    storedText = toText(takeSnapshot())
    const known = fromFile
    const missing = known ? Object.entries(legacy?.read() ?? {}).filter(([key]) => !Object.hasOwn(known, key)) : []
    fill(Object.fromEntries(missing))
    return missing.length > 0
  }

  async function hydrate() {
    const sections = await readSections(options.api ? undefined : readPreferences)
    const hasGaps = sections ? await adopt(sections) : false
    if (!sections) {
      const message = `the ${scope} file store did not answer; defaults apply this session`
      if (!unread) report(new Error('preferences read failed'), 'read-failed', message)
      unreadFields = new Map(
        Object.entries(refs).map(([key, { value }]) => [key, areReplaced ? value : cloneForIpc(value)]),
      )
      storedText = toText(takeSnapshot())
    }
    hydrated.value = true
    if (hasGaps) scheduleWrite()
  }

  function scheduleWrite() {
    if (!hydrated.value) return
    clearTimeout(timer)
    timer = setTimeout(() => (writing ? scheduleWrite() : void write()), WRITE_DELAY_MS)
  }

  function write() {
    clearTimeout(timer)
    timer = undefined
    const current = writeChanges().finally(() => {
      if (writing === current) writing = undefined
    })
    return (writing = current)
  }

  async function writeChanges() {
    try {
      if (toText(takeSnapshot()) === (textInFlight ?? storedText)) return
      if (unreadFields) await readBeforeFirstWrite()
      if (unreadFields && unread === 'refused') {
        // A write would wait for the disk as well, and then put the defaults over what the file holds.
        clearTimeout(nextRead)
        nextRead = setTimeout(scheduleWrite, READ_AGAIN_MS)
        return
      }
      const snapshot = takeSnapshot()
      textInFlight = toText(snapshot)
      demandSuccess(await api.write(name, snapshot), 'the write was refused')
      storedText = toText(snapshot)
      unreadFields = undefined
      if (!alwaysMigrateLegacy) legacy?.forget()
    } catch (error) {
      report(error, 'write-failed', `the ${scope} file store rejected the '${name}' write`)
    } finally {
      textInFlight = undefined
    }
  }

  /** A read that failed once must not cost what the file holds: only what the user has changed since goes over it. */
  async function readBeforeFirstWrite() {
    const sections = await readSections()
    if (sections) {
      await adopt(sections)
      options.readLate?.()
    }
    // What `adopt` compares with has the change in it, which isn't written yet and may fail to be.
    storedText = ''
  }

  /** The page is going away: no time to wait for the write in flight. The main process keeps the order. */
  function writeNow() {
    if (hydrated.value) void write()
  }

  async function save() {
    while (writing || timer !== undefined) await (writing ?? write())
  }

  const stopWatching = watch(Object.values(refs), scheduleWrite, { deep: !areReplaced })
  window.addEventListener('beforeunload', writeNow)
  onScopeDispose(dispose, true)

  function dispose() {
    stopWatching()
    clearTimeout(timer)
    clearTimeout(nextRead)
    window.removeEventListener('beforeunload', writeNow)
  }

  return {
    init: () => (initialising ??= hydrate()),
    save,
    hydrated: readonly(hydrated),
    legacyRaw: legacy?.raw ?? null,
    dispose,
  }
}

const names = new WeakMap<object, number>()
let lastName = 0

/** A number of its own for each object. */
function nameOf(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  const name = names.get(value) ?? ++lastName
  names.set(value, name)
  return name
}
