/**
 * The variables that uv runs with. An installation must come out the same on every computer, so of the user's own settings
 * only those count that say how the network is reached and where the cache lies.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { codeHost } from '../outsideAddresses.ts'
import { NO_PIP_CONFIG } from '../tools.ts'
import { pythonsFolder, type UvTools } from './uv.ts'

/** Another Python's variables, which would lead uv or the programs that it installs to that Python. */
const FOREIGN_PYTHON = /^(VIRTUAL_ENV|CONDA_PREFIX|CONDA_DEFAULT_ENV|PYTHONPATH|PYTHONHOME)$/i
const UV = /^UV_/i
const NETWORK_AND_CACHE =
  /^UV_(CACHE_DIR|LINK_MODE|OFFLINE|(DEFAULT_|EXTRA_)?INDEX|FIND_LINKS|HTTP_|REQUEST_|CONCURRENT_|INSECURE_HOST|KEYRING_PROVIDER|PYTHON_INSTALL_MIRROR)/i

export function uvEnvironment(
  uv: Pick<UvTools, 'root' | 'isSharedInstall'>,
  extra: NodeJS.ProcessEnv = {},
): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(
    ([name]) => !FOREIGN_PYTHON.test(name) && (!UV.test(name) || NETWORK_AND_CACHE.test(name)),
  )
  const indexes = join(uv.root, 'package-indexes.toml')
  const mirror = process.env.ZMBX_CODE_HOST && `${codeHost()}/astral-sh/python-build-standalone/releases/download`
  return {
    ...(mirror && { UV_PYTHON_INSTALL_MIRROR: mirror }),
    ...Object.fromEntries(inherited),
    UV_NO_ENV_FILE: '1',
    UV_NO_CONFIG: '1',
    ...(existsSync(indexes) && { UV_CONFIG_FILE: indexes }),
    // As the rest of the application does: a company's network may sign for every server.
    UV_SYSTEM_CERTS: '1',
    UV_PYTHON_INSTALL_DIR: pythonsFolder(uv),
    // Else it would become a command of the user's.
    UV_PYTHON_INSTALL_BIN: '0',
    ...NO_PIP_CONFIG,
    ...extra,
    // A file that uv links from its cache keeps the cache's access list, which shuts out the other accounts.
    ...(uv.isSharedInstall() && { UV_LINK_MODE: 'copy' }),
  }
}
