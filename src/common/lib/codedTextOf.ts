/** What the main process says to people as it travels. The window has no use for its English, and opens without it. */
import type { TextCode } from './codedTexts.ts'
import { hasErrorCode } from './hasErrorCode.ts'
import { isRecord } from './isRecord.ts'

/** A value may be a text with a code of its own, such as the reason within a failure. No interface: it has to pass as JSON. */
export type CodedText = {
  code: TextCode
  values?: Record<string, string | number | CodedText>
}

/** The code of whatever was thrown or answered, if it has one. By shape: it crosses processes. */
export function codedTextOf(failed: unknown): CodedText | undefined {
  const coded = isRecord(failed) ? failed.coded : undefined
  if (isCodedText(coded)) return coded
  // Anything that writes may run into it.
  return hasErrorCode(failed, 'ENOSPC', 'EDQUOT') ? { code: 'file/disk-full' } : undefined
}

function isCodedText(value: unknown): value is CodedText {
  return isRecord(value) && typeof value.code === 'string'
}
