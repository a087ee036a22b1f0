/**
 * Thinking only for the plan. A local model thinks about as long as it writes, so a user may want it to think while it
 * decides what to build, and not before each of the many edits that follow. Thinking is only ever switched off here, and
 * it stays off for the rest of the session.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { LOG_SOURCE, type AgentLog } from '../agentLog.ts'
import type { ActiveSession } from '../agentState.ts'
import type { PlanningEnd } from '../capabilities/capability.ts'
import type { SamplingBag } from '../sessions/agentModel.ts'
import type { TranslatedEvent } from './translator.ts'

const PLAN_FILE = 'design.md'
const WRITING_TOOLS = ['write', 'edit', 'multi_edit', 'apply_patch']

function thinkingIsOn(sampling: SamplingBag | undefined): boolean {
  return switchOf(sampling)?.enable_thinking === true
}

/** Whether that changed anything. A model without the switch is left as it is. */
export function endThinking(sampling: SamplingBag | undefined): boolean {
  const kwargs = switchOf(sampling)
  if (!kwargs || kwargs.enable_thinking === false) return false
  kwargs.enable_thinking = false
  return true
}

function endsPlanning(end: PlanningEnd, toolName: string, input: unknown): boolean {
  if (!WRITING_TOOLS.includes(toolName)) return false
  if (end === 'first-write') return true
  const path = isRecord(input) ? input.path : undefined
  return typeof path === 'string' && path.replaceAll('\\', '/').split('/').at(-1)?.toLowerCase() === PLAN_FILE
}

type PlanningWatch = ReturnType<typeof watchPlanning>

/** One for each turn; gets every event of it. */
export function watchPlanning({ planningEnd, sampling, workspaceDir }: ActiveSession, log: AgentLog) {
  /** Calls that write, and whether they end the planning: the end of a call doesn't tell its arguments. */
  const writes = new Map<string, boolean>()
  let hasWritten = false

  function end(reason: string) {
    if (endThinking(sampling)) {
      log.info(`planning done (${reason}): thinking off for the rest of the session`, LOG_SOURCE, true)
    }
  }

  if (planningEnd === 'plan-file' && thinkingIsOn(sampling) && existsSync(join(workspaceDir, PLAN_FILE))) {
    end(`${PLAN_FILE} already written`)
  }

  return {
    wrote: () => hasWritten,
    handle(event: TranslatedEvent) {
      if (event.type === 'tool_execution_start' && WRITING_TOOLS.includes(event.toolName)) {
        const ends = planningEnd !== undefined && endsPlanning(planningEnd, event.toolName, event.args)
        writes.set(event.toolCallId, ends)
      } else if (event.type === 'tool_execution_end' && !event.isError && writes.has(event.toolCallId)) {
        hasWritten = true
        if (writes.get(event.toolCallId)) {
          end(planningEnd === 'plan-file' ? `${PLAN_FILE} written` : 'the game is on disk')
        }
        writes.delete(event.toolCallId)
      }
    },
  }
}

/** The go-ahead after a plan, in the user's stead; nothing when none is due. Asked once for each session. */
export function takePlanHandoff(live: ActiveSession, watch: PlanningWatch, log: AgentLog): string | undefined {
  if (!live.planPending || !live.planHandoff) return undefined
  live.planPending = false
  if (watch.wrote()) {
    log.info('plan step built instead of planning; no handoff needed', LOG_SOURCE)
    return undefined
  }
  if (live.planningEnd && endThinking(live.sampling)) {
    log.info('plan accepted: thinking off for the build', LOG_SOURCE, true)
  }
  return live.planHandoff
}

function switchOf(sampling: SamplingBag | undefined): Record<string, unknown> | undefined {
  const kwargs = sampling?.chat_template_kwargs
  return isRecord(kwargs) && 'enable_thinking' in kwargs ? kwargs : undefined
}
