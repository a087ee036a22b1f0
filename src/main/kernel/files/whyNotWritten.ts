import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { CodedText } from '../../../common/lib/codedTexts.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'

/** What systems say of a folder whose drive was unplugged, or whose network is gone. */
const OUT_OF_REACH = ['ENOENT', 'ENOTDIR', 'EIO', 'ENXIO', 'ENODEV', 'ENOTCONN', 'EHOSTDOWN', 'ESTALE']

/** For the user: why a file could not be written. A reason without a sentence of ours is the system's own. */
export function whyNotWritten(error: unknown, platform = process.platform): CodedText | string {
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT')) return { code: 'file/disk-full' }
  // Who may not write there fails before anything is renamed.
  const isRefusedRename =
    hasErrorCode(error, 'EACCES', 'EPERM') && (error as NodeJS.ErrnoException).syscall === 'rename'
  if (hasErrorCode(error, 'EBUSY') || (isRefusedRename && platform === 'win32')) return { code: 'file/in-use' }
  if (hasErrorCode(error, 'EACCES', 'EPERM', 'EROFS')) return { code: 'file/no-right' }
  return hasErrorCode(error, ...OUT_OF_REACH) ? { code: 'file/out-of-reach' } : extractMessage(error)
}
