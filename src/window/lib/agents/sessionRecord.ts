/**
 * The record of an agent session: how it gets its title, under which preset it is listed, and how a live transcript becomes
 * what is saved. Nothing here calls anybody.
 */
import type { AgentSessionRecordWire, AgentSessionSettings, AgentTaskStep } from '../../../common/types/agent.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { currentPresetName } from '../presets/names.ts'

/** Messages are replaced, never edited in place. */
export type AgentSessionRecord = Omit<AgentSessionRecordWire, 'messages'> & { messages: readonly ZmbxUiMessage[] }
type Sessions = Readonly<Record<string, AgentSessionRecord>>

export const AGENT_PRESET = 'Agent'
export const GAME_AGENT_PRESET = 'Dodo Rurid'

const LONGEST_TITLE = 60
const UNTITLED = 'New session'

export function mintSessionId(): string {
  return `zmbx-agent-${crypto.randomUUID()}`
}

export function deriveSessionTitle(messages: readonly ZmbxUiMessage[]): string {
  const first = messages.find(({ role }) => role === 'user')
  return sessionTitleOf((first?.parts ?? []).flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(' '))
}

export function sessionTitleOf(text: string): string {
  const title = text.trim() || UNTITLED
  return title.length > LONGEST_TITLE ? `${title.slice(0, LONGEST_TITLE)}…` : title
}

export interface SessionSnapshot {
  id: string
  workspaceDir: string
  messages: readonly ZmbxUiMessage[]
  existing?: AgentSessionRecord
  capabilities: readonly string[]
  presetName: string
  responseLocale?: string
  settings?: AgentSessionSettings
  steps?: readonly AgentTaskStep[]
  taskId?: string
  /** Counts only for a session that has no record yet. */
  title?: string
}

/** The record to save; nothing for a session without a message. */
export function snapshotSession(session: SessionSnapshot, now = Date.now()): AgentSessionRecord | undefined {
  const { id, existing } = session
  // What hasn't changed stays the same object, so a long transcript is compared at once.
  if (session.messages.length === 0) return undefined
  const isUnchanged =
    existing?.messages.length === session.messages.length &&
    existing.messages.every((message, index) => message === session.messages[index])
  const steps = session.steps?.map((step) => ({ ...step })) ?? existing?.steps
  const settings = session.settings ? { ...session.settings } : existing?.settings
  const taskId = existing?.taskId ?? session.taskId
  const responseLocale = existing?.responseLocale ?? session.responseLocale
  return {
    id,
    workspaceDir: existing?.workspaceDir || session.workspaceDir,
    title: titleOf(session),
    messages: isUnchanged ? existing.messages : session.messages,
    createdAt: existing?.createdAt ?? now,
    // Saving a session again on leaving it doesn't move it up the history.
    updatedAt: isUnchanged ? existing.updatedAt : now,
    capabilities: existing?.capabilities ?? [...session.capabilities],
    presetName: existing?.presetName ?? session.presetName,
    ...(responseLocale !== undefined && { responseLocale }),
    ...(settings && { settings }),
    ...(taskId !== undefined && { taskId }),
    ...(steps && { steps }),
  }
}

/** Whether writing the second over the first would change nothing. */
export function isSameSession(
  { messages, ...stored }: AgentSessionRecord,
  { messages: newMessages, ...fields }: AgentSessionRecord,
): boolean {
  return messages === newMessages && JSON.stringify(stored) === JSON.stringify(fields)
}

/** A title that somebody gave stays for good; any other follows the first message. */
function titleOf({ existing, title, messages }: SessionSnapshot): string {
  if (existing && existing.title !== deriveSessionTitle(existing.messages)) return existing.title
  return !existing && title?.trim() ? sessionTitleOf(title) : deriveSessionTitle(messages)
}

/**
 * Every record under its preset's name of today; one from before there were presets by its folder. The very same map comes
 * back when nothing changes.
 */
export function applySessionPresetNames(sessions: Sessions, gameFolders: ReadonlySet<string>): Sessions {
  const named = Object.entries(sessions).map(([id, record]): [string, AgentSessionRecord] => {
    const presetName =
      record.presetName === undefined
        ? gameFolders.has(record.workspaceDir)
          ? GAME_AGENT_PRESET
          : AGENT_PRESET
        : currentPresetName(record.presetName)
    return [id, presetName === record.presetName ? record : { ...record, presetName }]
  })
  return named.some(([id, record]) => record !== sessions[id]) ? Object.fromEntries(named) : sessions
}

/** An old record of the Agent preset has on itself what its settings hold today. */
export function withCapabilitiesInSettings(record: AgentSessionRecord): AgentSessionRecord {
  const { capabilities, ...others } = record
  if (record.presetName !== AGENT_PRESET || !capabilities || record.settings?.capabilities) return record
  return { ...others, settings: { ...record.settings, capabilities } }
}

/** Servers were chosen in a list of their own before they became capabilities. */
export function migrateMcpServerIdsIntoCapabilities(serverIds: readonly string[], capabilities: readonly string[]) {
  const asCapabilities = serverIds.map((id) => `mcp:${id}`)
  return { mcpServerIds: [] as string[], capabilities: [...new Set([...capabilities, ...asCapabilities])] }
}

type SettingsBags = Record<string, Record<string, unknown>>

/** The switch lay among the chat settings once. The very same bags come back when none has it. */
export function takeLegacyPlanningThinkingOnly(
  bags: SettingsBags,
  preferredBag: string,
): { value?: boolean; bags: SettingsBags } {
  const KEY = 'planningThinkingOnly'
  if (!Object.values(bags).some((bag) => Object.hasOwn(bag, KEY))) return { bags }
  const value = [bags[preferredBag], ...Object.values(bags)]
    .map((bag) => bag?.[KEY])
    .find((found) => typeof found === 'boolean')
  const cleared = Object.entries(bags).map(([name, bag]) => [
    name,
    Object.fromEntries(Object.entries(bag).filter(([key]) => key !== KEY)),
  ])
  return { value, bags: Object.fromEntries(cleared) }
}

export function toggleCapabilityIds(capabilities: readonly string[], id: string, isEnabled: boolean): string[] {
  if (!isEnabled) return capabilities.filter((other) => other !== id)
  return capabilities.includes(id) ? [...capabilities] : [...capabilities, id]
}
