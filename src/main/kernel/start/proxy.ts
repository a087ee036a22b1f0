/**
 * The proxy that the environment names, for everything the application requests: its own downloads and the browser's.
 * An application started from a desktop launcher doesn't see what only a login shell's profile exports.
 */
import { proxyAddress } from '../../../shell/requests/proxySignIn.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'

interface ProxySettings {
  server: string
  /** Hosts that are reached directly, joined by commas. */
  bypass?: string
}

type Environment = Record<string, string | undefined>

/** The services that run on this computer are never behind the proxy. */
const LOOPBACK = 'localhost,127.0.0.1,::1'

export function readProxyFromEnv(env: Environment): ProxySettings | undefined {
  const address = env.https_proxy || env.HTTPS_PROXY || env.http_proxy || env.HTTP_PROXY
  if (!address) return undefined
  const server = asBrowsersWriteIt(address)
  const bypass = (env.no_proxy || env.NO_PROXY || '')
    .split(',')
    .map((host) => host.trim())
    .filter(Boolean)
    .join(',')
  return { server, ...(bypass && { bypass }) }
}

/** Command-line tools also take just host and port, a slash at the end, and "socks5h" for what is "socks5" here. */
function asBrowsersWriteIt(address: string): string {
  const server = address.trim().replace(/\/+$/, '')
  return /^[a-z][a-z0-9]*:\/\//i.test(server) ? server.replace(/^socks5h:/i, 'socks5:') : `http://${server}`
}

/** Sends this process's own requests through the proxy, and answers it for the browser. */
export function configureProxyFromEnv(env: Environment = process.env): ProxySettings | undefined {
  const proxy = readProxyFromEnv(env)
  if (!proxy) return undefined
  const { server, bypass } = proxy
  try {
    // Importing the module would load the whole web client at every start, 20 ms before the browser can be started.
    process.getBuiltinModule('node:http').setGlobalProxyFromEnv({
      http_proxy: server,
      https_proxy: server,
      no_proxy: bypass ? `${bypass},${LOOPBACK}` : LOOPBACK,
    })
  } catch {
    // The browser may know this kind of proxy all the same, and what runs on this computer needs none.
    appLoggerInstance.warn(`Downloads can't use the proxy ${proxyAddress(proxy)}`, 'proxy')
    return proxy
  }
  appLoggerInstance.info(`Proxy: ${proxyAddress(proxy)}${bypass ? `, bypassed for ${bypass}` : ''}`, 'proxy')
  return proxy
}
