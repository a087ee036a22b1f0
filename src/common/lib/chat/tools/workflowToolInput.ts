/** Mends calls of the two image tools whose model left out the workflow or what is always the same, or made one up. */
import type { WorkflowRepairData } from '../../../types/chat.ts'
import { isRecord } from '../../isRecord.ts'

/** The call's input with the default workflow and the usual values, or nothing when there is nothing to mend. */
export function repairWorkflowToolInput(
  input: string,
  { names, defaultWorkflow }: WorkflowRepairData,
  usual: Record<string, unknown> = {},
): string | undefined {
  if (names.length === 0) return undefined
  const given = parseObject(input)
  const isKnown = typeof given.workflow === 'string' && names.includes(given.workflow)
  if (isKnown && Object.keys(usual).every((name) => name in given)) return undefined
  return JSON.stringify({ ...usual, ...given, workflow: isKnown ? given.workflow : defaultWorkflow })
}

function parseObject(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
