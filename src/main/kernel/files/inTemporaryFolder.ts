import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { JUST_UNPACKED, withPatience } from '../../../common/lib/patience.ts'

/** Gives the work a folder of its own and removes it afterwards. One that can't be removed is no failure of the work. */
export async function inTemporaryFolder<Result>(
  purpose: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), `zembrix-${purpose}-`))
  try {
    return await work(folder)
  } finally {
    await withPatience(() => rm(folder, { recursive: true, force: true }), JUST_UNPACKED).catch(() => undefined)
  }
}
