/** Model servers of the tests, the real one and its stand-in alike, on few threads and until the test file ends. */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, vi } from 'vitest'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'

const small = ['--threads', '2', '--parallel', '1', '--log-prefix']
const running: ChildProcess[] = []

/** Gives its address. `command` ends with the model. */
export async function startModelServer(command: string[], flags: string[], env = {}): Promise<string> {
  const port = await findFreePort(39300, 39800)
  const [program, ...args] = [...command, '--port', String(port), ...small, ...flags]
  const child = spawn(program!, args, { stdio: 'ignore', env: { ...process.env, OMP_WAIT_POLICY: 'PASSIVE', ...env } })
  running.push(child)
  const address = `http://127.0.0.1:${port}`
  const isReady = () =>
    fetch(`${address}/health`).then(
      ({ ok }) => ok,
      () => false,
    )
  await vi.waitUntil(isReady, { timeout: 60_000 })
  return address
}

afterAll(async () => {
  const ends = running.map((child) => once(child, 'exit'))
  running.forEach((child) => child.kill('SIGKILL'))
  await Promise.all(ends)
})
