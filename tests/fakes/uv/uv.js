#!/usr/bin/env node
/**
 * Stands in for uv: it makes environments as links to the machine's Python, and keeps in each which packages it would have,
 * by the pins of the project file. It notes every call. One file without packages, copied into the folder of shipped tools
 * as `uv.exe`; `import()` works in either kind of module.
 *
 * Beside it lie `calls.jsonl`, which it writes (arguments, uv's variables, and the text of a file of constraints), and
 * `behaviour.json`, which a test may write: `fail` maps a piece of a command line to the error text that such a run ends
 * with, `once` does so for one run; `python` names, by project, a program that stands in for Python in its environment;
 * `cacheSize` is in bytes; `cached` is a folder whose files every new environment gets among its packages.
 *
 * `tool run` runs a script of Node.js. FAKE_PYTHON_PACKAGES is a folder of modules that every new environment can import.
 */
main()

async function main() {
  const fs = await import('node:fs')
  const { appendFileSync, cpSync, existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } = fs
  const { execFileSync } = await import('node:child_process')
  const { dirname, join, resolve } = await import('node:path')
  const { pathToFileURL } = await import('node:url')
  const args = process.argv.slice(2)
  const [command, action] = args
  const value = (flag) => (args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined)
  const here = dirname(realpathSync(process.argv[1]))

  /** It says everything there, also that all is well. */
  const say = (...lines) => process.stderr.write(lines.map((line) => `${line}\n`).join(''))
  const end = (code, ...lines) => {
    say(...lines)
    process.exit(code)
  }
  const count = ({ length }) => `${length} package${length === 1 ? '' : 's'}`

  const folder = value('--directory') ?? '.'
  const inFolder = (path) => resolve(folder, path)
  const constraintsFile = command === 'pip' ? value('-c') : undefined
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => /^(UV_|VIRTUAL_ENV)/.test(name)))
  const constraints =
    constraintsFile && existsSync(inFolder(constraintsFile))
      ? readFileSync(inFolder(constraintsFile), 'utf8')
      : undefined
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
    end(/^\s*×/.test(text) ? 1 : 2, text)
  }

  if (command === 'tool') {
    const [script, ...rest] = args.slice(args.findIndex((arg) => arg.endsWith('.mjs')))
    process.argv = [process.argv[0], script, ...rest]
    await import(pathToFileURL(script).href)
    return
  }

  const projectName = value('--project') ?? ''
  const project = inFolder(projectName)
  const venv = join(project, '.venv')
  const isWindows = process.platform === 'win32'
  const interpreter = isWindows ? join(venv, 'Scripts', 'python.exe') : join(venv, 'bin', 'python')
  const isNew = !existsSync(interpreter)
  const record = join(venv, 'packages.json')
  const readRecord = () => (existsSync(record) ? JSON.parse(readFileSync(record, 'utf8')) : {})

  const findPython = () =>
    execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], { encoding: 'utf8' }).trim()

  function placeInterpreter(python) {
    mkdirSync(dirname(interpreter), { recursive: true })
    if (!isWindows) return fs.symlinkSync(python, interpreter)
    // As this program itself is started there.
    fs.copyFileSync(join(here, 'uv.exe'), interpreter)
    const command = python.endsWith('.js') ? [process.execPath, python] : [python]
    writeFileSync(`${interpreter}.command`, command.map((part) => `"${part}"`).join(' '))
  }

  function makeVenv() {
    const python = behaviour.python?.[projectName] ?? findPython()
    say(
      `Using CPython 3.12.1 interpreter at: ${python}`,
      `Creating virtual environment at: ${join(projectName, '.venv')}`,
    )
    if (isNew) placeInterpreter(python)
    writeFileSync(join(venv, 'pyvenv.cfg'), `home = ${dirname(python)}\nuv = 0.0.0\n`)
    if (!process.env.FAKE_PYTHON_PACKAGES && !behaviour.cached) return
    const where = ['-X', 'utf8', '-c', 'import sysconfig; print(sysconfig.get_path("purelib"))']
    const packages = execFileSync(interpreter, where, { encoding: 'utf8' }).trim()
    // What stands in for Python has no packages.
    if (!packages) return
    mkdirSync(packages, { recursive: true })
    // On Windows a copy without a filter misreads umlauts in paths.
    if (behaviour.cached && isNew) cpSync(behaviour.cached, packages, { recursive: true, filter: () => true })
    if (process.env.FAKE_PYTHON_PACKAGES) writeFileSync(join(packages, 'fakes.pth'), process.env.FAKE_PYTHON_PACKAGES)
  }

  /** Names with versions, of texts such as "numpy>=1.25". */
  const versionsOf = (specifiers) =>
    Object.fromEntries(specifiers.map((text) => [/^[\w.-]+/.exec(text)[0], /==([\w.+]+)/.exec(text)?.[1] ?? '1.0']))

  const readProject = () => readFileSync(join(project, 'pyproject.toml'), 'utf8')

  /** The strings in a list of the project file. */
  function listed(name) {
    const list = new RegExp(`^${name} = \\[((?:\\s|"[^"]*"|#.*|,)*)\\]`, 'm').exec(readProject())
    return list && [...list[1].matchAll(/"([^"]*)"/g)].map(([, entry]) => entry)
  }

  /** Says what it changes, or would change. */
  function change(packages, needed, isTold, reinstalled = []) {
    const before = readRecord()
    const removed = Object.keys(before).filter((name) => before[name] !== packages[name])
    const added = Object.keys(packages).filter((name) => before[name] !== packages[name])
    const again = reinstalled.filter((name) => before[name] === packages[name] && packages[name])
    if (removed.length + added.length + again.length === 0) {
      say(`Checked ${count(needed)} in 1ms`)
      return []
    }
    const gone = [...removed, ...again]
    if (gone.length > 0) say(isTold ? `Would uninstall ${count(gone)}` : `Uninstalled ${count(gone)} in 1ms`)
    const come = [...added, ...again]
    if (come.length > 0) say(isTold ? `Would install ${count(come)}` : `Installed ${count(come)} in 1ms`)
    const lines = [
      ...removed.map((name) => [name, ` - ${name}==${before[name]}`]),
      ...added.map((name) => [name, ` + ${name}==${packages[name]}`]),
      ...again.map((name) => [name, ` ~ ${name}==${packages[name]}`]),
    ]
    say(...lines.sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)).map(([, line]) => line))
    if (!isTold) writeFileSync(record, JSON.stringify(Object.fromEntries(Object.entries(packages).sort())))
    return lines.map(([name, line]) => ({
      name,
      version: line.split('==')[1],
      action: line[1] === '-' ? 'uninstalled' : 'installed',
    }))
  }

  function sync() {
    if (!existsSync(join(project, 'pyproject.toml')))
      end(2, 'error: No `pyproject.toml` found in current directory or any parent directory')
    const lock = join(project, 'uv.lock')
    // As a full disk leaves it.
    if (existsSync(lock) && !readFileSync(lock, 'utf8').endsWith('\n'))
      end(2, 'error: Failed to parse `uv.lock`', '  Caused by: TOML parse error at line 2, column 7')
    const isChecked = args.includes('--check')
    if (isNew && !isChecked) makeVenv()
    const extra = value('--extra')
    const ofExtra = extra ? listed(extra) : []
    const own = versionsOf([...(listed('dependencies') ?? []), ...(ofExtra ?? [])])
    const [, extras = ''] = /^\[project\.optional-dependencies\]$([^]*?)(?:^\[|$(?![^]))/m.exec(readProject()) ?? []
    const locked = { ...own, ...versionsOf([...extras.matchAll(/"([^"]*)"/g)].map(([, text]) => text)) }
    say(`Resolved ${count([project, ...Object.keys(locked)])} in 1ms`)
    if (!ofExtra)
      end(2, `error: Extra \`${extra}\` is not defined in the \`optional-dependencies\` table for \`${projectName}\``)
    const packages = { ...(args.includes('--inexact') && readRecord()), ...own }
    if (!isChecked) {
      const names = Object.keys(locked).map((name) => `name = "${name}"\n`)
      writeFileSync(lock, `version = 1\n${names.join('')}`)
      const again = args.filter((_, at) => args[at - 1] === '--reinstall-package')
      return void change(packages, Object.keys(own), false, again)
    }
    const changes = change(packages, Object.keys(own), true)
    const answer = {
      schema: { version: 'preview' },
      sync: { action: isNew ? 'create' : 'check', changes },
      dry_run: true,
    }
    if (value('--output-format') === 'json') process.stdout.write(JSON.stringify(answer, null, 2) + '\n')
    if (isNew || changes.length > 0) end(1, 'The environment is outdated; run `uv sync` to update the environment')
    say('Would make no changes')
  }

  function pip() {
    if (!existsSync(folder)) end(2, 'error: No such file or directory (os error 2)')
    const target = value('--target')
    const python = value('--python')
    if (!target && python && !existsSync(inFolder(python))) {
      const help = 'run `uv venv` to create an environment'
      end(2, `error: No virtual environment or system Python installation found for path \`${python}\`; ${help}`)
    }
    const flags = ['--directory', '--python', '--target', '-r', '-c', '--reinstall-package']
    const names = args.slice(2).filter((arg, at, all) => !arg.startsWith('-') && !flags.includes(all[at - 1]))
    const installed = target ? {} : readRecord()
    if (action === 'freeze')
      return void process.stdout.write(
        Object.entries(installed)
          .map(([name, version]) => `${name}==${version}\n`)
          .join(''),
      )
    if (action === 'show') {
      const found = names.filter((name) => installed[name])
      for (const name of found)
        process.stdout.write(`Name: ${name}\nVersion: ${installed[name]}\nLocation: ${venv}\nRequires:\nRequired-by:\n`)
      const missing = names.filter((name) => !installed[name])
      if (missing.length > 0) end(found.length > 0 ? 0 : 1, `warning: Package(s) not found for: ${missing.join(', ')}`)
      return
    }
    const files = args.filter((_, at) => args[at - 1] === '-r')
    // It takes a path with a blank for two files.
    files.push(...(value('-c')?.split(' ') ?? []))
    const missing = files.find((file) => !existsSync(inFolder(file)))
    if (missing) end(2, `error: File not found: \`${missing}\``)
    const wheel = names.find((name) => name.endsWith('.whl') && !existsSync(inFolder(name)))
    if (wheel) end(2, `error: Distribution not found at: file://${inFolder(wheel)}`)
    const lists = args.filter((_, at) => args[at - 1] === '-r').map((file) => readFileSync(inFolder(file), 'utf8'))
    const wanted = lists.flatMap((text) => text.split('\n').filter((line) => /^\w/.test(line)))
    for (const name of names) {
      const [, packageName, version] = /([^/\\]+?)-([^-/\\]+)-[^/\\]+\.whl$/.exec(name) ?? []
      wanted.push(packageName ? `${packageName}==${version}` : name)
    }
    say(`Resolved ${count(wanted)} in 1ms`)
    // What is there already, and not named with a version, stays as it is.
    const needed = wanted.filter((text) => text.includes('==') || !installed[/^[\w.-]+/.exec(text)[0]])
    const again = args.filter((_, at) => args[at - 1] === '--reinstall-package')
    if (target) say(`Installed ${count(wanted)} in 1ms`, ...wanted.map((name) => ` + ${name}`))
    else change({ ...installed, ...versionsOf(needed) }, wanted, false, again)
  }

  if ((command === 'venv' || command === 'sync') && !existsSync(project))
    end(2, `error: Project directory \`${projectName}\` does not exist`)
  if (command === 'venv') makeVenv()
  else if (command === 'sync') sync()
  else if (command === 'pip') pip()
  else if (command === 'cache' && action === 'size') process.stdout.write(`${behaviour.cacheSize ?? 0}\n`)
  else if (command === 'cache') say('Pruning cache at: cache', 'No unused entries found')
  else if (command === 'python' && action === 'find') process.stdout.write(`${findPython()}\n`)
  else if (command === 'python') say(`Python ${args[2]} is already installed`)
  else {
    const help = ['Usage: uv [OPTIONS] <COMMAND>', "For more information, try '--help'."]
    end(2, `error: unrecognized subcommand '${command}'`, ...help)
  }
}
