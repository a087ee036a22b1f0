/** For computers without a Python that will do: uv, which the application needs anyway, fetches one into its folder. */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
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

/** The folder of its program, once it was fetched. The application finds it by itself. */
export function findOwnPython(place: Pick<UvTools, 'root' | 'tools'> = uv): string | undefined {
  const folder = pythonsFolder(place)
  if (!existsSync(uvPath(place)) || !existsSync(folder)) return undefined
  const name = readdirSync(folder).find((entry) => entry.startsWith(`cpython-${VERSION}`))
  return name && join(folder, name, process.platform === 'win32' ? '' : 'bin')
}

export async function provideOwnPython(): Promise<void> {
  if (!findOwnPython()) console.log('Fetching Python…')
  configureProxyFromEnv()
  await ensureManagedPython(uv, VERSION)
}
