import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmod, mkdir, readFile, readdir, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { startReleaseServer, type ReleaseServer } from '../../../../tests/fakes/releaseServer.ts'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { downloadArchive, fetchFirstInstallArtifact } from './fetchInstallArtifact.ts'
import { expandArchiveCommand, extract, leadsOutside, restoreTreeWritePermissions, zipEntryNames } from './tools.ts'

let folder: string
beforeEach(() => {
  folder = temporaryFolder()
})

test.each<[string, string]>([
  [
    'by their names',
    `
import io, tarfile, sys
with tarfile.open(sys.argv[1], 'w:gz') as archive:
    member = tarfile.TarInfo('../evil'); member.size = 1; archive.addfile(member, io.BytesIO(b'x'))`,
  ],
  [
    'through a link',
    `
import io, tarfile, sys
with tarfile.open(sys.argv[1], 'w:gz') as archive:
    link = tarfile.TarInfo('out'); link.type = tarfile.SYMTYPE; link.linkname = '..'; archive.addfile(link)
    member = tarfile.TarInfo('out/evil'); member.size = 1; archive.addfile(member, io.BytesIO(b'x'))`,
  ],
])('an archive can not write outside its folder %s', async (_, program) => {
  const archive = join(folder, 'evil.tar.gz')
  execFileSync('python3', ['-c', program, archive])
  await mkdir(join(folder, 'target'))
  await expect(extract(archive, join(folder, 'target'))).rejects.toThrow()
  expect((await readdir(folder)).sort()).toEqual(['evil.tar.gz', 'target'])
})

test('reads the names in a zip archive, and knows those that lead out', async () => {
  const archive = join(folder, 'a.zip')
  const program = `
import sys, zipfile
with zipfile.ZipFile(sys.argv[1], 'w') as archive:
    archive.comment = b'made for a test'
    for name in ('bin/llama-server.exe', 'ü.txt', '../evil'): archive.writestr(name, 'x' * 1000)`
  execFileSync('python3', ['-c', program, archive])
  const names = await zipEntryNames(archive)
  expect(names).toEqual(['bin/llama-server.exe', 'ü.txt', '../evil'])
  expect([...names, 'C:\\evil', '\\evil', '/evil', 'a\\..\\..\\evil', 'a..b/c'].filter(leadsOutside)).toEqual([
    '../evil',
    'C:\\evil',
    '\\evil',
    '/evil',
    'a\\..\\..\\evil',
  ])
})

test('a quote in a path stays part of the path', () => {
  expect(expandArchiveCommand("C:\\O'Neil\\a.zip", 'C:\\x')).toBe(
    "Expand-Archive -LiteralPath 'C:\\O''Neil\\a.zip' -DestinationPath 'C:\\x' -Force",
  )
})

test('a read-only tree becomes removable, and a link leads no further', async () => {
  const outside = join(folder, 'outside')
  await writeFile(outside, '')
  await chmod(outside, 0o444)
  const locked = join(folder, 'tree', 'locked')
  await mkdir(locked, { recursive: true })
  await writeFile(join(locked, 'file'), '')
  await symlink(outside, join(locked, 'link'))
  await chmod(join(locked, 'file'), 0o444)
  await chmod(locked, 0o555)
  await restoreTreeWritePermissions(join(folder, 'tree'))
  const modes = await Promise.all(
    [locked, join(locked, 'file'), outside].map(async (path) => ((await stat(path)).mode & 0o777).toString(8)),
  )
  expect(modes).toEqual(['755', '644', '444'])
})

test('takes the first address that serves an archive', async () => {
  const server: ReleaseServer = await startReleaseServer(Buffer.from('archive'))
  server.answer((request, response) => {
    if (request.url === '/missing') response.writeHead(403).end('no')
    else if (request.url === '/page') response.writeHead(200, { 'content-type': 'text/html' }).end('<html>')
    else response.end('archive')
  })
  const skipped: unknown[] = []
  const addresses = ['/missing', '/page', '/archive', '/never'].map((path) => server.url + path)
  const found = await fetchFirstInstallArtifact(addresses, {
    onSkip: ({ url, ...answer }) => skipped.push({ path: new URL(url).pathname, ...answer }),
  })
  expect([found?.url, await found?.response.text()]).toEqual([addresses[2], 'archive'])
  expect(skipped).toEqual([
    { path: '/missing', status: 403, contentType: '', contentLength: 'unknown' },
    { path: '/page', status: 200, contentType: 'text/html', contentLength: 'unknown' },
  ])
  expect(await fetchFirstInstallArtifact(addresses.slice(0, 2))).toBeUndefined()
  server.stop()
})

test('a download tells its progress and leaves a whole archive or none', async () => {
  const server = await startReleaseServer(gzipSync('a file'))
  const target = join(folder, 'a.tar.gz')
  const progress: [number, number | undefined][] = []
  await downloadArchive(server.url, target, { format: 'tar.gz', onProgress: (...now) => progress.push(now) })
  const { length } = await readFile(target)
  expect(progress.at(-1)).toEqual([length, length])

  server.answer((_, response) => response.end('<html>'))
  await expect(downloadArchive(server.url, target, { format: 'tar.gz' })).rejects.toThrow(
    'downloaded file is not a gzip archive',
  )
  expect(await readdir(folder)).toEqual([])
  server.stop()
})

/** A server whose connections break after a while, as over a bad radio link. */
async function startBreakingServer({ keepsPlace = true, endsAfter = Infinity } = {}) {
  const archive = Buffer.concat([Buffer.from([0x1f, 0x8b]), randomBytes(100_000)])
  const server = await startReleaseServer(archive)
  onTestFinished(server.stop)
  const ranges: (string | undefined)[] = []
  server.answer(({ headers: { range } }, response) => {
    ranges.push(range)
    if (ranges.length > endsAfter) return void response.destroy()
    const from = keepsPlace && range ? Number(/\d+/.exec(range)) : 0
    const place = { 'content-range': `bytes ${from}-${archive.length - 1}/${archive.length}` }
    response.writeHead(from > 0 ? 206 : 200, { 'content-length': archive.length - from, ...(from > 0 && place) })
    const isLast = ranges.length === 3
    response.write(archive.subarray(from, isLast ? undefined : from + 40_000), () => isLast || response.destroy())
  })
  return { url: server.url, archive, ranges }
}

test.each([
  ['goes on where it broke off', { keepsPlace: true }],
  ['begins anew where the server has only whole files', { keepsPlace: false }],
])('a download over a bad line %s', async (_, kind) => {
  const { url, archive, ranges } = await startBreakingServer(kind)
  const target = join(folder, 'a.tar.gz')
  await downloadArchive(url, target, { format: 'tar.gz', pause: async () => {} })
  expect([(await readFile(target)).equals(archive), ranges.length]).toEqual([true, 3])
})

test('a download whose network stays away ends, and leaves nothing', async () => {
  const { url } = await startBreakingServer({ endsAfter: 1 })
  const pauses: number[] = []
  const options = { format: 'tar.gz' as const, pause: async (ms: number) => pauses.push(ms) }
  await expect(downloadArchive(url, join(folder, 'a.tar.gz'), options)).rejects.toThrow()
  expect([pauses.reduce((sum, ms) => sum + ms, 0), await readdir(folder)]).toEqual([31_000, []])
})
