/**
 * Puts uv, which makes the environments of the Python services, into a release: `npm run build -- --uv <source>`, where the
 * source is a folder or an address that holds uv's own release archives. Only the version and the checksums in uv.json
 * are taken; whoever moves to another version puts the checksums of its archives there.
 */
import { chmod, copyFile, mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { downloadArchive } from '../src/main/adapters/install/fetchInstallArtifact.ts'
import { uvPath } from '../src/main/adapters/install/python/uv.ts'
import { binary, extract, findFile, sha256 } from '../src/main/adapters/install/tools.ts'
import pinned from './uv.json' with { type: 'json' }

interface PinnedUv {
  version: string
  /** By operating system and processor, as Node.js names them. */
  archives: Record<string, { file: string; sha256: string }>
}

export async function shipUv(
  source: string,
  resources: string,
  { version, archives }: PinnedUv = pinned,
): Promise<void> {
  const platform = `${process.platform}-${process.arch}`
  const archive = archives[platform]
  if (!archive?.sha256)
    throw new Error(`uv.json has no checksum for uv ${version} on ${platform}, so it can't be shipped`)
  const folder = await mkdtemp(join(tmpdir(), 'zembrix-uv-'))
  try {
    const file = join(folder, archive.file)
    if (/^https?:/.test(source)) {
      await downloadArchive(`${source}/${archive.file}`, file, {
        format: archive.file.endsWith('.zip') ? 'zip' : 'tar.gz',
      })
    } else await copyFile(join(source, archive.file), file)
    if ((await sha256(file)) !== archive.sha256)
      throw new Error(`${archive.file} from ${source} isn't the pinned uv ${version}: its checksum differs`)

    const unpacked = join(folder, 'unpacked')
    await mkdir(unpacked)
    await extract(file, unpacked)
    const program = await findFile(unpacked, binary('uv'))
    if (!program) throw new Error(`${archive.file} holds no ${binary('uv')}`)
    const target = uvPath({ tools: resources })
    // A run of the old one may be under way: its file can be replaced, not rewritten.
    await copyFile(program, `${target}.new`)
    await chmod(`${target}.new`, 0o755)
    await rename(`${target}.new`, target)
  } finally {
    await rm(folder, { recursive: true })
  }
}
