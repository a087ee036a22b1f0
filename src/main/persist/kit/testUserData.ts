/** A user's home for the tests of one file: empty before each test, gone after it. */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'

export function useTestUserData() {
  let folder = ''
  const path = (name: string) => join(folder, 'Zembrix', name)

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'zembrix-user-data-'))
    vi.stubEnv('HOME', folder)
    vi.stubEnv('USERPROFILE', '')
  })
  afterEach(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true, force: true })
  })

  return {
    path,
    text: (name: string) => readFile(path(name), 'utf8'),
    json: async (name: string): Promise<unknown> => JSON.parse(await readFile(path(name), 'utf8')),
    remove: (name: string) => rm(path(name), { recursive: true }),
    /** Every file and folder below a place, with "/" between them, sorted; the time in names of files set aside reads as TIME. */
    async names(name = '') {
      const names = await readdir(path(name), { recursive: true }).catch(() => [])
      return names.map((entry) => entry.replaceAll(sep, '/').replace(/\d{13}$/, 'TIME')).sort()
    },
    async put(name: string, content: unknown) {
      await mkdir(dirname(path(name)), { recursive: true })
      await writeFile(path(name), typeof content === 'string' ? content : JSON.stringify(content))
    },
  }
}
