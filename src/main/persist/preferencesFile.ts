/**
 * The user's preferences: one small file with a section for each store of the window, whose payload only that store
 * understands. They are best effort: without a usable file every store starts from its defaults.
 */
import { z } from 'zod'
import { isRecord } from '../../common/lib/isRecord.ts'
import { keepUnusableFile } from '../kernel/files/atomicFile.ts'
import type { Found } from './kit/fileChanges.ts'
import { makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type Place, type StoreDeps } from './kit/storeSide.ts'
import { getPreferencesDemoFile, getPreferencesFile } from './userDataPaths.ts'

const PREFERENCE_SECTION_PATTERN = /^[\w.-]+$/
const MAX_SECTION_LENGTH = 100

/** Taken as it is, not copied field by field: a section may be named like a member of every object. */
const SectionsSchema = z.custom<Record<string, unknown>>(isRecord)
const PreferencesFileSchema = z.object({ schemaVersion: z.literal(1), sections: SectionsSchema })
type PreferencesFile = z.infer<typeof PreferencesFileSchema>

interface AllPreferences {
  sections: Record<string, unknown>
  /** Why there are none, which the user has been told. What the disk refuses now, it may give by the next write. */
  unread?: 'damaged' | 'refused'
}

export function createPreferencesFile(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'preferences',
    getPath: getPreferencesFile,
    getDemoPath: getPreferencesDemoFile,
    wipeFailed: 'demo preferences wipe failed',
  })
  const preferences = makeJsonDocument({
    side,
    schema: PreferencesFileSchema,
    unreadable: 'preferences file failed schema; treated as empty',
    keepsUnwritten: true,
  })

  /** Whoever waits for the file asks for it again and again. */
  let isTold = false

  async function readAllPreferences(): Promise<AllPreferences> {
    const found = await preferences.read()
    const wasTold = isTold
    isTold = found.status === 'unreadable'
    if (found.status !== 'unreadable') return { sections: Object.fromEntries(sectionsOf(found)) }
    if (!wasTold) {
      side.tellUser({ code: 'preferences/unreadable', values: { path: keepUnreadable(side.placeToRead()) } })
    }
    return { sections: {}, unread: found.refusal ? 'refused' : 'damaged' }
  }

  async function readPreferenceSection(section: string): Promise<unknown> {
    assertSafeSection(section)
    return sectionsOf(await preferences.read()).get(section)
  }

  async function writePreferenceSection(section: string, value: unknown): Promise<void> {
    assertSafeSection(section)
    await preferences.write((found) => withSection(found, section, value))
  }

  /** The one-time upload of what the window kept by itself. Answers whether it was written: what is there stays. */
  async function migratePreferenceSection(section: string, payload: unknown): Promise<boolean> {
    assertSafeSection(section)
    return preferences.change((found) =>
      sectionsOf(found).has(section)
        ? { result: false }
        : { write: withSection(found, section, payload), result: true },
    )
  }

  return {
    readAllPreferences,
    readPreferenceSection,
    writePreferenceSection,
    migratePreferenceSection,
    wipeDemo: side.wipeDemo,
  }
}

/** Where the user's data are from now on: the next write takes the file's own place. */
function keepUnreadable(file: Place): string {
  try {
    return keepUnusableFile(file.path)
  } catch {
    return file.path
  }
}

function assertSafeSection(section: string): void {
  if (typeof section === 'string' && section.length <= MAX_SECTION_LENGTH && PREFERENCE_SECTION_PATTERN.test(section))
    return
  throw new Error(`invalid preference section: ${section}`)
}

function sectionsOf(found: Found<PreferencesFile>): Map<string, unknown> {
  return new Map(found.status === 'ok' ? Object.entries(found.document.sections) : [])
}

function withSection(found: Found<PreferencesFile>, section: string, value: unknown): PreferencesFile {
  return { schemaVersion: 1, sections: Object.fromEntries(sectionsOf(found).set(section, value)) }
}
