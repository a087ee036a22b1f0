/** Turns any failure of an install step into the details that the window shows. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf, inEnglish } from '../../../common/lib/codedTexts.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type { ErrorDetails } from '../../../common/types/services.ts'
import { ProcessError } from '../install/processes/osProcessHelper.ts'
import { adviceFromError, applicationControlAdvice, type Advice } from './applicationControl.ts'
import { obstacleIn } from './obstacles.ts'

const LIBRARY_MISSING = { code: 'program/no-library' } as const
/** Windows says this of a library whose own libraries are missing, in the user's language but with its number. */
const NO_MODULE = /\[WinError 126\]/

function libraryAdvice(text: string): Advice {
  return NO_MODULE.test(text) ? { hint: inEnglish(LIBRARY_MISSING), codedHint: LIBRARY_MISSING } : {}
}

/** The context names the step, such as "download operation". */
export function createEnhancedErrorDetails(error: unknown, context?: string): ErrorDetails {
  if (error instanceof ProcessError) {
    const {
      command,
      args,
      exitCode,
      stdout,
      stderr,
      timestamp,
      duration,
      spawnCode: code,
      spawnSyscall: syscall,
    } = error.result
    return {
      command: [command, ...args].join(' '),
      exitCode,
      stdout,
      stderr,
      timestamp,
      duration,
      ...libraryAdvice(stderr),
      ...applicationControlAdvice({ text: `${stdout}\n${stderr}`, code, syscall }),
    }
  }
  const timestamp = new Date().toISOString()
  const coded = codedTextOf(error)
  const advice = {
    ...(coded && { hint: inEnglish(coded), codedHint: coded }),
    ...libraryAdvice(String(error)),
    ...adviceFromError(error),
  }
  if (!(error instanceof Error)) {
    return { command: context ?? 'Unknown operation', stderr: String(error), timestamp, ...advice }
  }
  const stack = error.stack?.split('\n').slice(0, 5).join('\n')
  return {
    timestamp,
    ...classify(error.message, context),
    stderr: error.message,
    ...(stack && { stdout: `Stack trace:\n${stack}` }),
    ...advice,
  }
}

/** Details of a failed installation, with advice where the user can do something about it. */
export function withNextStep(details: ErrorDetails): ErrorDetails {
  const code = obstacleIn(details.stderr ?? '')
  return details.hint || !code ? details : { ...details, hint: inEnglish({ code }), codedHint: { code } }
}

/** The same for whoever shows a failure in a line: it carries the advice, else the program's last words. */
export function explained(error: unknown): Error {
  const details = withNextStep(createEnhancedErrorDetails(error))
  const words = new Error(lastWords(details) ?? extractMessage(error), { cause: error })
  return details.codedHint ? Object.assign(words, { coded: details.codedHint }) : words
}

/** The first rule that fits counts; the order matters, since one message can fit several. */
function classify(message: string, context: string | undefined): Pick<ErrorDetails, 'command' | 'exitCode'> {
  const has = (...words: string[]) => words.some((word) => message.includes(word))
  const label = (kind: string, otherwise: string, separator = ': ') =>
    context ? `${kind}${separator}${context}` : otherwise
  const code = (found: string | undefined) => (found === undefined ? {} : { exitCode: Number(found) })

  if (has('Failed to download', 'fetch')) {
    const status = /(\d{3})\s*(?:Not Found|Forbidden|Internal Server Error|Bad Gateway|Service Unavailable)/i.exec(
      message,
    )
    return { command: label('Download from', 'Network request', ' '), ...code(status?.[1]) }
  }
  if (has('powershell', 'Expand-Archive', 'extract')) {
    return {
      command: label('PowerShell extraction', 'PowerShell command'),
      ...code(/exit code (\d+)/i.exec(message)?.[1]),
    }
  }
  if (has('ENOENT', 'EACCES', 'EPERM')) {
    return {
      command: label('File operation', 'File system operation'),
      exitCode: has('ENOENT') ? 2 : has('EACCES') ? 13 : 1,
    }
  }
  if (has('git', 'clone', 'checkout')) return { command: label('Git operation', 'Git command') }
  return { command: context ?? 'Unknown operation' }
}
