/**
 * Runs one of the desktop's own programs. Arguments never pass a command line, and texts that nobody else may see go
 * through its input.
 */
import { spawn } from 'node:child_process'
import { pathLanguage } from './pathLanguage.ts'

export interface ToolResult {
  /** 127 when there is no such program. */
  code: number
  stdout: string
  stderr: string
}

export interface ToolOptions {
  input?: string
  timeoutMs?: number
}

export type RunTool = (program: string, args: string[], options?: ToolOptions) => Promise<ToolResult>

export const MISSING = 127

export const runTool: RunTool = (program, args, { input = '', timeoutMs } = {}) =>
  new Promise((resolve) => {
    const env = { ...process.env, ...pathLanguage() }
    const child = spawn(program, args, { env, stdio: 'pipe', timeout: timeoutMs, windowsHide: true })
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

/** Runs a script that reads its data as JSON from its input, as `$data`, so that no text of a user becomes code. */
export function runPowerShell(run: RunTool, script: string, data: unknown, timeoutMs?: number): Promise<ToolResult> {
  const prelude =
    '[Console]::InputEncoding = [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); ' +
    '$data = [Console]::In.ReadToEnd() | ConvertFrom-Json\n'
  const args = ['-NoProfile', '-STA', '-Command', prelude + script]
  return run('powershell.exe', args, { input: JSON.stringify(data), timeoutMs })
}
