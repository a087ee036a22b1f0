import { createServer, setGlobalProxyFromEnv, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readProxyFromEnv } from '../../../shell/requests/environmentProxy.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import { configureProxyFromEnv } from './proxy.ts'

test.each([
  [{}, undefined],
  [{ https_proxy: '', HTTP_PROXY: 'http://b:1' }, { server: 'http://b:1' }],
  [{ https_proxy: 'http://a:1', HTTP_PROXY: 'http://b:1' }, { server: 'http://a:1' }],
  [
    { http_proxy: 'http://a:1', no_proxy: ' a , ,b' },
    { server: 'http://a:1', bypass: 'a,b' },
  ],
  [
    { HTTPS_PROXY: 'http://a:1', NO_PROXY: 'c' },
    { server: 'http://a:1', bypass: 'c' },
  ],
  [{ https_proxy: 'proxy.example:3128' }, { server: 'http://proxy.example:3128' }],
  [{ https_proxy: 'user:pass@10.0.0.1:3128' }, { server: 'http://user:pass@10.0.0.1:3128' }],
  [{ https_proxy: 'http://a:1/' }, { server: 'http://a:1' }],
  [{ https_proxy: 'socks5h://a:1' }, { server: 'socks5://a:1' }],
])('%j names the proxy %j', (env, proxy) => {
  expect(readProxyFromEnv(env)).toEqual(proxy)
})

let server: Server
const tunnels: (string | undefined)[] = []
beforeAll(async () => {
  server = createServer((request, response) => response.end(request.headers.host))
  // A proxy that leads every tunnel back to itself.
  server.on('connect', (request, socket) => {
    tunnels.push(request.url)
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    server.emit('connection', socket)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterAll(() => {
  setGlobalProxyFromEnv({})
  server.close()
})

test('requests go through the proxy, except those to this computer; the log keeps its password out', async () => {
  const log = vi.spyOn(appLoggerInstance, 'info')
  const { port } = server.address() as AddressInfo
  configureProxyFromEnv({ http_proxy: `http://user:pass@127.0.0.1:${port}` })

  expect(await (await fetch('http://models.example/list')).text()).toBe('models.example')
  expect(await (await fetch(`http://127.0.0.1:${port}/health`)).text()).toBe(`127.0.0.1:${port}`)
  expect(tunnels).toEqual(['models.example:80'])
  expect(log.mock.calls).toEqual([[`Proxy: http://127.0.0.1:${port}`, 'proxy']])
})

test('a proxy that only the browser knows doesn’t keep the application from starting', () => {
  const warn = vi.spyOn(appLoggerInstance, 'warn').mockImplementation(() => {})
  const server = 'socks4://user:pa/ss@a:1'
  expect(configureProxyFromEnv({ https_proxy: server })).toEqual({ server })
  expect(warn.mock.calls).toEqual([["Downloads can't use the proxy socks4://a:1", 'proxy']])
})
