/**
 * The proxy that the environment names. An application started from a desktop launcher doesn't see what only a login shell's
 * profile exports.
 */
export interface ProxySettings {
  server: string
  /** Hosts that are reached directly, joined by commas. */
  bypass?: string
}

export type Environment = Record<string, string | undefined>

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
