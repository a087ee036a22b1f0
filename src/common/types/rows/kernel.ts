/** What goes on in the main process, for a window that has just opened. */
import type { KernelSnapshot } from '../kernel.ts'
import { invoke, withOptions, type IpcRow } from '../rows.ts'

export const kernelRows = {
  'kernel:getSnapshot': withOptions(invoke<[], KernelSnapshot>(), { member: 'getKernelSnapshot', flat: true }),
} satisfies Record<string, IpcRow>
