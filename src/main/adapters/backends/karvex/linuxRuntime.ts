/**
 * What the model server needs on Linux beside its own files: the very Python that it was built with, a package for chat
 * templates, and libraries. Found once; servers that start at the same time share the search.
 */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ensureManagedPython } from '../../install/python/environments.ts'
import { uvPipInstallToTarget } from '../../install/python/packages.ts'
import type { UvTools } from '../../install/python/uv.ts'
import { linkMissingLibraries } from './missingLibraries.ts'

/** The build uses what only this version has inside. */
const KSRV_EMBEDDED_PYTHON_VERSION = '3.12'

/**
 * Both parts go together: without `pythonHome` the list of folders is empty, and the server has to
 * make do with the host's Python.
 */
interface KsrvRuntime {
  pythonHome?: string
  libraryFolders: string[]
}

interface LinuxRuntimeOptions {
  tree: string
  executable: string
  uv: UvTools
  source: string
}

export function createKsrvRuntime(options: LinuxRuntimeOptions) {
  let found: Promise<KsrvRuntime> | undefined
  return {
    resolve(): Promise<KsrvRuntime> {
      if (process.platform === 'win32') return Promise.resolve({ libraryFolders: [] })
      // The promise is kept, not its result, so calls during the search join it. A failure reaches
      // all of them but is not kept: the next call searches again.
      found ??= resolve(options).catch((error) => {
        found = undefined
        throw error
      })
      return found
    },
    // A search under way isn't ended by this, and those who wait for it still get its result; only
    // later calls start anew.
    forget() {
      found = undefined
    },
  }
}

async function resolve({ tree, executable, uv, source }: LinuxRuntimeOptions): Promise<KsrvRuntime> {
  // Python comes first because both later steps build on it: its interpreter installs the
  // templates, and its `lib` folder is searched for libraries, so that a libpython in there isn't
  // reported as missing.
  const pythonHome = await findPython(uv, source)
  const libraryFolders = pythonHome ? [join(pythonHome, 'lib')] : []
  await installTemplates(tree, pythonHome, uv, source)
  await linkMissingLibraries({ tree, executable, libraryFolders, log: uv.log, source })
  return { pythonHome, libraryFolders }
}

async function findPython(uv: UvTools, source: string): Promise<string | undefined> {
  const version = KSRV_EMBEDDED_PYTHON_VERSION
  try {
    // Two steps up from the interpreter: `/r/bin/python3.12` gives `/r`.
    const home = dirname(dirname(await ensureManagedPython(uv, version)))
    const folder = join(home, 'lib')
    // The fully versioned name is preferred. An interpreter without either file is of no use here,
    // and the result is then undefined, as after an error.
    const library = [`libpython${version}.so.1.0`, `libpython${version}.so`].find((name) =>
      existsSync(join(folder, name)),
    )
    if (library) {
      uv.log.info(`Using managed CPython ${version} for KSRV — home: ${home}, libpython: ${library}`, source)
      return home
    }
    uv.log.warn(
      `Managed CPython ${version} found at ${home} but no libpython in ${folder}; falling back to host Python`,
      source,
    )
  } catch (error) {
    uv.log.warn(
      `Failed to provision managed CPython ${version} for KSRV (${error}); falling back to host Python`,
      source,
    )
  }
}

async function installTemplates(tree: string, pythonHome: string | undefined, uv: UvTools, source: string) {
  const target = join(tree, 'lib', 'python')
  // The folder alone counts as installed; which version is in it isn't looked at.
  if (existsSync(join(target, 'jinja2'))) return
  await mkdir(target, { recursive: true })
  uv.log.info(`Installing jinja2 for KSRV chat template rendering into ${target}`, source)
  const interpreter = pythonHome && join(pythonHome, 'bin', `python${KSRV_EMBEDDED_PYTHON_VERSION}`)
  // A failed installation becomes a warning, so it doesn't fail the whole search, and the result
  // is kept as usual.
  await uvPipInstallToTarget(uv, ['jinja2'], target, interpreter).then(
    () => uv.log.info('jinja2 installed successfully for KSRV', source),
    (error) =>
      uv.log.warn(`Failed to install jinja2 for KSRV: ${error}. Chat template rendering may not work.`, source),
  )
}
