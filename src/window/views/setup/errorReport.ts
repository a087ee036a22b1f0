/** The details of a failed installation as text to hand on: in English, since whoever helps has to read it. */
import type { ErrorDetails } from '../../../common/types/services.ts'

/** Absent: nobody knows. */
export function formatDuration(milliseconds: number | undefined): string | undefined {
  // Zero counts as unknown too.
  if (!milliseconds) return undefined
  // 999 gives "999ms", 1000 gives "1.0s"; there are no minutes, so 90000 gives "90.0s".
  return milliseconds < 1000 ? `${milliseconds}ms` : `${(milliseconds / 1000).toFixed(1)}s`
}

export function formatTimestamp(timestamp: string | undefined): string | undefined {
  if (!timestamp) return undefined
  const date = new Date(timestamp)
  // A text that can't be read as a date is handed on as it came, rather than as "Invalid Date".
  return Number.isNaN(date.getTime()) ? timestamp : date.toLocaleString()
}

/**
 * The hint and the blank line after it appear together or not at all. The three output sections
 * keep their headings when empty, with a sentence in place of the text.
 */
export function errorReport(service: string, details: ErrorDetails): string {
  return [
    `Service: ${service}`,
    ...(details.hint ? [details.hint, ''] : []),
    `Command: ${details.command ?? 'Unknown'}`,
    `Exit Code: ${details.exitCode || 'Unknown'}`,
    `Duration: ${formatDuration(details.duration) ?? 'Unknown'}`,
    `Timestamp: ${formatTimestamp(details.timestamp) ?? 'Unknown'}`,
    '',
    'Standard Error:',
    details.stderr || 'No stderr output',
    '',
    'Standard Output:',
    details.stdout || 'No stdout output',
    '',
    'Python Environment (pip freeze):',
    details.pipFreezeOutput || 'No pip freeze output available',
  ].join('\n')
}
