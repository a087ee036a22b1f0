/** Programs of the system that the application runs, in a folder at the front of its PATH. */
import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeTree } from './tree.ts'

export interface SystemPrograms {
  /** For the application's environment. */
  PATH: string
  /** What the application had the system open, in order. */
  opened(): string[]
}

export function placeSystemPrograms(home: string): SystemPrograms {
  const log = join(home, 'opened')
  const folder = writeTree(join(home, 'programs'), {
    'xdg-open': `#!/bin/sh\necho "$1" >> '${log}'\n`,
    // The packages that ComfyUI needs are all there.
    'dpkg-query': '#!/bin/sh\necho installed\n',
  })
  for (const name of readdirSync(folder)) chmodSync(join(folder, name), 0o755)
  return {
    PATH: `${folder}:${process.env.PATH}`,
    opened: () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []),
  }
}
