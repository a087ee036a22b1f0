/** Starts the program beside this file for tests that need a model server rather than the service that launches one. */
import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { placeProgram } from '../program.ts'

export const fakeLlamaServer = join(import.meta.dirname, 'llama-server.js')

/** The first of the shipped catalogue, so that the window chooses it by itself. */
export const CATALOGUE_MODEL = 'unsloth/Qwen3.5-9B-GGUF/Qwen3.5-9B-Q4_K_M.gguf'

/** How the program loads its model; the fields are explained in the program itself. */
export interface FakeLlamaBehaviour {
  loadMs?: number
  pieceMs?: number
  batchMs?: number
  fail?: 'memory' | 'exit' | 'damaged' | 'hang'
  unknownFlags?: string[]
  cantDraft?: boolean
  width?: number
  template?: 'gemma' | 'mistral'
  trainedFor?: number
  takesTools?: boolean
  notes?: string[]
  build?: number
  devices?: string[]
  grandchild?: boolean
}

interface ReceivedRequest {
  path: string
  body: Record<string, unknown>
}

export interface RunningLlamaServer {
  /** Without the "/v1" that the OpenAI-compatible paths begin with. */
  baseUrl: string
  /** Every request received so far, in order. */
  requests(): Promise<ReceivedRequest[]>
  stop(): Promise<void>
}

/** Settles once the model counts as loaded. Flags are the real server's, such as `--embedding` or `--ctx-size 8192`. */
export async function startLlamaServer(
  behaviour: FakeLlamaBehaviour = {},
  flags: string[] = [],
): Promise<RunningLlamaServer> {
  const folder = await mkdtemp(join(tmpdir(), 'fake-llama-'))
  const model = join(folder, 'model.gguf')
  await writeFile(model, JSON.stringify(behaviour))
  const child = spawn(process.execPath, [fakeLlamaServer, '--model', model, '--port', '0', ...flags], {
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  const baseUrl = await new Promise<string>((resolve, reject) => {
    let output = ''
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      output += chunk
      const address = /listening on (http:\S+)\n/.exec(output)?.[1]
      if (address) resolve(address)
    })
    void exited.then(() => reject(new Error(`The server ended before it was ready: ${output}`)))
  })
  return {
    baseUrl,
    requests: async () => (await (await fetch(`${baseUrl}/fake/requests`)).json()) as ReceivedRequest[],
    stop: async () => {
      child.kill('SIGKILL')
      await exited
      await rm(folder, { recursive: true, force: true })
    },
  }
}

/** Puts the program where an installed `llama-server` would lie. */
export async function installFakeLlamaServer(target: string): Promise<void> {
  placeProgram(fakeLlamaServer, target)
}

/** Puts a model, such as "maker/small-GGUF/small.gguf", into the folder in which the application keeps them. */
export async function placeLocalModel(
  resources: string,
  model: string,
  behaviour: FakeLlamaBehaviour = {},
): Promise<void> {
  const file = join(resources, 'models', 'LLM', 'ggufLLM', model.replace('/', '---'))
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, JSON.stringify(behaviour))
}

/** The same, with the program that serves it. */
export async function installLocalModel(
  resources: string,
  model: string,
  behaviour?: FakeLlamaBehaviour,
): Promise<void> {
  const server = join(resources, 'LlamaCPP', 'llama-cpp', 'llama-server')
  await mkdir(dirname(server), { recursive: true })
  await installFakeLlamaServer(server)
  await placeLocalModel(resources, model, behaviour)
}
