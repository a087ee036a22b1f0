/** What a trace tells of an agent's run. Spans ask for it when they begin and end, since it changes during a run. */
import { enabledCapabilityIds, GAME_STUDIO_ID, GAME_STUDIO_QUICK_ID } from '../../common/lib/agentCapabilities.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { AgentModeModelConfig, AgentModeTurnConfig } from '../../common/types/agent.ts'
import type { AgentTraceContext, AgentTracing } from '../observability/tracing/agentRun.ts'
import type { AgentRunIdentity } from '../observability/tracing/traceFacts.ts'
import { outputTokenBudget } from './runtime/budgets.ts'
import type { SamplingBag } from './sessions/agentModel.ts'

/**
 * Everything but the game is fixed when this is called. The returned function reads the game
 * afresh on each call, so spans must call it again and not keep its answer.
 */
export function agentRunIdentity(
  config: AgentModeTurnConfig,
  readGame: AgentTracing['readGame'],
): () => AgentRunIdentity {
  const ids = enabledCapabilityIds(config)
  const { presetName: preset, sessionId: appSession, workspaceDir } = config
  // The quick id is tested first, so a config that enables both ids counts as 'quick-coder'.
  const type = ids.includes(GAME_STUDIO_QUICK_ID)
    ? 'quick-coder'
    : ids.includes(GAME_STUDIO_ID)
      ? 'game-agent'
      : 'agent'
  return () => {
    // An agent may rename its game while it builds it.
    const game = readGame(workspaceDir)
    // An empty preset or an unknown game leaves its keys out altogether.
    return {
      ...(preset && { preset }),
      type,
      capabilities: ids.join(', '),
      appSession,
      ...(game && { game: game.name, gameId: game.id }),
    }
  }
}

/**
 * Copies the values as they are now. `endThinking` in turns/planning.ts changes
 * `chat_template_kwargs` in place, so a context built before that still says thinking is on.
 */
export function agentTraceContext(model: AgentModeModelConfig, sampling: SamplingBag = {}): AgentTraceContext {
  const kwargs = isRecord(sampling.chat_template_kwargs) ? sampling.chat_template_kwargs : {}
  const { enable_thinking: thinking, reasoning_effort: reasoningEffort } = kwargs
  const { temperature, top_p: topP } = sampling
  // Tests for the type keep `thinking: false` and `temperature: 0`, which a test for truth would
  // drop.
  return {
    ...whereItRuns(model),
    ...(typeof thinking === 'boolean' && { thinking }),
    ...(typeof reasoningEffort === 'string' && { reasoningEffort }),
    sampling: {
      ...(typeof temperature === 'number' && { temperature }),
      ...(typeof topP === 'number' && { topP }),
      maxTokens: outputTokenBudget(model),
    },
  }
}

/**
 * A cloud model tells its provider and no device; any other tells just those fields that are set.
 */
function whereItRuns(
  model: AgentModeModelConfig,
): Pick<AgentTraceContext, 'backend' | 'device' | 'deviceName' | 'cloudProvider'> {
  if (model.source === 'cloud') return { backend: 'cloud', cloudProvider: model.providerId }
  const { backend, device, deviceName } = model
  return { ...(backend && { backend }), ...(device && { device }), ...(deviceName && { deviceName }) }
}
