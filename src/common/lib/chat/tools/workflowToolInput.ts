/** Mends calls of the two image tools whose model left the workflow out, or made one up. */
import type { WorkflowRepairData } from '../../../types/chat.ts'
import { isRecord } from '../../isRecord.ts'

/** The call's input with the default workflow, or nothing when there is nothing to mend. */
export function repairWorkflowToolInput(
  input: string,
  { names, defaultWorkflow }: WorkflowRepairData,
): string | undefined {
  if (names.length === 0) return undefined
  const given = parseObject(input)
  if (typeof given.workflow === 'string' && names.includes(given.workflow)) return undefined
  return JSON.stringify({ ...given, workflow: defaultWorkflow })
}

function parseObject(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
