/** Runs the real download service against a hub, as the application runs it. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'

export const aiBackendFolder = join(import.meta.dirname, '..', '..', 'backends', 'ai-backend')
const loopbackToken = 'a'.repeat(64)

export interface AiBackendOptions {
  /** More variables, such as those that `web_api.py` explains. */
  env?: Record<string, string>
  /** Where the service lies, when not in the repository. */
  folder?: string
  /** A command that runs the service, its last arguments, in an environment of its own. */
  runner?: string[]
}

export type DownloadRecord = { type: string } & Record<string, unknown>

export interface AiBackend {
  baseUrl: string
  pid: number
  /** Sends the loopback token along, and a body as JSON. */
  call(path: string, body?: unknown, headers?: Record<string, string>): Promise<Response>
  /** The records of one download as they come, without the signs of life. */
  download(models: unknown[], hubToken?: string): AsyncGenerator<DownloadRecord>
  /** As happens when the application dies. */
  closeInput(): void
  exited: Promise<void>
  stop(): Promise<void>
}

export async function startAiBackend(
  hubUrl: string,
  { env, folder = aiBackendFolder, runner = [] }: AiBackendOptions = {},
): Promise<AiBackend> {
  const [command, ...args] = [...runner, 'python3', '-B', 'web_api.py', '--port', '0']
  const child = spawn(command!, args, {
    cwd: folder,
    env: { ...process.env, PYTHONIOENCODING: 'utf-8', ZMBX_LOOPBACK_TOKEN: loopbackToken, HF_ENDPOINT: hubUrl, ...env },
  })
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  const port = await new Promise<string>((resolve, reject) => {
    let output = ''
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
  const call: AiBackend['call'] = (path, body, headers) =>
    fetch(baseUrl + path, {
      headers: { 'X-ZMBX-Auth': loopbackToken, ...headers },
      ...(body !== undefined && { method: 'POST', body: JSON.stringify(body) }),
    })
  return {
    baseUrl,
    pid: child.pid!,
    call,
    async *download(models, hubToken) {
      const headers = hubToken ? { Authorization: `Bearer ${hubToken}` } : undefined
      const response = await call('/api/downloadModel', { data: models }, headers)
      let text = ''
      for await (const piece of response.body!.pipeThrough(new TextDecoderStream())) {
        const records = (text + piece).split('\0')
        text = records.pop()!
        for (const record of records) {
          const parsed = JSON.parse(record.replace(/^data:/, '')) as DownloadRecord
          if (parsed.type !== 'alive') yield parsed
        }
      }
    },
    closeInput: () => void child.stdin.end(),
    exited,
    stop: async () => {
      child.kill()
      await exited
    },
  }
}

/** The whole stream but its progress, which depends on the speed of the machine. */
export async function collect(records: AsyncIterable<DownloadRecord>): Promise<DownloadRecord[]> {
  const all = []
  for await (const record of records) if (record.type !== 'download_model_progress') all.push(record)
  return all
}
