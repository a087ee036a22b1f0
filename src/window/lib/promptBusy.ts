/** The prompt bar is busy only for the target it would send to: work elsewhere never locks it. */
import type { ModeType } from '../../common/types/preset.ts'
import { isWorkflowMode } from './presets/modes.ts'

interface PromptBusyTargets {
  /** The open agent session has a turn queued or running. */
  agentSession: boolean
  /** The open conversation has a turn in flight. */
  conversation: boolean
  /** The image, edit or video panel has a run in flight. */
  panelRun: boolean
}

export function isChatLikeMode(mode: ModeType): boolean {
  return !isWorkflowMode(mode)
}

/** Agents have sessions in place of conversations. */
export function showsConversation(mode: ModeType): boolean {
  return isChatLikeMode(mode) && mode !== 'agent'
}

export function promptBusy(mode: ModeType, targets: PromptBusyTargets): boolean {
  if (mode === 'agent') return targets.agentSession
  return isChatLikeMode(mode) ? targets.conversation : targets.panelRun
}

/** What becomes of the typed text and of the "submitted" mark when the busy state of the current mode changes. */
export function promptOnBusyChange(
  mode: ModeType,
  { busy, wasBusy, submitted }: { busy: boolean; wasBusy: boolean; submitted: boolean },
): { clearPrompt: boolean; resetSubmitted: boolean } {
  // An image prompt stays for the next run.
  if (!isChatLikeMode(mode)) return { clearPrompt: false, resetSubmitted: wasBusy && !busy }
  return { clearPrompt: busy && submitted, resetSubmitted: true }
}
