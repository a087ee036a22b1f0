/*
 * Starts real shells and `sleep` processes, ends or abandons them in different ways, and checks by
 * process id that nothing of the tree is left. Where the application itself has to die, a second
 * Node process plays it, runs the spawner from source text and prints the id to look for. Ends are
 * mostly polled, because a signal takes effect some time after it was sent. The tests share one
 * `ownedProcesses.ts` with its list of running children, so they clean up what they start. The
 * sweep for leftovers gets an invented process table and a `kill` that only collects ids.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { killTree } from '../../../kernel/processes/processTree.ts'
import { isRunning } from '../../backends/testHost.ts'
import { ProcessError, maskCredentials, spawnProcessAsync } from './osProcessHelper.ts'
import { ownedPids, spawnBackend } from './ownedProcesses.ts'
import { probeHealth, terminateProcessTree, waitForServerReadyOrThrow } from './processLifecycle.ts'
import {
  killStaleProcesses,
  parsePosixSnapshot,
  parseWindowsSnapshot,
  readLinuxProcesses,
  type ProcessEntry,
} from './staleProcesses.ts'

/**
 * Shared by all tests and never emptied, so a test may only look at the last entry.
 */
const warnings: string[] = []
const log = { info: () => {}, warn: (message: string) => void warnings.push(message), error: () => {} }

/** A shell whose child ignores the termination signal; gives both. */
async function startTree(ending = 'wait') {
  // The inner shell ignores SIGTERM and so do the sleeps it starts, as an ignored signal is
  // inherited. `$!` is the inner shell's id; `ending` decides whether the outer one stays or
  // leaves it behind.
  const child = spawnBackend('sh', ['-c', `sh -c "trap '' TERM; while :; do sleep 1; done" & echo $!; ${ending}`], {
    owner: 'tree',
  })
  const [text] = (await once(child.stdout!, 'data')) as [Buffer]
  return { child, grandchild: Number(text) }
}

test.runIf(process.platform === 'linux').each([
  ['server', 'spawnBackend'],
  ['command, such as an installation,', 'spawnOwned'],
])('a %s ends with an application that is killed', async (_, spawner) => {
  const module = join(import.meta.dirname, 'ownedProcesses.ts')
  // The path has to be absolute, since `endsWithParent` turns down bare names. The `spawnOwned`
  // row rests on the parent-death signal alone; `spawnBackend` adds its guard shell.
  const start = `const { ${spawner} } = await import(${JSON.stringify(module)})
    console.log(${spawner}('/bin/sleep', ['600'], { owner: 'any' }).pid)
    setInterval(() => {}, 1000)`
  const application = spawn(process.execPath, ['--input-type=module', '-e', start], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [text] = (await once(application.stdout, 'data')) as [Buffer]
  // Without this check the poll below would also pass for a program that never ran.
  expect(isRunning(Number(text))).toBe(true)
  // SIGKILL leaves the application no `exit` event, so `killAllNow` can't be what ends the
  // program.
  application.kill('SIGKILL')
  await expect.poll(() => isRunning(Number(text))).toBe(false)
})

test.skipIf(process.platform === 'win32')('what a server has started ends with a killed application, too', async () => {
  // The printed id is that of the `sleep`, one level below the server. The parent-death signal
  // reaches only the server's shell; the `sleep` ends because the guard's input closes with the
  // application and the guard then kills the whole group.
  const program = `
    import { spawnBackend } from ${JSON.stringify(import.meta.resolve('./ownedProcesses.ts'))}
    const server = spawnBackend('/bin/sh', ['-c', 'sleep 600 & echo $!; wait'], { owner: 'x' })
    server.stdout.pipe(process.stdout)`
  const application = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [text] = (await once(application.stdout, 'data')) as [Buffer]
  expect(isRunning(Number(text))).toBe(true)
  application.kill('SIGKILL')
  await expect.poll(() => isRunning(Number(text))).toBe(false)
})

test('a server is ended with everything it started', async () => {
  const { child, grandchild } = await startTree()
  expect(ownedPids('tree')).toEqual([child.pid])
  // SIGTERM ends only the outer shell. Its `exit` listener in `spawnOwned` then sends SIGKILL to
  // the group, which the inner shell can't ignore. This call waits for the outer shell alone,
  // hence the poll.
  await terminateProcessTree(child, { name: 'tree', log })
  await expect.poll(() => [child.pid!, grandchild].filter(isRunning)).toEqual([])
  expect(ownedPids('tree')).toEqual([])
})

test('what a server leaves behind when it ends by itself is ended too', async () => {
  const { child, grandchild } = await startTree('exit 3')
  // The shell may have exited while its output was awaited; `once` would then wait for an event
  // that has already passed.
  if (child.exitCode === null) await once(child, 'exit')
  await expect.poll(() => isRunning(grandchild)).toBe(false)
})

test('servers end with the application when it exits without a shutdown', async () => {
  // An uncaught error still raises the `exit` event, unlike a SIGKILL. No check that the `sleep`
  // runs comes first here, as the crash after 20 ms could overtake it.
  const program = `
    import { spawnBackend } from ${JSON.stringify(import.meta.resolve('./ownedProcesses.ts'))}
    console.log(spawnBackend('sleep', ['60'], { owner: 'x' }).pid)
    setTimeout(() => { throw new Error('crash') }, 20)`
  const application = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [text] = (await once(application.stdout, 'data')) as [Buffer]
  await expect.poll(() => isRunning(Number(text))).toBe(false)
})

test('once the application closes no server can be started', async () => {
  // `refuseNewBackends` can't be undone. A fresh copy of the module has its own flag and its own
  // list, so later tests can still start servers and the list below holds just this child.
  vi.resetModules()
  const fresh = await import('./ownedProcesses.ts')
  const child = fresh.spawnBackend('sleep', ['60'], { owner: 'x' })
  fresh.refuseNewBackends()
  expect(fresh.runningProcesses()).toEqual([{ child, owner: 'x' }])
  expect(() => fresh.spawnBackend('sleep', ['60'], { owner: 'x' })).toThrow('the application is closing')
  await terminateProcessTree(child, { name: 'x', log })
})

// The missing program has to be spawned directly: through `setpriv` the start would succeed and
// there would be no `ENOENT`.
test.each([
  ['an exit code', ['sh', ['-c', 'echo out; echo err >&2; exit 2']], { stdout: 'out\n', stderr: 'err\n', exitCode: 2 }],
  ['a missing program', ['/no/such/program', []], { stdout: '', exitCode: -1, spawnCode: 'ENOENT' }],
] as const)('a command fails with all that is known: %s', async (_, [command, args], result) => {
  const failure = await spawnProcessAsync(command, [...args]).catch((error: unknown) => error)
  expect(failure).toBeInstanceOf(ProcessError)
  expect((failure as ProcessError).result).toMatchObject(result)
})

test('a command that hangs is killed with its children when its time is over', async () => {
  const failure = await spawnProcessAsync('sh', ['-c', 'sleep 60 & echo $!; wait'], { timeoutMs: 100 }).catch(
    (error: ProcessError) => error.result,
  )
  // The timeout rejects at once. The `close` event that follows the kill would add how the process
  // ended, but comes too late to change the failure.
  expect(failure).toMatchObject({ stderr: '\nProcess timeout after 100ms', exitCode: -1 })
  await expect.poll(() => isRunning(Number((failure as { stdout: string }).stdout))).toBe(false)
})

test('on Windows a whole tree is ended by the tool that knows it', async () => {
  const folder = temporaryFolder()
  // A script named `taskkill`, found first in `PATH`, notes its arguments and kills the second
  // one, the id after `/PID`.
  await writeFile(join(folder, 'taskkill'), `#!/bin/sh\necho "$@" > ${folder}/asked\nkill $2`, { mode: 0o700 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  const child = spawnBackend('sleep', ['60'], { owner: 'x' })
  killTree(child, 'win32')
  vi.unstubAllEnvs()
  await once(child, 'exit')
  expect(await readFile(join(folder, 'asked'), 'utf8')).toBe(`/PID ${child.pid} /T /F\n`)
})

test('output that is cut inside a letter arrives whole', async () => {
  // The two bytes of "ü" in UTF-8 arrive as separate chunks. Decoded one by one, each would become
  // a replacement character.
  const halves = `process.stdout.write(Buffer.from([0xc3])); setTimeout(() => process.stdout.write(Buffer.from([0xbc])), 30)`
  expect(await spawnProcessAsync(process.execPath, ['-e', halves])).toBe('ü')
})

test('variables that give access are masked', () => {
  expect(maskCredentials({ ZMBX_LOOPBACK_TOKEN: 'abc', PATH: '/bin' })).toEqual({
    ZMBX_LOOPBACK_TOKEN: '***',
    PATH: '/bin',
  })
})

test('a server that exits while it is awaited says how it ended', async () => {
  const child = spawnBackend('sh', ['-c', 'echo no graphics driver >&2; exit 4'], { owner: 'x' })
  // Nothing healthy answers at this address, so the wait goes on until it sees the exit. With 120
  // attempts of 10 ms the shell has 1.2 seconds for that.
  const wait = waitForServerReadyOrThrow('http://127.0.0.1:1/', child, {
    name: 'x',
    log,
    delayMs: 10,
    captureExitDiagnostics: true,
  })
  await expect(wait).rejects.toThrow(
    'x process crashed during startup (exit code 4)\nLast stderr output:\nno graphics driver',
  )
})

test.each([
  ['at once', 0],
  ['after hours in which the computer slept', 3_600_000],
])('a server is ready only when its health address answers with success, %s', async (_, sleepMs) => {
  const statuses = [503, 404, 204]
  // Bound before the spy is set; otherwise the changed clock would call itself.
  const runningClock = performance.now.bind(performance)
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => clock.mockRestore())
  const server = createServer((_request, response) => {
    // Counted before the status is taken off the list, so the three answers set the clock 0, 1 and
    // 2 hours ahead. The limit is 120 × 100 ms = 12 seconds, but `measureAwakeTime` counts each
    // jump as at most 1000 + 100 ms.
    const slept = (3 - statuses.length) * sleepMs
    clock.mockImplementation(() => runningClock() + slept)
    response.writeHead(statuses.shift()!).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  // This process serves nothing; it only has to live, because the wait fails once its child is
  // dead.
  const child = spawnBackend('sleep', ['60'], { owner: 'x' })
  onTestFinished(() => terminateProcessTree(child, { name: 'x', log }))
  await waitForServerReadyOrThrow(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`, child, {
    name: 'x',
    log,
    delayMs: 100,
  })
  expect(statuses).toEqual([])
})

test.runIf(process.platform === 'linux')(
  'whoever answers on the port of a server is not it unless it is ours',
  async () => {
    const server = createServer((_, response) => void response.end()).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const probe = () => probeHealth(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`, 1000)
    expect(await probe()).toBe(200)
    // The argument still gets the real user id through the new spy. With one more, the socket's
    // owner in `/proc/net/tcp` no longer matches, and the same answer counts as none.
    vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + 1)
    expect(await probe()).toBeUndefined()
    vi.restoreAllMocks()
  },
)

const python = '/opt/Zembrix app/service/.venv/bin/python'
const server = (pid: number, ppid = 1): ProcessEntry => ({
  pid,
  ppid,
  commandLine: `"${python}" web_api.py --port 59000`,
})

async function sweep(
  processes: ProcessEntry[] | Error,
  { platform = 'linux' as NodeJS.Platform, excludePids = [] as number[] } = {},
) {
  const killed: number[] = []
  const snapshot = vi.fn(async () => {
    if (processes instanceof Error) throw processes
    return processes
  })
  // Both groups share the interpreter and differ in the script, yet one snapshot has to do for
  // both.
  const groups = ['web_api.py', 'main.py'].map((script) => ({ name: script, signatures: [[python, script]] }))
  await killStaleProcesses(groups, {
    log,
    excludePids,
    system: { platform, pid: 1000, snapshot, kill: (pid) => void killed.push(pid) },
  })
  expect(snapshot).toHaveBeenCalledOnce()
  return killed
}

test('leftovers of an earlier run are killed; what this run owns is spared', async () => {
  const tools = [
    { pid: 5, ppid: 1, commandLine: `${python} --version` },
    { pid: 6, ppid: 1000, commandLine: 'sh' },
    server(7, 6),
  ]
  // 222 is excluded, 5 runs the interpreter without a known script, and 7 descends from this run:
  // its parent 6 is a child of 1000.
  expect(await sweep([server(111), server(222), ...tools, server(333)], { excludePids: [222] })).toEqual([111, 333])
})

test('Windows may report paths in another case', async () => {
  const shouted = { ...server(900), commandLine: server(900).commandLine.toUpperCase() }
  // The same line in capitals matches on Windows only, as case distinguishes paths on Linux.
  expect([await sweep([shouted], { platform: 'win32' }), await sweep([shouted])]).toEqual([[900], []])
})

test('a sweep that can not be made holds nothing up', async () => {
  expect(await sweep(new Error('no ps'))).toEqual([])
  expect(warnings.at(-1)).toBe('Stale-process scan failed: Error: no ps')
})

test.runIf(process.platform === 'linux')('finds the processes of this computer', async () => {
  const child = spawnBackend('sleep', ['61.5'], { owner: 'x' })
  onTestFinished(() => terminateProcessTree(child, { name: 'x', log }))
  const found = () => readLinuxProcesses().filter(({ pid }) => pid === child.pid)
  await expect.poll(found).toEqual([{ pid: child.pid, ppid: process.pid, commandLine: 'sleep 61.5' }])
})

test('reads the process tables of both kinds of system', () => {
  // The padding goes, the spaces inside the command line stay, and a line that doesn't fit is
  // dropped.
  expect(parsePosixSnapshot('  501     1 /opt/x/python web_api.py --port 1\nnonsense\n')).toEqual([
    { pid: 501, ppid: 1, commandLine: '/opt/x/python web_api.py --port 1' },
  ])
  // A single object instead of a list has to be read too; a null parent becomes 0 and a null
  // command line an empty text.
  expect(parseWindowsSnapshot('{"ProcessId":4,"ParentProcessId":null,"CommandLine":null}')).toEqual([
    { pid: 4, ppid: 0, commandLine: '' },
  ])
})
