/** The stand-in for uv answers as the real one does. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { commonFolder, temporaryFolder, writeTree } from '../fakes/tree.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { packageSettings, pathOf } from './programs.ts'

/**
 * The version of six is the one thing that varies. The run starts with 1.17.0, and the later step
 * with 1.16.0 makes an environment that was in order outdated. idna comes in only with the extra
 * "cpu".
 */
const project = (six: string) => `[project]
name = "small"
version = "1"
requires-python = ">=3.11"
dependencies = ["six==${six}"]
[project.optional-dependencies]
cpu = ["idna==3.10"]
`
const small = ['--directory', '.', '--project', 'small']
const check = ['sync', '--check', ...small]
const asJson = ['--output-format', 'json']
/**
 * Relative paths such as .venv/bin/python, more.txt and gone.txt are meant from inside small here,
 * whereas the sync commands start in the folder above and name the project.
 */
const inSmall = ['--directory', 'small', '--python', '.venv/bin/python']

/** In this order: each finds what those before it have done. A text in place of a command is the new project file. */
const STEPS: (string[] | string)[] = [
  ['nonsense'],
  ['venv', '--directory', '.', '--project', 'gone', '--allow-existing', '--relocatable'],
  ['sync', '--directory', '.', '--project', 'gone'],
  ['sync', '--directory', '.', '--project', 'bare'],
  ['pip', 'freeze', ...inSmall],
  [...check, ...asJson],
  ['venv', ...small, '--allow-existing', '--relocatable'],
  [...check, ...asJson],
  ['sync', ...small, '--extra', 'cpu'],
  ['sync', ...small, '--extra', 'cpu'],
  ['sync', ...small, '--extra', 'gone'],
  [...check, '--extra', 'cpu'],
  check,
  [...check, '--inexact', ...asJson],
  ['pip', 'freeze', ...inSmall],
  ['pip', 'show', ...inSmall, 'six'],
  ['pip', 'show', ...inSmall, 'torch'],
  ['pip', 'install', ...inSmall, '-r', 'gone.txt'],
  ['pip', 'install', ...inSmall, '-r', 'more.txt', '-c', 'gone.txt'],
  ['pip', 'install', ...inSmall, '-r', 'more.txt', '-c', 'a file.txt'],
  ['pip', 'install', ...inSmall, '-r', 'more.txt'],
  ['pip', 'install', ...inSmall, '-r', 'more.txt', '--reinstall-package', 'toml'],
  ['pip', 'install', ...inSmall, '--no-deps', 'gone-1.0-py3-none-any.whl'],
  ['sync', ...small, '--inexact', '--reinstall-package', 'six'],
  project('1.16.0'),
  [...check, '--inexact', ...asJson],
  ['sync', ...small],
  ['pip', 'freeze', ...inSmall],
]

/** What depends on the machine, its cache and the moment. */
function withoutChance(output: string): string[] {
  // Durations go first, so "in 12ms" and "in 1.5s" both become "in …"; then empty lines and those
  // that begin with one of the listed words are dropped.
  return output
    .replace(/\d[\d.]*m?s\b/g, '…')
    .split('\n')
    .filter(
      (line) =>
        line && !/^(Using CPython|Activate with|Prepared|Would download|Would use|Found|Pruning)|^ *Down/.test(line),
    )
}

/** An answer in JSON is compared in what the application reads of it. */
function read(output: string): unknown {
  // pip show prints where a package lies, and that path differs between the two temporary folders,
  // so the line is levelled.
  if (!output.startsWith('{')) return output.replace(/^Location: .*$/m, 'Location: …')
  const { sync } = JSON.parse(output) as { sync: { action: string; changes: unknown[] } }
  return { action: sync.action, changes: sync.changes }
}

test('environments are made, checked, changed and refused alike', async () => {
  // Between two disks uv can't link its files, and says so.
  const env = { ...process.env, ...(await packageSettings()), UV_NO_CONFIG: '1', UV_LINK_MODE: 'copy' }
  // Gives one entry per command, with exit code, output and filtered errors. The folder is new for
  // each call, so the second program finds nothing of the first one's environment.
  async function answers(uv: string) {
    const folder = temporaryFolder()
    writeTree(folder, { 'small/pyproject.toml': project('1.17.0'), 'small/more.txt': 'toml==0.10.2\n' })
    mkdirSync(join(folder, 'bare'))
    const found: unknown[] = []
    for (const step of STEPS) {
      if (typeof step === 'string') {
        // A project file adds no entry to the answers; its effect shows in the check that follows.
        writeFileSync(join(folder, 'small', 'pyproject.toml'), step)
        continue
      }
      const child = spawn(uv, step, { cwd: folder, env, stdio: ['ignore', 'pipe', 'pipe'] })
      // Both pipes are read while the process runs, because a full pipe that nobody empties would
      // block it. "close" comes after the streams have ended and brings the exit code as its first
      // argument.
      const [output, errors, [code]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
      found.push([step.join(' '), code, read(output), withoutChance(errors.replaceAll(folder, '…'))])
    }
    return found
  }
  const tools = join(commonFolder(), 'tools')
  installFakeUv(tools)
  const real = join(commonFolder(), 'uv')
  copyFileSync(pathOf('uv'), real)
  expect(await answers(join(tools, 'uv.exe'))).toEqual(await answers(real))
})
