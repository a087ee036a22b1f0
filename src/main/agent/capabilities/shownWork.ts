/** Work during an agent's turn that isn't the agent's own. Its user is told, who would else wonder what it waits for. */
import { randomUUID } from 'node:crypto'
import type { SaidLabel } from '../../../common/lib/codedTexts.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'

export interface ShownWorkDeps extends Pick<EventBus, 'emitActivity'> {}

export async function whileShown<Result>(
  { emitActivity }: ShownWorkDeps,
  conversationKey: string,
  label: SaidLabel,
  work: () => Promise<Result>,
): Promise<Result> {
  const activity = { id: randomUUID(), category: 'tools', ...label, scope: { kind: 'chat', conversationKey } } as const
  emitActivity('begin', { ...activity, state: 'active' })
  try {
    return await work()
  } finally {
    emitActivity('end', { ...activity, state: 'done' })
  }
}
