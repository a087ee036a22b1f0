import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'

/** For the user, as a sentence: why a file could not be written. */
export function whyNotWritten(error: unknown): string {
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT')) return 'The disk is full.'
  if (hasErrorCode(error, 'EACCES', 'EPERM', 'EROFS')) return 'Zembrix has no right to write there.'
  return extractMessage(error)
}
