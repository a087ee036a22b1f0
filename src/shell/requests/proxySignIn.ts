/**
 * Signs the browser in at a proxy that asks for a name and password. They never stand on its command line, which
 * everybody on this computer can read, and which takes no address that holds them.
 */
import { tryTo } from '../../common/lib/tryTo.ts'
import type { DevToolsSession } from '../browser/devTools.ts'
import type { ShellOptions } from '../types.ts'

type Proxy = NonNullable<ShellOptions['proxy']>

/** Where the proxy is, without the name and the password, also when that one holds a slash that nobody has encoded. */
export function proxyAddress({ server }: Proxy): string {
  return server.replace(/^([a-z0-9+.-]+:\/\/)?.*@/i, '$1')
}

export function proxySwitches(proxy: Proxy | undefined): string[] {
  return [
    ...(proxy ? [`--proxy-server=${proxyAddress(proxy)}`] : []),
    ...(proxy?.bypass ? [`--proxy-bypass-list=${proxy.bypass}`] : []),
  ]
}

export function signInAtProxy(browser: DevToolsSession, proxy: Proxy | undefined): void {
  const { username = '', password = '' } = URL.parse(proxy?.server ?? '') ?? {}
  /** Whoever is asked a second time has the wrong password. */
  const answered = new Set<string>()
  browser.on('Fetch.authRequired', ({ requestId, authChallenge: { source } }) => {
    const isOurs = source === 'Proxy' && username !== '' && !answered.has(requestId)
    if (isOurs) answered.add(requestId)
    browser.tell('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: isOurs
        ? {
            response: 'ProvideCredentials',
            username: decoded(username),
            password: decoded(password),
          }
        : { response: 'Default' },
    })
  })
}

/** People also write a "%" as it is. */
function decoded(text: string): string {
  return tryTo(() => decodeURIComponent(text)) ?? text
}
