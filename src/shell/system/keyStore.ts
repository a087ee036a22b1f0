/** Where the system keeps one secret text for the user: the Secret Service on Linux, data protection on Windows. */
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode } from '../../common/lib/hasErrorCode.ts'
import { READING, withPatience } from '../../common/lib/patience.ts'
import { runPowerShell, runTool, type RunTool, type ToolResult } from './runTool.ts'

export interface KeyStore {
  name: string
  /** Nothing when none was stored yet; rejects when the place can't be reached. */
  read(): Promise<string | undefined>
  write(key: string): Promise<void>
}

const ATTRIBUTES = ['application', 'zembrix', 'kind', 'storage-key']
/** The user may have to unlock the key ring first. */
const TIMEOUT_MS = 60_000

export function systemKeyStore(folder: string): KeyStore {
  return process.platform === 'win32' ? dataProtection(folder, runTool) : secretService(runTool)
}

export function secretService(run: RunTool): KeyStore {
  return {
    name: 'secret_service',
    async read() {
      const result = await run('secret-tool', ['lookup', ...ATTRIBUTES], { timeoutMs: TIMEOUT_MS })
      if (result.code === 0 || result.stderr !== '') return checked(result)
      // It fails in silence for an unknown secret, and for a known one that the user didn't unlock.
      const known = checked(await run('secret-tool', ['search', ...ATTRIBUTES], { timeoutMs: TIMEOUT_MS }))
      if (known !== '') throw new Error('The key ring is locked')
      return undefined
    },
    async write(key) {
      const args = ['store', '--label=Zembrix', ...ATTRIBUTES]
      checked(await run('secret-tool', args, { input: key, timeoutMs: TIMEOUT_MS }))
    },
  }
}

export function dataProtection(folder: string, run: RunTool): KeyStore {
  const file = join(folder, 'storage-key')
  async function convert(method: 'Protect' | 'Unprotect', bytes: string): Promise<string> {
    const converted = checked(
      await runPowerShell(
        run,
        `
      Add-Type -AssemblyName System.Security
      $bytes = [Convert]::FromBase64String($data.bytes)
      $converted = [Security.Cryptography.ProtectedData]::${method}($bytes, $null, 'CurrentUser')
      [Convert]::ToBase64String($converted)`,
        { bytes },
        TIMEOUT_MS,
      ),
    )
    // Kept as the key, nothing would lock every secret out for good.
    if (!converted) throw new Error("The system's key store gave no answer.")
    return converted
  }
  return {
    name: 'dpapi',
    async read() {
      try {
        return await convert('Unprotect', await withPatience(() => readFile(file, 'utf8'), READING))
      } catch (error) {
        // A file that is there and can't be read must not pass for a missing one: a new key opens no stored secret.
        if (hasErrorCode(error, 'ENOENT')) return undefined
        throw error
      }
    },
    async write(key) {
      await writeFile(`${file}.new`, await convert('Protect', key), { flush: true })
      await withPatience(() => rename(`${file}.new`, file))
    },
  }
}

function checked({ code, stdout, stderr }: ToolResult): string {
  if (code !== 0) throw new Error(`The system's key store can't be reached. ${stderr.trim()}`.trim())
  return stdout.trim()
}
