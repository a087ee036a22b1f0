/** The snapshot with which a window that connects catches up on the kernel event stream. */
import type { KernelSnapshot } from '../../common/types/kernel.ts'
import type { kernelRows } from '../../common/types/rows/kernel.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

interface KernelDeps {
  getKernelSnapshot(): KernelSnapshot
}

export function buildKernelRegistry(deps: KernelDeps): InvokeHandlers<typeof kernelRows> {
  return { 'kernel:getSnapshot': () => deps.getKernelSnapshot() }
}
