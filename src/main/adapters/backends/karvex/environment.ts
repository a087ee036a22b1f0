/**
 * The variables that the model server and the detection of devices run with. Both bring a Python of their own, which one
 * inherited variable of another Python's is enough to break.
 */
import { posix, win32 } from 'node:path'

const FOREIGN_PYTHON = [
  'VIRTUAL_ENV',
  'PYTHONPATH',
  'PYTHONHOME',
  'PYTHONSTARTUP',
  'PYTHONEXECUTABLE',
  '__PYVENV_LAUNCHER__',
]
const VENV_PROGRAMS = /[\\/]\.?venv[\\/](?:bin|Scripts)$/

interface Surroundings {
  platform: NodeJS.Platform
  /** The application's own variables. */
  inherited: NodeJS.ProcessEnv
}

interface KsrvSurroundings extends Surroundings {
  /** The unpacked model server. */
  tree: string
  exists(path: string): boolean
  /** Of the managed Python, on Linux. */
  pythonHome?: string
  libraryFolders: string[]
}

export function ksrvEnvironment(surroundings: KsrvSurroundings): NodeJS.ProcessEnv {
  const { platform, inherited, tree, exists, pythonHome, libraryFolders } = surroundings
  const { join } = platform === 'win32' ? win32 : posix
  const searched = withoutForeignVenvs(surroundings)
  if (platform === 'win32') {
    const speechData = join(tree, 'espeak-ng-data')
    return withVariables(surroundings, {
      KSRV_DIR: tree,
      PYTHONHOME: join(tree, 'python'),
      ...(exists(speechData) && { ESPEAK_DATA_PATH: speechData }),
      PATH: joined(';', tree, join(tree, 'python'), join(tree, 'python', 'Scripts'), searched),
    })
  }
  const modules = [join(tree, 'lib', 'python'), join(tree, 'python', 'lib', 'python')].filter(exists)
  return withVariables(surroundings, {
    KSRV_DIR: tree,
    PATH: joined(':', join(tree, 'bin'), tree, searched),
    ...(pythonHome && { PYTHONHOME: pythonHome }),
    ...(modules.length > 0 && { PYTHONPATH: modules.join(':') }),
    ...languageOf(inherited),
    LD_LIBRARY_PATH: joined(':', join(tree, 'lib'), ...libraryFolders, inherited.LD_LIBRARY_PATH),
  })
}

export function detectionEnvironment(surroundings: Surroundings & { venv: string }): NodeJS.ProcessEnv {
  const { platform, inherited, venv } = surroundings
  const isWindows = platform === 'win32'
  const { join, delimiter } = isWindows ? win32 : posix
  return withVariables(surroundings, {
    VIRTUAL_ENV: venv,
    PATH: joined(delimiter, join(venv, isWindows ? 'Scripts' : 'bin'), withoutForeignVenvs(surroundings)),
    ...(!isWindows && {
      ...languageOf(inherited),
      // The system's own driver is what finds the maker's GPUs and NPUs.
      LD_LIBRARY_PATH: joined(':', '/usr/lib/x86_64-linux-gnu', inherited.LD_LIBRARY_PATH),
    }),
  })
}

/** For commands, which get their variables on top of the application's own: also takes away what isn't among them. */
export function inPlaceOfInherited(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const gone = Object.keys(process.env).filter((name) => !(name in env))
  return { ...Object.fromEntries(gone.map((name) => [name, undefined])), ...env }
}

/** Without any language Python doesn't know how file names are written. */
function languageOf({ LANG, LC_ALL }: NodeJS.ProcessEnv) {
  return { LANG: LANG ?? 'C.UTF-8', LC_ALL: LC_ALL ?? LANG ?? 'C.UTF-8' }
}

/** The inherited search path without the programs of other Python environments. */
function withoutForeignVenvs({ platform, inherited }: Surroundings): string {
  const { join, normalize, delimiter } = platform === 'win32' ? win32 : posix
  const { VIRTUAL_ENV: venv } = inherited
  const foreign = venv ? [join(venv, 'bin'), join(venv, 'Scripts')] : []
  const [, path = ''] = Object.entries(inherited).find(([name]) => isSameName(name, 'PATH', platform)) ?? []
  return path
    .split(delimiter)
    .filter((entry) => entry && !foreign.includes(normalize(entry)) && !VENV_PROGRAMS.test(normalize(entry)))
    .join(delimiter)
}

/** Windows would take either of two variables whose names differ only in case. */
function withVariables({ platform, inherited }: Surroundings, own: Record<string, string>): NodeJS.ProcessEnv {
  const replaced = [...FOREIGN_PYTHON, ...Object.keys(own)]
  const kept = Object.entries(inherited).filter(
    ([name]) => !replaced.some((other) => isSameName(name, other, platform)),
  )
  return { ...Object.fromEntries(kept), ...own }
}

function isSameName(name: string, other: string, platform: NodeJS.Platform): boolean {
  return platform === 'win32' ? name.toUpperCase() === other.toUpperCase() : name === other
}

function joined(delimiter: string, ...parts: (string | undefined)[]): string {
  return parts.filter(Boolean).join(delimiter)
}
