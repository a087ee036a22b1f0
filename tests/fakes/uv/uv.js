#!/usr/bin/env node
/**
 * Stands in for uv: it makes environments as links to the machine's Python and notes every call. One file without
 * packages, copied into the folder of shipped tools as `uv.exe`; `import()` works in either kind of module.
 *
 * Beside it lie `calls.jsonl`, which it writes (arguments, uv's variables, and the text of a file of constraints), and
 * `behaviour.json`, which a test may write: `fail` maps a piece of a command line to the error text that such a run ends
 * with, `once` does so for one run; `python` names, by project, a program that stands in for Python in its environment;
 * `installed` lists packages with their versions, `outdated` makes every environment differ from its lock, `cacheSize` is
 * in bytes.
 *
 * `tool run` runs a script of Node.js. FAKE_PYTHON_PACKAGES is a folder of modules that every new environment can import.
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
  const constraints =
    args[0] === 'pip' && args.includes('-c') ? readFileSync(args[args.indexOf('-c') + 1], 'utf8') : undefined
  appendFileSync(join(here, 'calls.jsonl'), JSON.stringify({ args, env, constraints }) + '\n')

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

  const installed = behaviour.installed ?? []
  const value = (flag) => args[args.indexOf(flag) + 1]
  const venv = join(value('--directory') ?? '', value('--project') ?? '', '.venv')
  const project = join(value('--directory') ?? '', value('--project') ?? '')
  const end = (code, text) => {
    process.stderr.write(text + '\n')
    process.exit(code)
  }
  if (args[0] === 'venv') {
    const python =
      behaviour.python?.[value('--project')] ??
      execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], { encoding: 'utf8' }).trim()
    mkdirSync(join(venv, 'bin'), { recursive: true })
    writeFileSync(join(venv, 'pyvenv.cfg'), `home = ${dirname(python)}\nuv = 0.0.0\n`)
    if (!existsSync(join(venv, 'bin', 'python'))) symlinkSync(python, join(venv, 'bin', 'python'))
    if (process.env.FAKE_PYTHON_PACKAGES) {
      const where = ['-c', 'import sysconfig; print(sysconfig.get_path("purelib"))']
      const packages = execFileSync(join(venv, 'bin', 'python'), where, { encoding: 'utf8' }).trim()
      mkdirSync(packages, { recursive: true })
      writeFileSync(join(packages, 'fakes.pth'), process.env.FAKE_PYTHON_PACKAGES)
    }
  }
  if (args[0] === 'sync') {
    const lock = join(project, 'uv.lock')
    // As a full disk leaves it.
    if (existsSync(lock) && !readFileSync(lock, 'utf8').endsWith('\n'))
      end(2, 'error: Failed to parse `uv.lock`\n  Caused by: TOML parse error at line 1, column 9')
    if (args.includes('--check')) {
      const inSync = existsSync(join(venv, 'synced')) && !behaviour.outdated
      const answer = { schema: { version: 'preview' }, sync: { action: 'check', changes: [] }, dry_run: true }
      if (args.includes('json')) process.stdout.write(JSON.stringify(answer, null, 2) + '\n')
      if (!inSync) end(1, 'The environment is outdated; run `uv sync` to update the environment')
    } else {
      writeFileSync(lock, 'version = 1\n' + installed.map((line) => `name = "${line.split('==')[0]}"\n`).join(''))
      writeFileSync(join(venv, 'synced'), '')
    }
  }
  if (args[1] === 'size') process.stdout.write(`${behaviour.cacheSize ?? 0}`)
  if (args[0] === 'pip' && args[1] === 'freeze') process.stdout.write(installed.join('\n') + '\n')
  if (args[0] === 'pip' && args[1] === 'show') {
    if (!installed.some((line) => line.split('==')[0] === args.at(-1)))
      end(1, `warning: Package(s) not found for: ${args.at(-1)}`)
  }
}
