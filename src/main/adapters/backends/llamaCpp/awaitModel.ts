/** Waits until a llama-server has loaded its model, and says why one doesn't. */
import type { ChildProcess } from 'node:child_process'
import { failure } from '../../../../common/lib/codedTexts.ts'
import { hasEnded } from '../../../kernel/processes/processTree.ts'
import { waitForServerReadyOrThrow } from '../../install/processes/processLifecycle.ts'
import { createApplicationControlWatch } from '../applicationControl.ts'
import { exitFailure, memoryFailure, type ModelWish } from './loadFailures.ts'
import { isGpuLayerFlag } from './parameters.ts'
import type { ServerOutput } from './serverOutput.ts'

const memoryFailureMarkers = ['failed to allocate', 'out of memory', 'failed to create context']
/** How the server says that the model would fill the card. It then chooses by itself what the flags leave open. */
const FULL_CARD = 'cannot meet free memory target'

type Wait = Omit<Parameters<typeof waitForServerReadyOrThrow>[2], 'getStartupError'> & { port: number; args: string[] }

export async function awaitModel(
  child: ChildProcess,
  output: ServerOutput,
  wish: ModelWish,
  { port, args, ...wait }: Wait,
): Promise<void> {
  const control = createApplicationControlWatch()
  let outOfMemory = false
  output.onLine = (line) => {
    control.noteText(line)
    outOfMemory ||= tellsMemoryFailure(line.toLowerCase(), wish, args)
  }
  child.on('error', control.noteError)
  const getStartupError = () => {
    // Until then the rest of its last line may still come.
    if (hasEnded(child)) output.flush()
    if (control.advice().hint) return failure('program/blocked')
    if (outOfMemory) return memoryFailure(wish)
    return hasEnded(child) ? exitFailure(wish, child.exitCode, output.tail) : undefined
  }
  await waitForServerReadyOrThrow(`http://127.0.0.1:${port}/health`, child, { ...wait, getStartupError })
}

function tellsMemoryFailure(line: string, { contextSize }: ModelWish, args: string[]): boolean {
  if (line.includes(FULL_CARD)) return contextSize !== undefined && args.some(isGpuLayerFlag)
  // Where there is no pinned memory the server takes other memory, and goes on.
  return !line.includes('pinned memory') && memoryFailureMarkers.some((marker) => line.includes(marker))
}
