/** Runs one of the shipped Python services, as the application runs it. */
import { spawn } from 'node:child_process'
import { delimiter, join } from 'node:path'

export const loopbackToken = 'a'.repeat(64)

const shared = join(import.meta.dirname, '..', '..', 'backends', 'shared')
/** Variables for a Python that runs a part of a service. */
export const withShared = { ...process.env, PYTHONPATH: [shared, join(shared, 'packages')].join(delimiter) }

export interface ServiceOptions {
  /** Where the service lies. */
  folder: string
  /** More variables, such as those that `web_api.py` explains. */
  env?: Record<string, string>
  /** A command that runs the service, its last arguments, in an environment of its own. */
  runner?: string[]
}

export interface Service {
  baseUrl: string
  pid: number
  /** Sends the loopback token along, and a body as JSON. */
  call(path: string, body?: unknown, headers?: Record<string, string>): Promise<Response>
  /** As happens when the application dies. */
  closeInput(): void
  /** All that it has written. */
  output(): string
  exited: Promise<void>
  stop(): Promise<void>
}

export async function startService({ folder, env, runner = [] }: ServiceOptions): Promise<Service> {
  const [command, ...args] = [...runner, 'python3', '-B', 'web_api.py', '--port', '0']
  const child = spawn(command!, args, {
    cwd: folder,
    env: { ...process.env, PYTHONIOENCODING: 'utf-8', ZMBX_LOOPBACK_TOKEN: loopbackToken, ...env },
  })
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  let output = ''
  const port = await new Promise<string>((resolve, reject) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        output += text
        const found = /Serving on port (\d+)/.exec(output)?.[1]
        if (found) resolve(found)
      })
    }
    void exited.then(() => reject(new Error(`The service ended before it was ready: ${output}`)))
  })
  const baseUrl = `http://127.0.0.1:${port}`
  return {
    baseUrl,
    pid: child.pid!,
    call: (path, body, headers) =>
      fetch(baseUrl + path, {
        headers: { 'X-ZMBX-Auth': loopbackToken, ...headers },
        ...(body !== undefined && { method: 'POST', body: JSON.stringify(body) }),
      }),
    closeInput: () => void child.stdin.end(),
    output: () => output,
    exited,
    stop: async () => {
      // As the application does: Windows has no signal that a program could answer.
      if (process.platform === 'win32') child.stdin.end()
      else child.kill()
      await exited
    },
  }
}
