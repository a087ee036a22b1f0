/** Puts the program beside this file where the application looks for uv. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { placeProgram } from '../program.ts'

interface UvCall {
  args: string[]
  env: Record<string, string>
  /** The text of the file that `-c` names. */
  constraints?: string
}

export function installFakeUv(toolsDir: string) {
  mkdirSync(toolsDir, { recursive: true })
  placeProgram(join(import.meta.dirname, 'uv.js'), join(toolsDir, 'uv.exe'))
  const calls = join(toolsDir, 'calls.jsonl')
  return {
    /** Every run so far, in order. */
    calls: (): UvCall[] =>
      existsSync(calls)
        ? readFileSync(calls, 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line) as UvCall)
        : [],
    /** Error texts by a piece of the command line; `once` holds for one run. */
    behave: (behaviour: {
      fail?: Record<string, string>
      once?: Record<string, string>
      python?: Record<string, string>
      cacheSize?: number
      cached?: string
    }) => {
      writeFileSync(join(toolsDir, 'behaviour.json'), JSON.stringify(behaviour))
    },
  }
}
