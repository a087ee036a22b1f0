/*
 * Tests the stores of the MCP servers and of the web browser against answers given to
 * `freshWindow` by channel name, while `push` sends what the main process would tell unasked.
 * `freshWindow` comes before the first use of a store in each test, because `useMcp` subscribes to
 * `hostApi` while it is set up. Toasts are mocks whose calls are cleared before each test, so a
 * test sees only its own.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { McpStatus } from '../../../common/types/mcp.ts'
import type { WebBrowserState } from '../../../common/types/webBrowser.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { toast } from '../toast.ts'
import { useMcp } from './mcp.ts'
import { useWebBrowser } from './webBrowser.ts'

// Vitest lifts this above the imports, so mcp.ts gets the mocks as well.
vi.mock('../toast.ts', () => ({ toast: { success: vi.fn(), error: vi.fn() } }))
/**
 * The successes come before the errors, whatever their order in time.
 */
const toasts = () => [...vi.mocked(toast.success).mock.calls, ...vi.mocked(toast.error).mock.calls].flat()
beforeEach(() => void vi.clearAllMocks())

const running: McpStatus = { state: 'running' }
const tool = { name: 'look', inputSchema: {} }
const servers = [
  { id: 'a', name: 'Weather' },
  { id: 'b', name: 'Calendar' },
]

test('a server that starts shows its tools, and one that can not name them has failed', async () => {
  const broken: McpStatus = { state: 'error', lastError: 'No list' }
  freshWindow({
    'mcp:listServers': async () => servers,
    'mcp:startServer': async () => running,
    'mcp:listServerTools': async (id: string) => (id === 'a' ? [tool] : []),
    'mcp:getServerStatus': async (id: string) => (id === 'a' ? running : broken),
  })
  const mcp = useMcp()
  await mcp.refreshAvailableServers()
  await mcp.startServer('a')
  expect(mcp.getServerState('a')).toEqual({ status: running, tools: [tool] })
  // Nothing has been heard of 'b', so it counts as stopped and the toggle starts it. The start
  // answers 'running', but the status asked for after its empty list is the error: hence no second
  // toast.
  await mcp.toggleServer('b')
  expect([toasts(), mcp.failureOf('a'), mcp.failureOf('b')]).toEqual([['Weather connected'], undefined, 'No list'])
})

test('a server that an agent starts, or that ends by itself, shows at once', async () => {
  const { push } = freshWindow({
    'mcp:listServers': async () => servers,
    'mcp:getServerStatus': async () => running,
    'mcp:listServerTools': async () => [tool],
  })
  const mcp = useMcp()
  await mcp.refreshAvailableServers()
  // Only the status is pushed; the tools come from the refresh that it sets off, so the result has
  // to be waited for.
  push('mcp:statusChanged', { serverId: 'a', status: running })
  await expect.poll(() => mcp.getServerState('a')).toEqual({ status: running, tools: [tool] })
  // Read without waiting, since the listener keeps the status before it returns.
  push('mcp:statusChanged', { serverId: 'a', status: { state: 'error', lastError: 'Gone' } })
  expect([mcp.isServerConnected('a'), mcp.failureOf('a')]).toEqual([false, 'Gone'])
})

test('a server that is stopped while it names its tools stays stopped', async () => {
  // Held back so that the stop can come between the status and the tools.
  const { promise, resolve } = Promise.withResolvers<(typeof tool)[]>()
  const { push } = freshWindow({
    'mcp:getServerStatus': async () => running,
    'mcp:listServerTools': () => promise,
  })
  const mcp = useMcp()
  const refreshed = mcp.refreshServerStatus('a')
  // From here on the first status is kept and the refresh waits for the list.
  await expect.poll(() => mcp.isServerConnected('a')).toBe(true)
  push('mcp:statusChanged', { serverId: 'a', status: { state: 'stopped' } })
  resolve([])
  await refreshed
  // Had the refresh kept the status it got at its beginning, the server would seem to run again.
  expect(mcp.isServerConnected('a')).toBe(false)
})

test('an unreadable file is told, and what was listed stays', async () => {
  // The first reading succeeds and later ones fail, so the second refresh meets a list that is
  // already filled.
  const listServers = vi.fn().mockResolvedValueOnce(servers).mockRejectedValue(new Error('Invalid MCP config file: /a'))
  freshWindow({ 'mcp:listServers': listServers, 'mcp:reloadConfig': async () => servers.slice(1) })
  const mcp = useMcp()
  expect(mcp.serversLoaded).toBe(false)
  await mcp.refreshAvailableServers()
  await mcp.refreshAvailableServers()
  expect([mcp.serversLoaded, mcp.allServers, mcp.configError]).toEqual([true, servers, 'Invalid MCP config file: /a'])
  await mcp.reloadConfig()
  expect([mcp.allServers, mcp.configError]).toEqual([servers.slice(1), undefined])
})

test('the web browser is followed by what the main process tells', async () => {
  const closed: WebBrowserState = { isOpen: false, isVisible: false, currentUrl: '', title: '' }
  const { push } = freshWindow({
    'webBrowser:navigate': async () => Promise.reject(new Error('No URL provided')),
    'webBrowser:close': async () => closed,
  })
  const browser = useWebBrowser()
  const open = { isOpen: true, isVisible: true, currentUrl: 'https://a.example/', title: 'A' }
  push('webBrowser:stateChanged', open)
  expect(browser).toMatchObject(open)
  // Not awaited yet, so that `isBusy` can be seen while the call is under way. The failure must
  // reach the caller, and the last check shows that the store isn't left busy.
  const navigation = browser.navigate('')
  expect(browser.isBusy).toBe(true)
  await expect(navigation).rejects.toThrow('No URL provided')
  await browser.close()
  expect(browser).toMatchObject({ ...closed, isBusy: false })
})
