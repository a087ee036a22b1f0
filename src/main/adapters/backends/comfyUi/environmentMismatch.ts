/**
 * An environment that doesn't match its lock may still work, so ComfyUI is started all the same. What was found is told
 * with the service, and above the reason when the start has failed.
 */
import type { ErrorDetails } from '../../../../common/types/services.ts'
import type { BackendCheckDetails } from '../../install/python/environments.ts'
import { withApplicationControlHint } from '../applicationControl.ts'

/**
 * The check's exit code, sync action and output become the details shown with the service. No time
 * is measured here, so the duration is 0, and a caller can pass now to fix the timestamp.
 */
export function mismatchDetails(
  venv: string,
  { exitCode, action, stdout, stderr }: BackendCheckDetails,
  now = new Date(),
): ErrorDetails {
  // Undefined or blank text gives an empty list, so no heading stands without content. Otherwise a
  // blank line, the heading and the untrimmed text are added.
  const told = (title: string, text: string | undefined) => (text?.trim() ? ['', `=== ${title} ===`, text] : [])
  return withApplicationControlHint({
    command: 'ComfyUI environment check',
    exitCode,
    stdout: [
      `Virtual environment detected at: ${venv}`,
      `Environment check failed (exit code: ${exitCode})`,
      `Sync action: ${action}`,
      '',
      "The Python environment exists but doesn't match the expected configuration.",
      'This may cause ComfyUI to fail during startup.',
      '',
      'Recommendation: Reinstall ComfyUI to ensure the environment matches the expected state.',
      ...told('UV Check Details', stdout),
    ].join('\n'),
    stderr: [
      `Environment mismatch detected. The virtual environment at ${venv} exists but doesn't match the expected lockfile state.`,
      ...told('UV Check Output', stderr),
    ].join('\n'),
    timestamp: now.toISOString(),
    duration: 0,
  })
}

/**
 * Either argument stays unchanged; without a failure the mismatch itself is returned.
 */
export function mergeDetails(mismatch: ErrorDetails, failure: ErrorDetails | null | undefined): ErrorDetails {
  if (!failure) return mismatch
  const both = (stream: 'stdout' | 'stderr') =>
    [
      '=== Environment Mismatch Warning ===',
      mismatch[stream],
      '',
      '=== Startup Error Details ===',
      failure[stream] || `No ${stream} output`,
    ].join('\n')
  // The order of the spreads matters: the failure's command, exit code and time replace those of
  // the check, and then the joined streams replace both, so neither output is lost.
  return withApplicationControlHint({ ...mismatch, ...failure, stdout: both('stdout'), stderr: both('stderr') })
}
