/**
 * Sets and deletes values under one key of HKLM, behind one administrator prompt and in the given order. The first
 * write that fails ends the run, and the previous values are put back. Everything that enters the elevated script must
 * fit a whitelist, so no value can become a command.
 */
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { ProcessError, runCommand } from '../processes/osProcessHelper.ts'

export type RegistryValueChange =
  | { action: 'set'; name: string; type: 'REG_DWORD'; data: number }
  | { action: 'set'; name: string; type: 'REG_SZ'; data: string }
  | { action: 'delete'; name: string }

type ElevatedRunResult = { ok: true } | { ok: false; cancelled: boolean; error: string }

export type ElevatedRegistryRunner = (
  changes: RegistryValueChange[],
  rollback: RegistryValueChange[],
) => Promise<ElevatedRunResult>

/** What Windows calls a prompt that was declined. */
const ERROR_CANCELLED = 1223

const keyPattern = /^HKLM\\[A-Za-z0-9 \\]+$/
const namePattern = /^[A-Za-z0-9]+$/
/** Base64 text and a hashed passcode. */
const textPattern = /^[A-Za-z0-9+/=$.]*$/

/** Never fails; the answer tells a declined prompt from a failed write. */
export async function runElevatedRegistryChanges(
  key: string,
  changes: RegistryValueChange[],
  rollback: RegistryValueChange[],
  run = runCommand,
): Promise<ElevatedRunResult> {
  let command: string
  try {
    command = buildElevationCommand(buildRegistryScript(key, changes, rollback))
  } catch (error) {
    return { ok: false, cancelled: false, error: extractMessage(error) }
  }
  try {
    await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command])
    return { ok: true }
  } catch (error) {
    const { exitCode, spawnCode } =
      error instanceof ProcessError ? error.result : { exitCode: undefined, spawnCode: String(error) }
    if (exitCode === ERROR_CANCELLED)
      return { ok: false, cancelled: true, error: 'Administrator approval was cancelled' }
    return { ok: false, cancelled: false, error: `Elevated registry write failed (exit code ${spawnCode ?? exitCode})` }
  }
}

/** Throws when a value doesn't fit its whitelist. */
export function buildRegistryScript(
  key: string,
  changes: RegistryValueChange[],
  rollback: RegistryValueChange[] = [],
): string {
  const quotedKey = quoted(key, keyPattern)
  const value = (name: string) => `${quotedKey} /v ${quoted(name, namePattern)}`
  const write = (change: RegistryValueChange) =>
    change.action === 'delete'
      ? `& reg.exe delete ${value(change.name)} /f /reg:64`
      : `& reg.exe add ${value(change.name)} /t ${change.type} /d ${dataOf(change)} /f /reg:64`
  const restore =
    rollback.length > 0
      ? ['function Restore-Previous {', ...rollback.map((change) => `  ${write(change)} *> $null`), '}']
      : []
  const stopOnFailure = `if ($LASTEXITCODE -ne 0) { ${rollback.length > 0 ? 'Restore-Previous; ' : ''}exit 1 }`
  const lines = changes.map((change) => {
    const line = `${write(change)} | Out-Null; ${stopOnFailure}`
    // A value that isn't there is as good as deleted.
    return change.action === 'set'
      ? line
      : `& reg.exe query ${value(change.name)} /reg:64 *> $null; if ($LASTEXITCODE -eq 0) { ${line} }`
  })
  return [...restore, ...lines, 'exit 0'].join('\n')
}

function dataOf(change: Extract<RegistryValueChange, { action: 'set' }>): string {
  // This PowerShell leaves an empty argument out, and the next one would be taken for the value.
  if (change.data === '') return `'""'`
  if (change.type === 'REG_SZ') return quoted(change.data, textPattern)
  if (Number.isInteger(change.data) && change.data >= 0 && change.data <= 0xffffffff) return String(change.data)
  throw new Error(`Refusing invalid REG_DWORD value: ${change.data}`)
}

function quoted(text: string, allowed: RegExp): string {
  if (!allowed.test(text)) throw new Error(`Refusing unsafe registry argument: ${text}`)
  return `'${text}'`
}

/** What the ordinary PowerShell runs; the elevated one gets the script only in its encoded form. */
export function buildElevationCommand(script: string): string {
  const encoded = Buffer.from(script, 'utf16le').toString('base64')
  return (
    `try { $p = Start-Process -FilePath 'powershell.exe' -ArgumentList '-NoProfile','-NonInteractive','-EncodedCommand','${encoded}' ` +
    `-Verb RunAs -WindowStyle Hidden -Wait -PassThru -ErrorAction Stop } catch { exit ${ERROR_CANCELLED} }; exit $p.ExitCode`
  )
}
