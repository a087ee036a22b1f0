/** Saving the open session as an agent, loading one into a new session, and offering one among the presets. */
import { computed, shallowReactive } from 'vue'
import { cloneForIpc } from '../../../../common/lib/cloneForIpc.ts'
import type { AgentTask, AgentTaskStep } from '../../../../common/types/agent.ts'
import type { ChatPreset, Preset } from '../../../../common/types/preset.ts'
import { AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { sameAgentSetup } from '../../../lib/agents/sessionSettings.ts'
import type { MessageKey } from '../../../lib/texts.ts'
import { usePresets } from '../../presets.ts'
import { useAgentMode } from '../agentMode.ts'
import type { TaskList } from './taskList.ts'

/** Why an agent can't be saved yet. */
type SaveTaskBlocker = 'name' | 'no-steps' | 'empty-step' | 'no-folder'

/**
 * The record type demands a text for each blocker, so a new blocker without one doesn't compile.
 */
export const SAVE_TASK_BLOCKER_KEYS: Record<SaveTaskBlocker, MessageKey> = {
  name: 'AGENT_TASK_BLOCKED_NAME',
  'no-steps': 'AGENT_TASK_BLOCKED_NO_STEPS',
  'empty-step': 'AGENT_TASK_BLOCKED_EMPTY_STEP',
  'no-folder': 'AGENT_TASK_BLOCKED_NO_FOLDER',
}

type SaveTaskResult =
  | { ok: true; task: AgentTask }
  | { ok: false; reason: SaveTaskBlocker | 'persist-failed' | 'no-task' }

interface AgentPresetDetails {
  description: string
  /** A data URI; the Agent preset's picture when absent. */
  image?: string
}

type SaveAgentPresetResult =
  | { ok: true; preset: ChatPreset }
  | { ok: false; reason: 'no-task' | 'name-taken' | 'no-base' | 'persist-failed' }

/**
 * `isRunning` only bars deletion; saving, renaming and loading go ahead during a run.
 */
export function setUpSavedAgents(list: TaskList, isRunning: (taskId: string) => boolean) {
  const agent = useAgentMode()
  const presets = usePresets()
  /** No schedule may touch these. */
  const deleting = shallowReactive(new Set<string>())

  // Returns the first obstacle only, in this order: a blank name on a session without steps gives
  // 'name', and 'no-steps' shows once the name is filled in. One blank prompt among several steps
  // is enough for 'empty-step'.
  function saveAgentBlocker(name: string): SaveTaskBlocker | undefined {
    const steps = agent.openSteps
    if (name.trim() === '') return 'name'
    if (steps.length === 0) return 'no-steps'
    if (steps.some(({ prompt }) => prompt.trim() === '')) return 'empty-step'
    return agent.workspaceDir ? undefined : 'no-folder'
  }

  /** The set-up as the panel shows it now, not as the session was last sent. */
  function openSetup(): Pick<AgentTask, 'workspaceDir' | 'settingsTemplate' | 'steps'> {
    // The settings are cloned and the steps rebuilt with id and prompt alone, so the stored agent
    // shares no objects with the open session and carries none of a step's other fields.
    return {
      workspaceDir: agent.workspaceDir,
      settingsTemplate: cloneForIpc(agent.openSessionSettings),
      steps: agent.openSteps.map(({ id, prompt }): AgentTaskStep => ({ id, prompt })),
    }
  }

  async function saveAgent(name: string): Promise<SaveTaskResult> {
    const reason = saveAgentBlocker(name)
    if (reason) return { ok: false, reason }
    // One reading of the clock for both times, so a new agent starts with equal ones.
    const now = Date.now()
    const task = { id: crypto.randomUUID(), name: name.trim(), ...openSetup(), createdAt: now, updatedAt: now }
    // Noted before the write. If the user opens another session meanwhile, the agent is still
    // saved, but that other session must not be linked to it.
    const sessionId = agent.openSessionId
    if (!(await list.add(task))) return { ok: false, reason: 'persist-failed' }
    if (agent.openSessionId === sessionId) agent.linkOpenSessionToAgent(task.id)
    return { ok: true, task }
  }

  // Writes the given fields over the agent and returns it as the list holds it afterwards. The
  // time comes last, so no field can override it. With a stored time of 5000 and a clock set back
  // to 4000, the new time is 5001.
  async function store(task: AgentTask, fields: Partial<AgentTask>): Promise<SaveTaskResult> {
    // The time of a change always grows, whatever the clock does.
    const updatedAt = Math.max(Date.now(), task.updatedAt + 1)
    const isWritten = await list.changeOrRestore(task.id, { ...fields, updatedAt })
    const saved = list.find(task.id)
    // An agent that is gone from the list after the write counts as a failure too, as there is
    // nothing to return.
    return isWritten && saved ? { ok: true, task: saved } : { ok: false, reason: 'persist-failed' }
  }

  /** A run under way goes on with what it began with. */
  async function updateAgent(id: string, name: string): Promise<SaveTaskResult> {
    const task = list.find(id)
    if (!task) return { ok: false, reason: 'no-task' }
    const reason = saveAgentBlocker(name)
    if (reason) return { ok: false, reason }
    const sessionId = agent.openSessionId
    // Replaces folder, settings, steps and name; id and creation time stay, so whatever refers to
    // the agent by id still finds it.
    const result = await store(task, { ...openSetup(), name: name.trim() })
    if (result.ok && agent.openSessionId === sessionId) agent.linkOpenSessionToAgent(id)
    return result
  }

  // Needs only a name, unlike a full save: the steps and folder of the open session play no part.
  // An unchanged name succeeds without a write, so the time of change stays too.
  async function renameAgent(id: string, typed: string): Promise<SaveTaskResult> {
    const task = list.find(id)
    const name = typed.trim()
    if (!task) return { ok: false, reason: 'no-task' }
    if (!name) return { ok: false, reason: 'name' }
    return name === task.name ? { ok: true, task } : store(task, { name })
  }

  // Hands over a clone, so that edits in the new session don't reach the agent in the list. False
  // means that no agent has this id.
  function loadAgent(id: string): boolean {
    const task = list.find(id)
    if (task) agent.startSessionFrom(cloneForIpc(task))
    return task !== undefined
  }

  /** The sessions that it made stay. */
  async function deleteTask(id: string): Promise<boolean> {
    if (isRunning(id)) return false
    // Marked before the first wait, and cleared in `finally` so that a failed or throwing removal
    // doesn't leave the agent barred for good.
    deleting.add(id)
    try {
      if (!(await list.remove(id))) return false
    } finally {
      deleting.delete(id)
    }
    // Link and preset go only after the agent itself is removed; when that fails, both stay as
    // they were.
    if (agent.openTaskId === id) agent.linkOpenSessionToAgent(undefined)
    await removeAgentPreset(id)
    return true
  }

  /* Among the presets */

  const isChatPreset = (preset: Preset): preset is ChatPreset => preset.type === 'chat'
  // Narrowed to chat presets first, so that the test can read fields which other kinds of preset
  // lack.
  const findChatPreset = (fits: (preset: ChatPreset) => boolean) => presets.presets.filter(isChatPreset).find(fits)
  const presetOfAgent = (id: string) => findChatPreset(({ agentTaskId }) => agentTaskId === id)

  /** Its sessions are filed under its name, so that never changes. */
  async function saveAgentAsPreset(id: string, details: AgentPresetDetails): Promise<SaveAgentPresetResult> {
    const task = list.find(id)
    if (!task) return { ok: false, reason: 'no-task' }
    const existing = presetOfAgent(id)
    // After a rename the preset keeps its first name: an agent saved as preset "A" and then
    // renamed "B" still updates "A".
    const name = existing?.name ?? task.name
    // Compared with presets of every type, not just chat ones. Skipped for an existing preset,
    // which would otherwise find its own name taken.
    if (!existing && presets.presets.some((preset) => preset.name === name)) return { ok: false, reason: 'name-taken' }
    const base = findChatPreset((preset) => preset.name === AGENT_PRESET)
    if (!base) return { ok: false, reason: 'no-base' }
    // Starts from a clone of the Agent preset, so the fields below must come after the spread to
    // win. `agentTaskId` is the link by which `presetOfAgent` and `startPresetSession` find their
    // way between the two.
    const preset: ChatPreset = {
      ...cloneForIpc(base),
      name,
      description: details.description.trim(),
      extendedDescription: undefined,
      image: details.image ?? base.image,
      agentTaskId: id,
    }
    return (await presets.addPreset(preset)) ? { ok: true, preset } : { ok: false, reason: 'persist-failed' }
  }

  // An agent without a preset counts as success. The sessions filed under the preset's name are
  // taken over only once it is gone, so a failed removal leaves them alone.
  async function removeAgentPreset(id: string): Promise<boolean> {
    const preset = presetOfAgent(id)
    if (!preset) return true
    const isRemoved = await presets.removeUserPreset(preset.name)
    if (isRemoved) agent.takeOverSessions(preset.name)
    return isRemoved
  }

  /** Of a preset that was saved from an agent: opens a session set up as that. */
  function startPresetSession(presetName: string): boolean {
    // A preset that wasn't saved from an agent has no id here and gives false, as does one whose
    // agent is no longer in the list.
    const taskId = findChatPreset(({ name }) => name === presetName)?.agentTaskId
    return taskId !== undefined && loadAgent(taskId)
  }

  // Looked up by id each time the list changes, so it shows the agent's current name and turns
  // undefined when the agent is deleted.
  const openSessionTask = computed(() => list.tasks.value.find(({ id }) => id === agent.openTaskId))

  return {
    deleting,
    members: {
      saveAgentBlocker,
      saveAgent,
      updateAgent,
      renameAgent,
      loadAgent,
      startPresetSession,
      deleteTask,
      /** The agent that the open session was loaded from or saved as. */
      openSessionTask,
      openSessionAgentChanged: computed(() => {
        // False without a linked agent, as there is nothing to differ from. The agent keeps its
        // settings under `settingsTemplate`, so they are passed under the name that the open side
        // uses. The agent's name isn't part of the open side.
        const task = openSessionTask.value
        if (!task) return false
        const open = { workspaceDir: agent.workspaceDir, settings: agent.openSessionSettings, steps: agent.openSteps }
        return !sameAgentSetup({ ...task, settings: task.settingsTemplate }, open)
      }),
      presetOfAgent,
      /** The agent that the active preset was saved from. */
      presetAgent: computed(() => list.tasks.value.find(({ id }) => id === agent.activeAgentPreset?.agentTaskId)),
      saveAgentAsPreset,
      removeAgentPreset,
    },
  }
}
