/** The snapshot with which a window that connects catches up on the kernel event stream. */
import type { KernelSnapshot } from '../../common/types/kernel.ts'
import type { DomainInvokeName, InvokeHandlerMap } from '../kernel/wire/ipc.ts'

export interface KernelDeps {
  getKernelSnapshot(): KernelSnapshot
}

export function buildKernelRegistry(deps: KernelDeps): InvokeHandlerMap<DomainInvokeName<'kernel'>> {
  return { 'kernel:getSnapshot': () => deps.getKernelSnapshot() }
}
