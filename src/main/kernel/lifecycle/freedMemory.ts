/** Gives the system what this process has freed. Left to themselves, both Node.js and the C library keep it for later. */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { loadKoffi } from '../../../shell/win32/libraries.ts'

export async function giveBackFreedMemory(): Promise<void> {
  // With the switch set from the start, each start would be slower.
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as NonNullable<typeof globalThis.gc>
  setFlagsFromString('--no-expose-gc')
  // The only kind that also gives the memory back to the system.
  await collect({ type: 'major', execution: 'async', flavor: 'last-resort' })
  if (process.platform === 'linux') trimHeap()
}

function trimHeap(): void {
  try {
    loadKoffi().load(null).func('int malloc_trim(size_t pad)')(0)
  } catch {
    // Not every C library keeps it, and so has a name for this.
  }
}
