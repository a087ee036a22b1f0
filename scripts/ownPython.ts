/** For computers without a Python that will do: uv, which the application needs anyway, fetches one into its folder. */
import { existsSync, readdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { ensureManagedPython } from '../src/main/adapters/install/python/environments.ts'
import { pythonsFolder, uvPath, type UvTools } from '../src/main/adapters/install/python/uv.ts'
import { configureProxyFromEnv } from '../src/main/kernel/start/proxy.ts'

/** The one that most services ask for. */
const VERSION = '3.12'

const resources = join(import.meta.dirname, '..', 'release', 'resources')
const uv: UvTools = {
  root: resources,
  tools: resources,
  log: { info() {}, warn() {}, error() {} },
  isSharedInstall: () => false,
}

/** The application finds it by itself. */
export function hasOwnPython(): boolean {
  const folder = pythonsFolder(uv)
  return existsSync(uvPath(uv)) && existsSync(folder) && readdirSync(folder).some((name) => name.startsWith('cpython'))
}

/** What is started from here finds it as `python`. */
export async function provideOwnPython(): Promise<void> {
  if (!hasOwnPython()) console.log('Fetching Python…')
  configureProxyFromEnv()
  const python = await ensureManagedPython(uv, VERSION)
  process.env.PATH = [dirname(python), process.env.PATH].join(delimiter)
}
