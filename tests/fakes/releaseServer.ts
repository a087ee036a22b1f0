/** Serves release archives as a code-hosting site does: one archive at every address, or whatever a test puts there. */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { binary } from '../../src/main/adapters/install/tools.ts'
import { fakeLlamaServer } from './llama-server/start.ts'
import { windowsProgram } from './program.ts'

/** A zip archive of these files on Windows, else a compressed tar archive; a value is a text, or `{ copyOf }` a program. */
export function releaseArchive(files: Record<string, string | { copyOf: string }>): Buffer {
  if (process.platform === 'win32') {
    const contents = Object.entries(files).map(([name, content]) =>
      typeof content === 'string' ? { [name]: strToU8(content) } : windowsProgram(content.copyOf, name),
    )
    return Buffer.from(zipSync(Object.assign({}, ...contents)))
  }
  const folder = mkdtempSync(join(tmpdir(), 'fake-release-'))
  try {
    for (const [name, content] of Object.entries(files)) {
      const target = join(folder, 'content', name)
      mkdirSync(dirname(target), { recursive: true })
      if (typeof content === 'string') writeFileSync(target, content)
      else cpSync(content.copyOf, target)
    }
    execFileSync('tar', ['-czf', join(folder, 'archive.tar.gz'), '-C', join(folder, 'content'), '.'])
    return readFileSync(join(folder, 'archive.tar.gz'))
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** As the real archives do, it holds its files in a folder of its own. */
export function llamaCppArchive(): Buffer {
  const program = `llama-b10666/${binary('llama-server')}`
  return releaseArchive({ [program]: { copyOf: fakeLlamaServer }, 'llama-b10666/LICENSE': 'free' })
}

export interface ReleaseServer {
  url: string
  /** The paths asked for, in order. */
  requests: string[]
  /** Replaces the answer to every later request. */
  answer(listener: RequestListener): void
  stop(): void
}

export async function startReleaseServer(archive = llamaCppArchive()): Promise<ReleaseServer> {
  const requests: string[] = []
  let listener: RequestListener = (_, response) => {
    response
      .writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': archive.length })
      .end(archive)
  }
  const server = createServer((request, response) => {
    requests.push(request.url!)
    listener(request, response)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    answer: (next) => {
      listener = next
    },
    stop: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}
