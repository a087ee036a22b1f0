#!/usr/bin/env node
/**
 * Stands in for uv: it makes environments as links to the machine's Python and notes every call. One file without
 * packages, copied into the folder of shipped tools as `uv.exe`; `import()` works in either kind of module.
 *
 * Beside it lie `calls.jsonl`, which it writes (arguments and uv's variables), and `behaviour.json`, which a test may
 * write: `fail` maps a piece of a command line to the error text that such a run ends with, `once` does so for one run;
 * `python` names, by project, a program that stands in for Python in its environment. `tool run` runs a script of Node.js.
 */
main()

async function main() {
  const { appendFileSync, existsSync, mkdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } =
    await import('node:fs')
  const { execFileSync } = await import('node:child_process')
  const { dirname, join } = await import('node:path')
  const args = process.argv.slice(2)
  const here = dirname(realpathSync(process.argv[1]))
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => /^(UV_|VIRTUAL_ENV)/.test(name)))
  appendFileSync(join(here, 'calls.jsonl'), JSON.stringify({ args, env }) + '\n')

  const behaviourFile = join(here, 'behaviour.json')
  const behaviour = existsSync(behaviourFile) ? JSON.parse(readFileSync(behaviourFile, 'utf8')) : {}
  for (const kind of ['once', 'fail']) {
    const [part, text] = Object.entries(behaviour[kind] ?? {}).find(([piece]) => args.join(' ').includes(piece)) ?? []
    if (part === undefined) continue
    if (kind === 'once') {
      delete behaviour.once[part]
      writeFileSync(behaviourFile, JSON.stringify(behaviour))
    }
    process.stderr.write(text + '\n')
    process.exit(2)
  }

  if (args[0] === 'tool') {
    const [script, ...rest] = args.slice(args.findIndex((arg) => arg.endsWith('.mjs')))
    process.argv = [process.argv[0], script, ...rest]
    await import(script)
    return
  }

  const value = (flag) => args[args.indexOf(flag) + 1]
  const venv = join(value('--directory') ?? '', value('--project') ?? '', '.venv')
  if (args[0] === 'venv') {
    const python =
      behaviour.python?.[value('--project')] ??
      execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], { encoding: 'utf8' }).trim()
    mkdirSync(join(venv, 'bin'), { recursive: true })
    writeFileSync(join(venv, 'pyvenv.cfg'), `home = ${dirname(python)}\nuv = 0.0.0\n`)
    if (!existsSync(join(venv, 'bin', 'python'))) symlinkSync(python, join(venv, 'bin', 'python'))
  }
  if (args[0] === 'sync') {
    const inSync = existsSync(join(venv, 'synced'))
    if (args.includes('--check')) {
      if (args.includes('json'))
        process.stdout.write(JSON.stringify({ sync: { action: inSync ? 'check' : 'sync' } }) + '\n')
      process.exit(inSync ? 0 : 1)
    }
    writeFileSync(join(venv, 'synced'), '')
  }
}
