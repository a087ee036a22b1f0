/*
 * Runs `placeUv` and `ensureUv` against a local release server and temporary folders, with file
 * operations that fail at first. One test covers what may land in the tools folder, the others how
 * callers share a download. That download is a promise held by the module under test, so each test
 * waits until it has settled before the next one starts.
 */
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startReleaseServer, releaseArchive } from '../../../../../tests/fakes/releaseServer.ts'
import { readTree, temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { binary } from '../tools.ts'
import { ensureBackendVenv } from './environments.ts'
import type { UvTools } from './uv.ts'
import { ensureUv, placeUv } from './uvRelease.ts'

/** As beside a virus scanner on Windows: what is renamed or removed is held by somebody else at first. */
vi.mock(import('node:fs/promises'), async (original) => {
  const files = await original()
  // Shared by `rename` and `rm`: each path is refused once, whichever comes first, so work passes
  // only if it is tried again.
  const seen = new Set<unknown>()
  const refuseFirst = <Path, Rest extends unknown[]>(work: (path: Path, ...rest: Rest) => Promise<void>) => {
    return async (path: Path, ...rest: Rest) => {
      if (seen.has(path)) return work(path, ...rest)
      seen.add(path)
      throw Object.assign(new Error(`EBUSY: resource busy or locked, '${String(path)}'`), { code: 'EBUSY' })
    }
  }
  return { ...files, rename: refuseFirst(files.rename), rm: refuseFirst(files.rm) }
})

/**
 * The program lies in a subfolder beside a second file, so it has to be searched for and placed
 * alone.
 */
const archive = releaseArchive({ [`uv-system/${binary('uv')}`]: 'the program', 'uv-system/uvx': 'another' })
const pinned = (sha256: string) => ({
  version: '1.2.3',
  archives: {
    [`${process.platform}-${process.arch}`]: { file: process.platform === 'win32' ? 'uv.zip' : 'uv.tar.gz', sha256 },
  },
})

/**
 * The folder starts without `uv.exe`, so `ensureUv` goes on to the download.
 */
function uvTools(): UvTools {
  const tools = temporaryFolder()
  return {
    root: tools,
    tools,
    log: { info: () => {}, warn: () => {}, error: () => {} },
    isSharedInstall: () => false,
  }
}

test('uv comes into a release only as the version that is pinned', async () => {
  const releases = await startReleaseServer(archive)
  onTestFinished(releases.stop)
  const resources = temporaryFolder()
  await expect(placeUv(releases.url, resources, pinned(''))).rejects.toThrow('no pinned uv 1.2.3')
  await expect(placeUv(releases.url, resources, pinned('0'.repeat(64)))).rejects.toThrow('its checksum differs')
  expect(readTree(resources)).toEqual({})

  // A page instead of an archive is refused before its checksum is compared, hence the other
  // message.
  releases.answer((_, response) => response.end('<html>'))
  await expect(placeUv(releases.url, resources, pinned('0'))).rejects.toThrow('downloaded file is not a')
  releases.answer((_, response) => response.end(archive))
  await placeUv(releases.url, resources, pinned(createHash('sha256').update(archive).digest('hex')))
  expect(readTree(resources)).toEqual({ 'uv.exe': 'the program' })
  // On Windows, Node.js can change only the write permission, so the 0o755 that `placeUv` sets
  // doesn't show there.
  expect(statSync(join(resources, 'uv.exe')).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o755)
})

test('components that need uv at the same moment share one download, and an archive that is not the pinned one is refused', async () => {
  const releases = await startReleaseServer(archive)
  onTestFinished(releases.stop)
  vi.stubEnv('ZMBX_CODE_HOST', releases.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const uv = uvTools()
  const refused = {
    status: 'rejected',
    reason: expect.objectContaining({ message: expect.stringContaining('checksum') }),
  }

  expect(await Promise.allSettled([ensureUv(uv), ensureBackendVenv(uv, 'service')])).toMatchObject([refused, refused])
  expect(releases.requests).toEqual([expect.stringMatching(/^\/astral-sh\/uv\/releases\/download\/[\d.]+\/uv-/)])
  expect(readTree(uv.tools)).toEqual({})
  // A failed download is forgotten once it settles, so this call makes a second request instead of
  // getting the old error.
  await expect(ensureUv(uv)).rejects.toThrow('checksum')
  expect(releases.requests).toHaveLength(2)
})

test('whoever stops an installation doesn’t wait for the rest of uv', async () => {
  const releases = await startReleaseServer(archive)
  onTestFinished(releases.stop)
  vi.stubEnv('ZMBX_CODE_HOST', releases.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const slow = Promise.withResolvers<void>()
  releases.answer(async (_, response) => {
    await slow.promise
    response.writeHead(404).end()
  })
  const stop = new AbortController()
  const first = ensureUv({ ...uvTools(), signal: stop.signal })
  const second = ensureUv(uvTools())
  // Both calls are still looking for uv here, so the first meets a signal that is already aborted,
  // yet the shared download starts.
  stop.abort(new Error('stopped'))
  await expect(first).rejects.toThrow('stopped')
  // Answered only after the first call has failed, which proves that it didn't wait. The second
  // then gets the server's 404, so the download outlived the stop.
  slow.resolve()
  await expect(second).rejects.toThrow('Not Found')
})
