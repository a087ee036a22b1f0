/**
 * The quick game preset writes a game in one go. When more is asked of it, it offers to hand the game to the thorough one, which
 * goes on in the same folder in a conversation of its own: the first was written under instructions that are wrong for it.
 */
import { createAppError } from '../../../../common/lib/appErrors.ts'
import { gameAgentHandoffPrompt } from '../../../lib/agents/handoff.ts'
import { GAME_AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { t } from '../../../lib/texts.ts'
import { useConfirmations } from '../../confirmations.ts'
import { useErrors } from '../../errors.ts'
import { useOemBranding } from '../../oemBranding.ts'
import { usePresetSwitching } from '../../presets/presetSwitching.ts'
import type { TurnOutcome } from '../turns/agentRuntime.ts'
import type { WindowTool } from '../turns/agentRuntimes.ts'
import type { SessionState } from './state.ts'

interface HandoffDeps {
  state: SessionState
  moving<Result>(work: () => Promise<Result>): Promise<Result>
  openDraft(): void
  refreshCurrentGame(): Promise<void>
  generate(prompt: string): Promise<boolean>
}

export function setUpGameHandoff({ state, moving, openDraft, refreshCurrentGame, generate }: HandoffDeps) {
  const accepted = new Map<string, { summary: string; request: string }>()
  const label = () => useOemBranding().presetLabel(GAME_AGENT_PRESET)

  /** Nothing is switched yet: the turn that asks still runs. */
  const offerGameAgent: WindowTool = async (input, sessionId) => {
    const [request, summary] = [input.reason, input.summary].map((text) =>
      typeof text === 'string' ? text.trim() : '',
    )
    const name = label()
    const isAccepted = await useConfirmations().request({
      conversationKey: sessionId,
      title: t('AGENT_HANDOFF_TITLE', { name }),
      summaryMarkdown: [request, t('AGENT_HANDOFF_EXPLANATION', { name })].filter(Boolean).join('\n\n'),
      origin: 'desktop',
    })
    if (!isAccepted) {
      return {
        accepted: false,
        message:
          'The user declined and stays here. If the change is small, write the whole index.html again with it applied; otherwise tell them plainly what this mode cannot do.',
      }
    }
    accepted.set(sessionId, { summary: summary ?? '', request: request ?? '' })
    return {
      accepted: true,
      message: `${name} takes the game from here and starts on this itself as soon as you stop. Say so in one line — no code, no further tool calls.`,
    }
  }

  /** Also from a turn that failed in its last words. Who stopped it, or opened another game, has gone on to something else. */
  function endTurn(sessionId: string, outcome: TurnOutcome): void {
    const handoff = accepted.get(sessionId)
    accepted.delete(sessionId)
    if (handoff && outcome.kind !== 'stopped') void start(sessionId, handoff)
  }

  async function start(sessionId: string, handoff: { summary: string; request: string }): Promise<void> {
    const folder = state.sessions.value[sessionId]?.workspaceDir
    if (!folder) return
    const { success, error } = await moving(() =>
      usePresetSwitching().switchPreset(GAME_AGENT_PRESET, { skipMemoryAlert: true }),
    )
    if (!success) {
      useErrors().report(
        createAppError({
          code: 'agent/handoff-failed',
          userMessage: t('AGENT_HANDOFF_FAILED', { name: label() }),
          technicalMessage: error ?? 'Could not switch preset.',
        }),
      )
      return
    }
    state.workspaceDir.value = folder
    openDraft()
    await refreshCurrentGame()
    await generate(
      gameAgentHandoffPrompt({
        ...handoff,
        gameName: state.currentGame.value?.name,
        gameDescription: state.currentGame.value?.description,
      }),
    )
  }

  return { offerGameAgent, endTurn }
}
