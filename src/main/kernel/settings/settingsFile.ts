/**
 * One settings file: read field by field, so that one bad value never costs the others, and written whole, so that a
 * crash or a full disk leaves the old one as it was.
 */
import { existsSync } from 'node:fs'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { LocalSettingsSchema, type LocalSettings } from '../../../common/types/settings.ts'
import { readTextSync, replaceFileSync } from '../files/atomicFile.ts'

interface SettingsFileContent {
  /** What the file says and can be used. */
  values: Partial<LocalSettings>
  /** Fields whose values are not allowed. */
  rejected: string[]
  /** Why the file, or some of it, can't be used. */
  problem?: string
}

/** Never throws; a missing file has no values and no problem. Unknown fields count for nothing. */
export function readSettingsFile(path: string): SettingsFileContent {
  let text = ''
  let content: unknown
  try {
    if (!existsSync(path)) return { values: {}, rejected: [] }
    text = withoutByteOrderMark(readTextSync(path))
    content = JSON.parse(text)
  } catch (error) {
    return { values: sharedUseIn(text), rejected: [], problem: String(error) }
  }
  if (!isRecord(content)) return { values: {}, rejected: [], problem: 'not a JSON object' }

  const values: Record<string, unknown> = {}
  const problems: string[] = []
  const rejected: string[] = []
  for (const [field, schema] of Object.entries(LocalSettingsSchema.shape)) {
    if (!Object.hasOwn(content, field)) continue
    const result = schema.safeParse(content[field])
    if (result.success) values[field] = result.data
    else {
      rejected.push(field)
      problems.push(`${field}: ${result.error.issues.map((issue) => issue.message).join(', ')}`)
    }
  }
  if (problems.length === 0) return { values, rejected }
  return { values: { ...sharedUseIn(text), ...values }, rejected, problem: problems.join('; ') }
}

/**
 * A slip in the file must not open a locked station, which would show its visitors the owner's data. So the switch, the
 * passcode and the reset between visitors count as far as the text tells them.
 */
function sharedUseIn(text: string): Partial<LocalSettings> {
  const isEnabled = /"isDemoModeEnabled"\s*:\s*"?(?:(true|1)|false|0)\b/.exec(text)
  const [, quoted, digits] = /"demoModePasscode"\s*:\s*(?:"([^"\\]+)"|(\d+))/.exec(text) ?? []
  const demoModePasscode = quoted ?? digits
  const seconds = /"demoModeResetInSeconds"\s*:\s*"?([1-9]\d*)/.exec(text)?.[1]
  return {
    ...(isEnabled && { isDemoModeEnabled: isEnabled[1] !== undefined }),
    ...(demoModePasscode && { demoModePasscode }),
    ...(seconds && { demoModeResetInSeconds: Number(seconds) }),
  }
}

/** Throws without having touched the file when the settings are invalid or can't be written. */
export function writeLocalSettingsFile(path: string, settings: LocalSettings) {
  replaceFileSync(path, JSON.stringify(LocalSettingsSchema.parse(settings), null, 2))
}
