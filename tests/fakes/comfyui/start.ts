/** Starts the program beside this file, for tests that need a ComfyUI rather than the service that launches one. */
import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

/** The fields are explained in the program itself. */
export interface FakeComfyBehaviour {
  bootMs?: number
  exitCode?: number
  nodeMs?: number
  loadMs?: number
  stepMs?: number
  holdsAt?: string | number | null
  fail?: Record<string, { exception_type?: string; exception_message?: string }>
  crashAt?: string | null
  closeSocketAt?: string | null
  silentFrom?: string | null
  lateMs?: number
  postMs?: number
  filmBytes?: number
}

export interface ReceivedComfyRequest {
  at: number
  method: string
  path: string
  query?: string
  headers: Record<string, string>
  /** Of JSON requests only. */
  body?: unknown
}

export interface RunningComfyUi {
  baseUrl: string
  port: number
  /** ComfyUI's own folders; a model that lies below `models` can be chosen by a loader. */
  folders: { root: string; output: string; input: string; models: string }
  /** Every request received so far, in order; a socket is one to `/ws`. */
  requests(): Promise<ReceivedComfyRequest[]>
  behave(change: FakeComfyBehaviour): Promise<void>
  stop(): Promise<void>
}

export interface StartComfyOptions {
  behaviour?: FakeComfyBehaviour
  /** What every request must carry. */
  token?: string
  /** Files by kind, such as "checkpoints/owner---repository/file.safetensors". */
  models?: string[]
  flags?: string[]
}

export async function startComfyUi({
  behaviour = {},
  token,
  models = [],
  flags = [],
}: StartComfyOptions = {}): Promise<RunningComfyUi> {
  const root = await mkdtemp(join(tmpdir(), 'fake-comfyui-'))
  const folder = (name: string) => join(root, name)
  for (const model of models) {
    await mkdir(dirname(join(folder('models'), model)), { recursive: true })
    await writeFile(join(folder('models'), model), '')
  }
  if (token) await mkdir(join(folder('custom_nodes'), 'zmbx_loopback_auth'), { recursive: true })
  const child = spawn('node', [join(import.meta.dirname, 'comfyui.js'), '--port', '0', ...flags], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, FAKE_COMFYUI: JSON.stringify(behaviour), ZMBX_LOOPBACK_TOKEN: token ?? '' },
  })
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  const baseUrl = await new Promise<string>((resolve, reject) => {
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (chunk: string) => {
        output += chunk
        const address = /To see the GUI go to: (http:\S+)\n/.exec(output)?.[1]
        if (address) resolve(address)
      })
    }
    void exited.then(() => reject(new Error(`ComfyUI ended before it was ready: ${output}`)))
  })
  return {
    baseUrl,
    port: Number(new URL(baseUrl).port),
    folders: { root, output: folder('output'), input: folder('input'), models: folder('models') },
    requests: async () => (await (await fetch(`${baseUrl}/fake/requests`)).json()) as ReceivedComfyRequest[],
    behave: async (change) => {
      await fetch(`${baseUrl}/fake/behaviour`, { method: 'POST', body: JSON.stringify(change) })
    },
    stop: async () => {
      child.kill('SIGKILL')
      await exited
      await rm(root, { recursive: true, force: true })
    },
  }
}
