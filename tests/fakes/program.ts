/** Scripts of Node.js in the places of programs. */
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import { strToU8 } from 'fflate'

/** Keeps the script's rights. */
export function placeProgram(script: string, target: string): void {
  if (process.platform !== 'win32') return copyFileSync(script, target)
  for (const [path, content] of Object.entries(windowsProgram(script, target))) writeFileSync(path, content)
}

/** Files by their path. Windows starts no scripts: there a program runs what the file beside it says. */
export function windowsProgram(script: string, path: string): Record<string, Uint8Array> {
  return {
    [path]: readFileSync('C:/command.exe'),
    [`${path}.command`]: strToU8(`"${process.execPath}" "%PROGRAM%.js"`),
    [`${path}.js`]: readFileSync(script),
  }
}
