/*
 * Runs the MCP adapter against real child processes and local HTTP servers, with a fake uv in
 * place of the real one. Nearly all tests share one `mcp` object, which reads its servers from a
 * table that tests extend as they go. What it reports gathers in `told`, `warn` and the fake's
 * list of calls; these outlive a single test, so tests clear them or count from a length taken
 * before. Servers are stopped after each test. The tests at the end call the command resolver and
 * the page collector directly.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { commonFolder, temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { installFakeUv } from '../../../../tests/fakes/uv/install.ts'
import type { McpServerConfig, McpStatus } from '../../../common/types/mcp.ts'
import { ownedPids } from '../install/processes/ownedProcesses.ts'
import { createMcp } from './mcp.ts'
import { collectMcpToolPages, type ReadToolPage } from './toolPages.ts'
import { resolveStdioCommand } from './uvStart.ts'

const root = join(import.meta.dirname, '..', '..', '..', '..')
const misbehaving = join(root, 'tests', 'fakes', 'mcp', 'server.mjs')
const everything = join(root, 'node_modules', '@modelcontextprotocol', 'server-everything', 'dist', 'index.js')
/**
 * Uses the very Node.js that runs the tests, so nothing depends on what the search path holds.
 */
const program = (...args: string[]): McpServerConfig => ({ command: process.execPath, args })

const warn = vi.fn()
/**
 * Only warnings are recorded, since tests read them; the other levels are swallowed.
 */
const log = { info() {}, warn, error() {} }
/**
 * The adapter gets this same object through `loadMcpServers`, so an entry that a test adds later
 * can be started without a new `createMcp`. `nothing` needs the cast because it has neither a
 * command nor a url.
 */
const servers: Record<string, McpServerConfig> = {
  public: program(everything),
  odd: program(misbehaving),
  late: program(misbehaving, '--late=300'),
  crashing: program(misbehaving, '--crash'),
  silent: program(misbehaving, '--silent', '--stubborn'),
  python: { command: 'uvx', args: [misbehaving] },
  mistyped: { command: 'nodee' },
  nothing: { displayName: 'Nothing' } as McpServerConfig,
}
const tools = commonFolder()
const uv = installFakeUv(tools)
const documents = commonFolder()
/**
 * Every status the adapter tells, in order. The callback pushes into this one array, so a test
 * that wants a fresh start has to empty it in place.
 */
const told: [id: string, status: McpStatus][] = []
const mcp = createMcp({
  config: { loadMcpServers: () => servers },
  uvPlaces: () => ({ uv: join(tools, 'uv.exe'), pythons: '' }),
  documentsFolder: () => documents,
  onStatusChanged: (id, status) => void told.push([id, status]),
  log,
})

// Runs after a failed test too, so its processes don't stay around for the next one.
afterEach(mcp.stopAllMcpServers)

test("a public server's tools are listed and called", async () => {
  expect(mcp.getMcpServerStatus('public')).toEqual({ state: 'stopped' })
  expect(await mcp.listMcpServerTools('public')).toEqual([])
  // Two starts at the same moment must end in one program, which the count of its processes shows.
  const starts = await Promise.all([mcp.startMcpServer('public'), mcp.startMcpServer('public')])
  expect([starts, ownedPids('mcp:public').length]).toEqual([[{ state: 'running' }, { state: 'running' }], 1])
  expect((await mcp.listMcpServerTools('public')).map(({ name }) => name)).toContain('get-sum')
  // `b` comes as text, as a model may well send it. The sum of 5 shows that it was taken as the
  // number 3.
  expect(await mcp.invokeMcpServerTool('public', 'get-sum', { a: 2, b: '3' })).toMatchObject({
    isError: false,
    structuredContent: { content: [{ text: expect.stringContaining('5') }] },
  })
  // This is 2^53 + 1, which a JavaScript number can't hold: it would turn into 9007199254740992.
  // An error is expected here, not a sum of the wrong number.
  expect(await mcp.invokeMcpServerTool('public', 'get-sum', { a: '9007199254740993', b: 0 })).toMatchObject({
    structuredContent: { isError: true },
  })
  const onProgress = vi.fn()
  // Two steps without a message of their own become percentages: 1 of 2 gives `50 %`, and 2 of 2
  // gives `100 %`.
  const work = { duration: 0.2, steps: 2 }
  await mcp.invokeMcpServerTool('public', 'trigger-long-running-operation', work, { onProgress })
  expect(onProgress.mock.calls.flat()).toEqual(['50 %', '100 %'])
  // The wording belongs to the public package, so only the presence of some text is checked.
  expect(mcp.instructionsOf('public')).toMatch(/\w+/)
  expect(await mcp.invokeMcpServerTool('public', 'nonesuch', {})).toEqual({
    isError: true,
    content: [{ type: 'text', text: 'MCP tool not found: nonesuch' }],
  })
  // The processes are counted right after this wait, so a stop may only be reported once they are
  // gone.
  expect(await mcp.stopMcpServer('public')).toEqual({ state: 'stopped' })
  expect(ownedPids('mcp:public')).toEqual([])
})

// Four ways to fail: a program that ends by itself, one that isn't there, a config with neither a
// command nor a url, and an id that is not in the table.
test.each([
  ['crashing', 'The server has ended with code 3: No calendar at ~/club.ics'],
  ['mistyped', 'The program “nodee” was not found on this computer. Check its name, or install it.'],
  ['nothing', 'Invalid MCP server config: missing command (stdio) or url (http)'],
  ['unheard-of', 'Unknown MCP server id: unheard-of'],
])('why %s does not start stands in its status, and is told to whoever calls it', async (id, lastError) => {
  expect(await mcp.startMcpServer(id)).toMatchObject({ state: 'error', lastError })
  // Asking for the tools rejects, while a call resolves with an error result whose text names the
  // server as well.
  await expect(mcp.getMcpServerTools(id)).rejects.toThrow(lastError)
  const text = `MCP server ${id} is not running: ${lastError}`
  expect(await mcp.invokeMcpServerTool(id, 'any', {})).toEqual({ isError: true, content: [{ type: 'text', text }] })
})

// The steps build on each other: an answer that is too long leaves the connection usable, the next
// call ends the program, and calls after that bring it back.
test('a server that dies in the middle of a call fails that call, and starts again', async () => {
  // Takes the first tool of the list and keeps it through the crash, the stop and the new start,
  // as a running chat would.
  const [echo] = await mcp.getMcpServerTools('odd')
  expect(await mcp.invokeMcpServerTool('odd', 'flood', {})).toEqual({
    isError: true,
    content: [{ type: 'text', text: expect.stringContaining('The answer is too long') }],
  })
  expect(await mcp.invokeMcpServerTool('odd', 'exit', {})).toMatchObject({
    isError: true,
    content: [{ text: 'Failed to call MCP tool exit: The server has ended with code 1' }],
  })
  // The failed call may return before the new status is told, so this waits for it.
  await expect
    .poll(() => told.at(-1))
    .toMatchObject(['odd', { state: 'error', lastError: 'The server has ended with code 1' }])
  // Chats and agents go on with the tools that they have, unless the user has stopped the server.
  const echoed = (text: string) => ({ content: [{ type: 'text', text: JSON.stringify({ text }) }] })
  // Both calls find the server dead at the same time. One goes by name and gets its result wrapped
  // in `structuredContent`; the other uses the kept tool and gets the server's result as it is.
  const both = [mcp.invokeMcpServerTool('odd', 'echo', { text: 'again' }), echo.execute({ text: 'at once' })]
  expect(await Promise.all(both)).toEqual([{ isError: false, structuredContent: echoed('again') }, echoed('at once')])
  await mcp.stopMcpServer('odd')
  await expect(echo.execute({})).rejects.toThrow('MCP server odd is not running')
  // Not awaited on purpose: the call on the next line arrives while the server is still starting
  // and has to wait for it.
  void mcp.startMcpServer('odd')
  expect(await mcp.invokeMcpServerTool('odd', 'echo', { text: 'again' })).toMatchObject({ isError: false })
  expect(await echo.execute({ text: 'again' })).toEqual(echoed('again'))
})

test('a server that never answers holds up neither a session nor a stop', async () => {
  const stop = new AbortController()
  const tools = mcp.getMcpServerTools('silent', { signal: stop.signal })
  // Waits until the program exists, so that the abort hits a start that is under way and not one
  // that has yet to begin.
  await expect.poll(() => ownedPids('mcp:silent')).toHaveLength(1)
  stop.abort(new Error('Stopped by the user'))
  // The caller gets the reason of its own signal, not a general error about the connection.
  await expect(tools).rejects.toThrow('Stopped by the user')
  const start = mcp.startMcpServer('silent')
  // Read without waiting in between, so `starting` must be set before `startMcpServer` returns its
  // promise.
  expect(mcp.getMcpServerStatus('silent')).toEqual({ state: 'starting' })
  expect(await mcp.stopMcpServer('silent')).toEqual({ state: 'stopped' })
  // A start that is cut off by a stop resolves as stopped and does not reject. A process left over
  // from the aborted request above would show up here too.
  expect([await start, ownedPids('mcp:silent')]).toEqual([{ state: 'stopped' }, []])
})

test('a known list is answered at once, and follows what the server changes', async () => {
  await mcp.startMcpServer('late')
  expect(await mcp.listMcpServerTools('late')).toHaveLength(6)
  // Drops what the start has told, so that the last check sees only what the change of tools
  // brings about.
  told.length = 0
  await mcp.invokeMcpServerTool('late', 'add_tool', {})
  // The old list of six is still given here; the seventh tool appears in a later answer, once the
  // list has been read again.
  expect(await mcp.listMcpServerTools('late')).toHaveLength(6)
  await expect.poll(() => mcp.listMcpServerTools('late')).toHaveLength(7)
  // The window counts them anew.
  expect(told).toEqual([['late', { state: 'running' }]])
})

test('a server over HTTP that has gone is reported, not kept', async () => {
  // With port 0 the system picks a free port, which the program prints. That first output also
  // shows that it is ready.
  const server = spawn(process.execPath, [misbehaving, '--port=0'], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void server.kill())
  const [port] = await once(server.stdout, 'data')
  servers.remote = { type: 'http', url: `http://127.0.0.1:${Number(port)}/mcp` }
  await mcp.startMcpServer('remote')
  expect(await mcp.invokeMcpServerTool('remote', 'echo', { text: 'a' })).toMatchObject({ isError: false })
  server.kill()
  // Waits for the real end of the process, so the next call can't reach it any more. With HTTP
  // there is no child process to watch, so that call is what finds out.
  await once(server, 'exit')
  expect(await mcp.invokeMcpServerTool('remote', 'echo', {})).toMatchObject({ isError: true })
  await expect
    .poll(() => mcp.getMcpServerStatus('remote').lastError)
    .toMatch(/^127\.0\.0\.1:\d+ can't be reached \(.*(ECONNREFUSED|ECONNRESET)/)
})

// A 404 means a forgotten session only for requests on an open connection. While connecting, the
// same status is reported as an answer of whatever runs at the address.
test('an address that leads to no server says what answered there', async () => {
  const site = createServer((_request, response) => void response.writeHead(404).end('Not here'))
  onTestFinished(() => void site.close())
  // The port is known only once the server listens, so the address is read after this.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  servers.elsewhere = { type: 'http', url: `http://127.0.0.1:${(site.address() as AddressInfo).port}/mpc` }
  expect((await mcp.startMcpServer('elsewhere')).lastError).toBe('The server answered with HTTP 404.')
})

const FETCH = 'error: Request failed\n  Caused by: Failed to fetch: `https://index.example/a/`'

// Each row holds what the fake uv does, what its second run must look like, and the status in the
// end. In the last row both runs fail, and the error must come from the first: `index.example`
// appears only in `FETCH`, not in the message about the missing solution.
test.each<[string, behaviour: Parameters<typeof uv.behave>[0], more: object, status: object]>([
  ['without a network', { once: { tool: FETCH } }, { env: { UV_OFFLINE: '1' } }, { state: 'running' }],
  [
    'written for the first version of the protocol',
    { once: { tool: "AttributeError: 'Server' object has no attribute 'list_tools'" } },
    { args: ['tool', 'run', '--with', 'mcp<2', misbehaving] },
    { state: 'running' },
  ],
  [
    'that was never fetched',
    { once: { tool: FETCH }, fail: { tool: 'No solution found when resolving tool dependencies' } },
    {},
    { state: 'error', lastError: expect.stringContaining('index.example') },
  ],
])('a server of uvx %s is started once more', async (name, behaviour, more, status) => {
  uv.behave(behaviour)
  const id = `python ${name}`
  servers[id] = { command: 'uvx', args: [misbehaving] }
  // The fake's list also holds the runs of earlier tests, so this test counts from here.
  const before = uv.calls().length
  expect(await mcp.startMcpServer(id)).toMatchObject(status)
  // An array must match in length too, so this also proves that there were exactly two runs: the
  // plain one, then the changed one.
  expect(uv.calls().slice(before)).toMatchObject([
    { args: ['tool', 'run', misbehaving], env: { UV_SYSTEM_CERTS: '1' } },
    more,
  ])
  await mcp.stopMcpServer(id)
  await mcp.startMcpServer(id)
  // What has helped is done at once.
  expect(uv.calls()[before + 2]).toMatchObject(more)
})

test.skipIf(process.platform === 'win32').each(['ECONNRESET', 'E429', 'E503'])(
  'a server of npx takes what is on the disk, and has patience only for what isn’t: %s',
  async (refusal) => {
    const npx = join(temporaryFolder(), 'npx')
    const starts = `${npx}.txt`
    // Notes its arguments, then fails with the given code unless the package `isThere` or the
    // first argument is `-y`. The boolean is written into the script as the shell command `true`
    // or `false`. An attempt that begins with `--fetch-retries=0` thus fails while the package is
    // missing, and the one that begins with `-y` gets through. `exec` puts the server in place of
    // the shell, so there is no second process to stop.
    const serverOf = (isThere: boolean) => `#!/bin/sh
      echo "$*" >> ${starts}
      ${isThere} || [ "$1" = -y ] || { echo 'npm error code ${refusal}' >&2; exit 1; }
      exec ${process.execPath} ${misbehaving}`
    servers.npx = { command: npx, args: ['-y', 'files-mcp'] }
    for (const isThere of [false, true]) {
      writeFileSync(npx, serverOf(isThere), { mode: 0o755 })
      expect(await mcp.startMcpServer('npx')).toEqual({ state: 'running' })
      await mcp.stopMcpServer('npx')
    }
    const impatient = '--fetch-retries=0 -y files-mcp'
    // The missing package takes two runs, the impatient one and then the patient one. The package
    // that is there takes only the impatient one, which makes three lines in all.
    expect(readFileSync(starts, 'utf8')).toBe(`${impatient}\n-y files-mcp\n${impatient}\n`)
  },
)

test('servers of uvx write where their user looks for files', async () => {
  uv.behave({})
  const folder = temporaryFolder()
  const before = uv.calls().length
  const answer = (text: string) => ({ content: [{ type: 'text', text }] })
  await mcp.startMcpServer('python')
  expect(await mcp.invokeMcpServerTool('python', 'where', {})).toMatchObject({ structuredContent: answer(documents) })
  // Gets the tools for an agent that works in `folder` and asks its server which folder it runs
  // in.
  const whereOf = async (id: string) =>
    (await mcp.getMcpServerTools(id, { folder })).find(({ name }) => name === 'where')!.execute({})
  // Two requests for the same folder at the same time must share one connection.
  expect(await Promise.all([whereOf('python'), whereOf('python')])).toEqual([answer(folder), answer(folder)])
  // Each goes on with the one that it had: a server may hold a page, a login or a database open.
  expect(await mcp.invokeMcpServerTool('python', 'where', {})).toMatchObject({ structuredContent: answer(documents) })
  expect(ownedPids('mcp:python')).toHaveLength(2)
  // One run for the documents folder and one for the agent's. Neither the second request nor the
  // later call by name has started another.
  expect(uv.calls().length - before).toBe(2)
  // Stopping by id ends the agent's process along with the one for chats.
  expect([await mcp.stopMcpServer('python'), ownedPids('mcp:python')]).toEqual([{ state: 'stopped' }, []])
  // An agent's folder may hold programs that others would run.
  expect(await whereOf('odd')).toEqual(answer(documents))
})

test('an agent’s tools work again once their server was stopped and started', async () => {
  uv.behave({})
  const folder = temporaryFolder()
  const where = (await mcp.getMcpServerTools('python', { folder })).find(({ name }) => name === 'where')!
  await mcp.stopMcpServer('python')
  await expect(where.execute({})).rejects.toThrow('MCP server python is not running')
  await mcp.startMcpServer('python')
  // The start above names no folder, yet the kept tool must answer from its own and not from the
  // documents folder.
  expect(await where.execute({})).toEqual({ content: [{ type: 'text', text: folder }] })
})

test('an agent’s own connection that nobody uses makes room for the next, and comes back', async () => {
  uv.behave({})
  const folders = [temporaryFolder(), temporaryFolder()]
  const whereIn = async (folder: string) =>
    (await mcp.getMcpServerTools('python', { folder })).find(({ name }) => name === 'where')!
  const first = await whereIn(folders[0]!)
  // Moves the clock two hours, or 7,200,000 ms, ahead and holds it there. This has to come after
  // the first connection was used and before the second is asked for, so that only the first looks
  // long unused.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 2 * 60 * 60_000)
  onTestFinished(() => clock.mockRestore())
  await whereIn(folders[1]!)
  // One process is left of two. It belongs to the second folder, so the call below has to open the
  // first connection anew.
  await expect.poll(() => ownedPids('mcp:python')).toHaveLength(1)
  expect(await first.execute({})).toEqual({ content: [{ type: 'text', text: folders[0] }] })
})

test('a server whose program has died for one agent serves the others, and chats', async () => {
  uv.behave({})
  const folders = [temporaryFolder(), temporaryFolder()]
  for (const folder of folders) await mcp.getMcpServerTools('python', { folder })
  // Kills just one of the two agents' programs. Which of them it is makes no difference to the
  // checks that follow.
  process.kill(ownedPids('mcp:python')[0]!, 'SIGKILL')
  await expect.poll(() => warn.mock.lastCall?.[0]).toContain('Lost MCP server python')
  // The loss is logged, but the status of the server as a whole must not turn into an error.
  expect(mcp.getMcpServerStatus('python')).toEqual({ state: 'running' })
  expect(await mcp.invokeMcpServerTool('python', 'where', {})).toMatchObject({ isError: false })
})

test('a server over HTTP that was started anew is used on', async () => {
  // The config holds a fixed url, so both runs of the server need the same port, chosen in
  // advance.
  const port = await freePort()
  const start = async () => {
    const server = spawn(process.execPath, [everything, 'streamableHttp'], {
      env: { ...process.env, PORT: String(port) },
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    // The first output on stderr is taken as the sign that the server is up.
    await once(server.stderr, 'data')
    return server
  }
  const first = await start()
  servers.anew = { type: 'http', url: `http://127.0.0.1:${port}/mcp` }
  const echo = (await mcp.getMcpServerTools('anew')).find(({ name }) => name === 'echo')!
  first.kill('SIGKILL')
  // The old process must have ended before the new one can take over its port.
  await once(first, 'exit')
  const second = await start()
  onTestFinished(() => void second.kill('SIGKILL'))
  // The kept tool still belongs to a session that the new process knows nothing of. The call must
  // succeed all the same, with a new session opened on the way.
  expect(await echo.execute({ message: 'again' })).toMatchObject({
    content: [{ text: expect.stringContaining('again') }],
  })
  expect(mcp.getMcpServerStatus('anew')).toEqual({ state: 'running' })
})

// `uvx` becomes `tool run` of the app's own uv. A path to uv itself, whatever its case and with
// `.exe`, is replaced while its arguments stay. A name that merely begins with `uvx` is left
// alone.
test.each([
  ['uvx', { command: '/app/uv', args: ['tool', 'run', 'a'] }],
  ['/usr/bin/UV.exe', { command: '/app/uv', args: ['a'] }],
  ['/opt/uvx-like', { command: '/opt/uvx-like', args: ['a'] }],
])('%s runs the right program', (command, resolved) => {
  expect(resolveStdioCommand(command, ['a'], '/app/uv')).toMatchObject(resolved)
})

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // Waits until the port is released, since the caller's server is about to bind it.
  await new Promise((resolve) => server.close(resolve))
  return port
}

/**
 * Names begin at `t0` on every page, so lists of several pages contain duplicates. Two pages with
 * 2 and 1 tools still count as 3: nothing is merged by name.
 */
const page = (tools: number, nextCursor?: string) => ({
  tools: Array.from({ length: tools }, (_, index) => ({ name: `t${index}`, inputSchema: { type: 'object' } })),
  nextCursor,
})

// The list ends without a next cursor, at 500 tools or after 50 pages. Three pages of 200 make
// 600, cut to 500. The page of 750 is cut as well, and its cursor `b` is not followed. Exactly 500
// without a cursor loses nothing and brings no warning.
test.each<[string, ReturnType<typeof page>[], { pages: number; tools: number; warning?: string }]>([
  ['two pages', [page(2, 'b'), page(1)], { pages: 2, tools: 3 }],
  ['an empty cursor', [page(2, '')], { pages: 1, tools: 2 }],
  ['exactly 500 tools', [page(500)], { pages: 1, tools: 500 }],
  ['too many on a page', [page(750, 'b')], { pages: 1, tools: 500, warning: 'truncated at 500 tools' }],
  [
    'too many on all',
    [page(200, 'b'), page(200, 'c'), page(200, 'd')],
    { pages: 3, tools: 500, warning: 'at 500 tools' },
  ],
  ['no end', Array.from({ length: 60 }, () => page(1, 'x')), { pages: 50, tools: 50, warning: 'after 50 pages' }],
])('a list with %s ends', async (_case, pages, { pages: asked, tools, warning }) => {
  // The mock is shared with all the tests above, whose warnings would otherwise count here.
  warn.mockClear()
  const left = [...pages]
  const read = vi.fn<ReadToolPage>(async () => left.shift()!)
  expect(await collectMcpToolPages('a', read, log)).toHaveLength(tools)
  expect(read).toHaveBeenCalledTimes(asked)
  // Demands exactly one warning where something was cut off, and none otherwise.
  expect(warn.mock.calls.map(([text]) => text)).toEqual(warning ? [expect.stringContaining(warning)] : [])
})

test('a page that never comes ends the list, and its request', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let asked: AbortSignal | undefined
  // The reader never settles and only keeps the signal it was given, so the time limit alone can
  // end the list.
  const list = collectMcpToolPages('a', (_cursor, signal) => new Promise(() => (asked = signal)), log)
  // The list rejects while the clock is being moved, before the check below is attached. Without a
  // handler by then, it would count as an unhandled rejection and fail the run.
  list.catch(() => {})
  await vi.advanceTimersByTimeAsync(15_000)
  await expect(list).rejects.toThrow('Tool list for a timed out after 15000ms')
  // Rejecting is not enough: the signal must be aborted too, so that the request behind it can
  // end.
  expect(asked?.aborted).toBe(true)
})
