/** The proxy that the environment names, for everything the application requests: its own downloads and the browser's. */
import { readProxyFromEnv, type Environment, type ProxySettings } from '../../../shell/requests/environmentProxy.ts'
import { proxyAddress } from '../../../shell/requests/proxySignIn.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'

/** The services that run on this computer are never behind the proxy. */
const LOOPBACK = 'localhost,127.0.0.1,::1'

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
