/**
 * Writes every file of a git checkout anew, as its commit has it, without a network. What lies beside them stays. Whether a
 * file has changed isn't asked: a disk that damages one leaves its size and its date alone.
 */
import type { GitService } from '../gitService.ts'

/** Fails when the checkout's own store is damaged, too; then only another clone helps. */
export async function renewFiles(
  git: Pick<GitService, 'run'>,
  folder: string,
  except: readonly string[] = [],
): Promise<void> {
  const run = (...args: string[]) => git.run(['-C', folder, ...args], folder)
  // Forgets the sizes and dates by which git would take a file for unchanged.
  await run('read-tree', 'HEAD')
  await run('checkout', '--force', '--', '.', ...except.map((path) => `:(exclude)${path}`))
}
