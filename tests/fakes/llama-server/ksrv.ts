/** The same program in the place of the maker's model server, with what it needs of the system. */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { placeProgram } from '../program.ts'
import { releaseArchive } from '../releaseServer.ts'
import { fakeLlamaServer, type FakeLlamaBehaviour } from './start.ts'

const KSRV = process.platform === 'win32' ? 'ksrv/ksrv.exe' : 'ksrv/bin/ksrv'

/** As the releases are: everything in one folder. */
export function ksrvArchive(): Buffer {
  return releaseArchive({ [KSRV]: { copyOf: fakeLlamaServer }, 'ksrv/LICENSE': 'free' })
}

export async function installFakeKsrv(installRoot: string): Promise<void> {
  const program = join(installRoot, 'Karvex', KSRV)
  await mkdir(dirname(program), { recursive: true })
  placeProgram(fakeLlamaServer, program)
}

/** `folder` is that of the kind, such as "LLM/karvex". */
export async function placeKarvexModel(
  installRoot: string,
  folder: string,
  model: string,
  behaviour: FakeLlamaBehaviour = {},
): Promise<void> {
  const target = join(installRoot, 'models', folder, model.replaceAll('/', '---'))
  await mkdir(target, { recursive: true })
  await writeFile(join(target, 'behaviour.json'), JSON.stringify(behaviour))
}

const TOOLS = {
  'apt-get': 'exit 0',
  'apt-cache': 'exit 0',
  'dpkg-query': 'grep -qx "${@: -1}" "$(dirname "$0")/installed" && echo installed',
  // Runs what it is given, as the real one does once the password is right.
  pkexec: 'echo "$*" | grep -oE "install -y .*" | tr " " "\\n" | tail -n +3 >> "$(dirname "$0")/installed"',
  ldd: 'echo "  libfoo.so.2 => not found"; exit 1',
  ldconfig: 'echo "  libfoo.so.3 (libc6,x86-64) => /bin/sh"',
  lspci: 'exit 0',
}

/** Puts stand-ins for the system's package tools into a folder that comes first on the `PATH`. */
export async function installFakePackageTools(folder: string, installed: string[] = []): Promise<void> {
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'installed'), installed.map((name) => `${name}\n`).join(''))
  for (const [name, script] of Object.entries(TOOLS)) {
    await writeFile(join(folder, name), `#!/bin/bash\n${script}\n`, { mode: 0o755 })
  }
}
