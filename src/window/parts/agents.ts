/** Agent mode: its view, its settings, and what the rest of the window asks of its stores. */
import AgentContextEdge from '../components/agents/AgentContextEdge.vue'
import AgentStatus from '../components/agents/AgentStatus.vue'
import SettingsAgent from '../components/agents/settings/SettingsAgent.vue'
import english from '../i18n/agents/en-US.json'
import { describeSettingsProblem } from '../lib/agents/settingsProblems.ts'
import { stepPrompts } from '../lib/agents/steps.ts'
import { useAgentMode } from '../store/agents/agentMode.ts'
import { useAgentTasks } from '../store/agents/agentTasks.ts'
import { createAnswerSessions, tellNotifier } from '../store/agents/channels.ts'
import AgentMode from '../views/agents/AgentMode.vue'
import type { LaterStores } from './laterStores.ts'
import type { Part } from './part.ts'

export { english }
/**
 * The stores are created and read only in `start`, not when this module is loaded.
 */
export const part: Part = {
  async start() {
    const agentMode = useAgentMode()
    const agentTasks = useAgentTasks()
    await agentMode.init()
    await agentTasks.init()
    // Not awaited: the Home Agent waits for the sessions.
    tellNotifier().catch((failure: unknown) => console.warn('Agents can notify nobody:', failure))
    // Built after both stores are initialised, since `sessionPrompts` is read just once here.
    // `agentTasks` is handed over as it is, while `agentMode` goes through an adapter that limits
    // and translates what others see.
    return {
      agentMode: agentModeFor(agentMode),
      agentTasks,
      sessionPrompts: agentMode.sessionPrompts,
      answerSessions: createAnswerSessions(),
    }
  },
  views: { agent: { component: AgentMode, key: 'agent' } },
  settings: { agent: SettingsAgent },
  places: { promptStatus: [AgentStatus], promptEdge: [AgentContextEdge] },
}

/** The prompt bar shows problems as sentences, and whether there are steps to run. */
function agentModeFor(store: ReturnType<typeof useAgentMode>): LaterStores['agentMode'] {
  // Getters ask the store at each access, so a reader gets the present value and Vue can track it.
  // Copied into plain properties, the values would stay as they were at the start. The actions
  // below can be passed on directly.
  return {
    get sessions() {
      return store.sessions
    },
    get sessionTurns() {
      return store.sessionTurns
    },
    get unseenTurns() {
      return store.unseenTurns
    },
    get heldAnswers() {
      return store.heldAnswers
    },
    get agentPresetName() {
      // An empty name becomes null as well, so readers have one case for no preset.
      return store.agentPresetName || null
    },
    get sessionScoped() {
      return store.sessionScoped
    },
    get openSessionId() {
      return store.openSessionId
    },
    get processing() {
      return store.processing
    },
    get settingsProblems() {
      // Makes a new list at each read, so it can't be compared by identity with an earlier one.
      return store.settingsProblems.map(describeSettingsProblem)
    },
    get hasSteps() {
      // Without a session scope this is false whatever steps are open; with one, the open steps
      // must also yield at least one prompt.
      return store.sessionScoped && stepPrompts(store.openSteps).length > 0
    },
    get attachments() {
      return store.attachments
    },
    attachFiles: store.attachFiles,
    removeAttachment: store.removeAttachment,
    switchSession: store.switchSession,
    deleteSession: store.deleteSession,
    startNew: store.startNew,
    discardHeldAnswer: store.discardHeldAnswer,
    answerTool: store.answerTool,
  }
}
