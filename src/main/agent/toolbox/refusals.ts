/** What an agent is told when it may not write somewhere, so that it does something better next. */
import { posix } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'

/** A capability that owns its session lets the agent write the files that it names, and no others. */
export function assertWritableFile(relativePath: string, writableFiles: string[] | undefined, action: string) {
  const allowed = writableFiles?.map((file) => file.replaceAll('\\', '/').replace(/^\.\//, ''))
  if (!allowed || allowed.includes(relativePath)) return
  const list = allowed.map((file) => `\`${file}\``).join(', ')
  const target = allowed.length === 1 ? list : 'those files'
  throw new Error(
    `Refusing to ${action} ${relativePath}: this session writes ${list} and nothing else. Put the whole thing in ${target} instead — a second file is not loaded and the work in it is lost.`,
  )
}

/** A pipe, a socket or a device. */
export function notRegular(path: string): Error {
  return new Error(`${path} is no regular file: there is nothing in it to read or change.`)
}

/** A model that reads only "EACCES" or "EBUSY" tries other paths for ever. */
export async function reportingHostDenials<Result>(
  action: string,
  path: string,
  workspaceDir: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    const message = extractMessage(error)
    if (process.platform === 'win32' && message.startsWith('EBUSY')) {
      throw new Error(
        `Cannot ${action} ${path}: another program is using it. Ask the user to close it there, then try again.`,
        { cause: error },
      )
    }
    const [code] = /^(EPERM|EACCES|EROFS)\b/.exec(message) ?? []
    // A link that leads out of the workspace is refused under the same code, and no right would help there.
    if (!code || message.includes('outside')) throw error
    throw new Error(
      `Cannot ${action} ${path}: the operating system denied access to the workspace folder on disk (${code}). The path is correct, so retrying with a different one will not help. Report this to the user: the app needs permission for ${workspaceDir}, or they should pick a workspace folder outside a protected location (on macOS the Documents, Desktop and Downloads folders are protected).`,
      { cause: error },
    )
  }
}

/** Whether a path relative to a folder leads into it; a name may begin with two dots. */
export function staysInside(relativePath: string): boolean {
  return !posix.isAbsolute(relativePath) && relativePath.split('/')[0] !== '..'
}
