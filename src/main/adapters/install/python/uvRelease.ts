/**
 * Puts uv, which makes the environments of the Python services, in its place: into a release when one is built, else with
 * the first component that needs it. Only the pinned version is taken.
 */
import { chmod, copyFile, mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { abortable } from '../../../../common/lib/abortable.ts'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import { inTemporaryFolder } from '../../../kernel/files/inTemporaryFolder.ts'
import { downloadArchive, downloadFailure, type DownloadOptions } from '../fetchInstallArtifact.ts'
import { codeHost, uvRelease } from '../outsideAddresses.ts'
import { binary, extract, findFile, sha256 } from '../tools.ts'
import { hasUv, uvPath, type UvTools } from './uv.ts'

interface PinnedUv {
  version: string
  /** By operating system and processor, as Node.js names them. */
  archives: Record<string, { file: string; sha256: string }>
}

let fetching: Promise<void> | undefined

/** Components that need it at the same moment share one download, which goes on when one of them is stopped. */
export async function ensureUv(uv: UvTools, onProgress?: DownloadOptions['onProgress']): Promise<void> {
  if (await hasUv(uv)) return
  const source = `${codeHost()}/astral-sh/uv/releases/download/${uvRelease.version}`
  uv.log.info(`uv is missing; fetching ${uvRelease.version} from ${source}`, 'uv')
  fetching ??= placeUv(source, uv.tools, uvRelease, { onProgress }).finally(() => {
    fetching = undefined
  })
  await abortable(fetching, uv.signal)
}

/** The source is a folder or an address that holds uv's own release archives. */
export async function placeUv(
  source: string,
  tools: string,
  { version, archives }: PinnedUv = uvRelease,
  options: Omit<DownloadOptions, 'format'> = {},
): Promise<void> {
  const platform = `${process.platform}-${process.arch}`
  const archive = archives[platform]
  if (!archive?.sha256) throw new Error(`There is no pinned uv ${version} for ${platform}, so it can't be had`)
  await inTemporaryFolder('uv', async (folder) => {
    const file = join(folder, archive.file)
    if (/^https?:/.test(source)) {
      const format = archive.file.endsWith('.zip') ? 'zip' : 'tar.gz'
      await downloadArchive(`${source}/${archive.file}`, file, { ...options, format }).catch((error: unknown) => {
        throw downloadFailure(`${archive.file} from ${source}`, error)
      })
    } else await copyFile(join(source, archive.file), file)
    if ((await sha256(file)) !== archive.sha256)
      throw new Error(`${archive.file} from ${source} isn't the pinned uv ${version}: its checksum differs`)

    const unpacked = join(folder, 'unpacked')
    await mkdir(unpacked)
    await extract(file, unpacked)
    const program = await findFile(unpacked, binary('uv'))
    if (!program) throw new Error(`${archive.file} holds no ${binary('uv')}`)
    const target = uvPath({ tools })
    // A run of the old one may be under way: its file can be replaced, not rewritten.
    await copyFile(program, `${target}.new`)
    await chmod(`${target}.new`, 0o755)
    await withPatience(() => rename(`${target}.new`, target), JUST_UNPACKED)
  })
}
