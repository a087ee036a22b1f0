/**
 * Recognises that Windows application control (on Windows 11 usually Smart App Control) refused to run a part of a
 * component. Windows reports it as error 4551; the runtime has no name for that error, so a refused launch arrives as
 * a failed "spawn" with the code "UNKNOWN".
 */
import { inEnglish } from '../../../common/lib/codedTexts.ts'
import type { ErrorDetails } from '../../../common/types/services.ts'

/** The advice, as `ErrorDetails` carry it. */
export type Advice = Pick<ErrorDetails, 'hint' | 'codedHint'>

export const APPLICATION_CONTROL_USER_MESSAGE = inEnglish({ code: 'program/blocked' })
const BLOCKED: Advice = { hint: APPLICATION_CONTROL_USER_MESSAGE, codedHint: { code: 'program/blocked' } }

const blockPattern = /application control policy has blocked|os error 4551|ERROR_VIRUS_INFECTED/i

interface ApplicationControlEvidence {
  text?: string
  code?: string
  syscall?: string
  platform?: NodeJS.Platform
}

export function isApplicationControlBlock({
  text = '',
  code,
  syscall,
  platform = process.platform,
}: ApplicationControlEvidence): boolean {
  return blockPattern.test(text) || (platform === 'win32' && code === 'UNKNOWN' && syscall === 'spawn')
}

/** Empty when Windows blocked nothing. */
export function applicationControlAdvice(evidence: ApplicationControlEvidence): Advice {
  return isApplicationControlBlock(evidence) ? BLOCKED : {}
}

function spawnErrorEvidence(error: unknown): ApplicationControlEvidence {
  if (typeof error === 'string') return { text: error }
  if (typeof error !== 'object' || error === null) return {}
  const { code, syscall } = error as { code?: unknown; syscall?: unknown }
  return {
    ...(error instanceof Error && { text: error.message }),
    ...(typeof code === 'string' && { code }),
    ...(typeof syscall === 'string' && { syscall }),
  }
}

export function adviceFromError(error: unknown, extraText = ''): Advice {
  const evidence = spawnErrorEvidence(error)
  return applicationControlAdvice({ ...evidence, text: [evidence.text, extraText].filter(Boolean).join('\n') })
}

/** Details that already carry a hint keep it. */
export function withApplicationControlHint(details: ErrorDetails): ErrorDetails {
  if (details.hint) return details
  return { ...details, ...applicationControlAdvice({ text: `${details.stdout ?? ''}\n${details.stderr ?? ''}` }) }
}

interface ApplicationControlWatch {
  noteText(text: string): void
  noteError(error: unknown): void
  /** Empty until a block was seen. */
  advice(): Advice
}

/** Watches one launch; cheap enough for every line that a starting server writes. */
export function createApplicationControlWatch(): ApplicationControlWatch {
  let blocked = false
  return {
    noteText: (text) => {
      blocked ||= isApplicationControlBlock({ text })
    },
    noteError: (error) => {
      blocked ||= isApplicationControlBlock(spawnErrorEvidence(error))
    },
    advice: () => (blocked ? BLOCKED : {}),
  }
}
