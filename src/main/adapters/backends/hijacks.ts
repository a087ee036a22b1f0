/** The shim that lets code written for the maker's GPUs run on CUDA, and the patch that puts lines into a source file. */
import { existsSync } from 'node:fs'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { JUST_UNPACKED, withPatience } from '../../../common/lib/patience.ts'
import type { Log } from '../../observability/log.ts'
import { hijacks, requireConfigured } from '../install/outsideAddresses.ts'
import type { GitService } from './gitService.ts'

/** Settles when the shim is in place, at its pinned commit and patched. */
export async function installHijacks(
  installRoot: string,
  git: Pick<GitService, 'run'>,
  log: Log,
  source = hijacks,
): Promise<void> {
  if (process.platform === 'darwin') return
  const folder = join(installRoot, 'hijacks', 'torquex_to_cuda')
  if (existsSync(join(folder, '__init__.py')))
    return log.info('torquex_to_cuda hijacks already cloned, skipping', 'torquex-hijacks')
  const repository = requireConfigured(source.repository, 'address of the CUDA shim')
  const commit = requireConfigured(source.commit, 'pinned commit of the CUDA shim')

  // A half-made clone must never be taken for the shim, so it gets its name only when it is complete.
  const unfinished = `${folder}.unfinished`
  await rm(folder, { recursive: true, force: true })
  await rm(unfinished, { recursive: true, force: true })
  await git.run(['clone', repository, unfinished])
  await git.run(['-C', unfinished, 'checkout', commit])
  await patchFile(join(unfinished, 'hijacks.py'), 'device_supports_fp64 = torch.xpu.has_fp64_dtype()', [
    'torch.backends.cuda.allow_fp16_bf16_reduction_math_sdp(True)',
  ])
  await withPatience(() => rename(unfinished, folder), JUST_UNPACKED)
}

/** Puts the lines after the first line that contains the marker, indented like it. Twice patched is twice inserted. */
export async function patchFile(
  filePath: string,
  targetLineIncludes: string,
  unindentedLinesToInsert: string[],
): Promise<void> {
  const lines = (await readFile(filePath, 'utf8')).split(/\r?\n/)
  const target = lines.findIndex((line) => line.includes(targetLineIncludes))
  if (target < 0) throw new Error(`Failed to find line to patch in ${filePath}`)
  const indentation = ' '.repeat(lines[target]!.search(/\S/))
  lines.splice(target + 1, 0, ...unindentedLinesToInsert.map((line) => indentation + line))
  await writeFile(filePath, lines.join('\n'))
}
