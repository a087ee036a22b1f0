/**
 * Recognises that Windows application control (on Windows 11 usually Smart App Control) refused to run a part of a
 * component. Windows reports it as error 4551; the runtime has no name for that error, so a refused launch arrives as
 * a failed "spawn" with the code "UNKNOWN".
 */
import type { ErrorDetails } from '../../../common/types/services.ts'

export const APPLICATION_CONTROL_USER_MESSAGE =
  'Windows blocked part of this component from running. On Windows 11 this is usually ' +
  'Smart App Control. Turn it off under Windows Security → App & browser control → Smart App Control, then try this step again.'

const blockPattern = /application control policy has blocked|os error 4551|ERROR_VIRUS_INFECTED/i

export interface ApplicationControlEvidence {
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

export function applicationControlHint(evidence: ApplicationControlEvidence): string | undefined {
  return isApplicationControlBlock(evidence) ? APPLICATION_CONTROL_USER_MESSAGE : undefined
}

export function spawnErrorEvidence(error: unknown): ApplicationControlEvidence {
  if (typeof error === 'string') return { text: error }
  if (typeof error !== 'object' || error === null) return {}
  const { code, syscall } = error as { code?: unknown; syscall?: unknown }
  return {
    ...(error instanceof Error && { text: error.message }),
    ...(typeof code === 'string' && { code }),
    ...(typeof syscall === 'string' && { syscall }),
  }
}

export function hintFromError(error: unknown, extraText = ''): string | undefined {
  const evidence = spawnErrorEvidence(error)
  return applicationControlHint({ ...evidence, text: [evidence.text, extraText].filter(Boolean).join('\n') })
}

/** Details that already carry a hint keep it. */
export function withApplicationControlHint(details: ErrorDetails): ErrorDetails {
  if (details.hint) return details
  const hint = applicationControlHint({ text: `${details.stdout ?? ''}\n${details.stderr ?? ''}` })
  return hint ? { ...details, hint } : details
}

export interface ApplicationControlWatch {
  noteText(text: string): void
  noteError(error: unknown): void
  /** The hint, once a block was seen. */
  message(): string | undefined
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
    message: () => (blocked ? APPLICATION_CONTROL_USER_MESSAGE : undefined),
  }
}
