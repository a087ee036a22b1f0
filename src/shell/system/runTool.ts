/** Runs one of the desktop's own programs. Arguments never pass a shell, and secrets never stand among them. */
import { spawn } from 'node:child_process'
import { pathLanguage } from './pathLanguage.ts'

export interface ToolResult {
  /** 127 when there is no such program. */
  code: number
  stdout: string
  stderr: string
}

interface ToolOptions {
  input?: string
  timeoutMs?: number
  /** Laid over the application's own environment. */
  env?: Record<string, string>
  /**
   * A program of Windows that opens windows: one that is started without its console takes over that it is to be hidden.
   * Its arguments stand on its command line as they are given.
   */
  opensWindow?: boolean
}

export type RunTool = (program: string, args: string[], options?: ToolOptions) => Promise<ToolResult>

export const MISSING = 127

export const runTool: RunTool = (program, args, { input = '', timeoutMs, env, opensWindow = false } = {}) =>
  new Promise((resolve) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...pathLanguage(), ...env },
      stdio: 'pipe',
      timeout: timeoutMs,
      windowsHide: !opensWindow,
      windowsVerbatimArguments: opensWindow,
    })
    let stdout = ''
    let stderr = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      stdout += text
    })
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr += text
    })
    child.on('error', (error) => resolve({ code: MISSING, stdout, stderr: String(error) }))
    child.on('close', (code) => resolve({ code: code ?? 1, stdout, stderr }))
    // A program that ends without reading closes its input first.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })

/**
 * Runs a script that has its data as `$data`, so that no text of a user becomes code. It comes in a variable, which only
 * the user's own programs can read: what comes by the input PowerShell takes for itself, before the script can.
 */
export function runPowerShell(run: RunTool, script: string, data: object, timeoutMs?: number): Promise<ToolResult> {
  const prelude =
    '[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); $data = $env:ZMBX_DATA | ConvertFrom-Json\n'
  const args = ['-NoProfile', '-STA', '-Command', prelude + script]
  return run('powershell.exe', args, { env: { ZMBX_DATA: JSON.stringify(data) }, timeoutMs })
}
