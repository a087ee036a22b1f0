import type { ErrorDetails } from '../../types/services.ts'

/** The end of what a failed program wrote: that is where it says what it missed. */
export function lastWords({ stderr, stdout }: ErrorDetails): string | undefined {
  return (stderr || stdout || '').trim().split('\n').at(-1)?.trim() || undefined
}
