import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { WRITE_FAILURES } from '../../../common/lib/writeFailures.ts'

/** What systems say of a folder whose drive was unplugged, or whose network is gone. */
const OUT_OF_REACH = ['ENOENT', 'ENOTDIR', 'EIO', 'ENXIO', 'ENODEV', 'ENOTCONN', 'EHOSTDOWN', 'ESTALE']

/** For the user, as a sentence: why a file could not be written. */
export function whyNotWritten(error: unknown): string {
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT')) return WRITE_FAILURES.diskFull
  if (hasErrorCode(error, 'EACCES', 'EPERM', 'EROFS')) return WRITE_FAILURES.noRight
  return hasErrorCode(error, ...OUT_OF_REACH) ? WRITE_FAILURES.outOfReach : extractMessage(error)
}
