/**
 * Capabilities that a small context has no room for. Their tools are registered and hidden; the model reads of them in
 * one line each, and loads one with the tool `capabilities` when a task needs it. Nothing is ever hidden again: every
 * change makes a local server read the whole conversation anew.
 */
import type { ExtensionFactory } from '@mariozechner/pi-coding-agent'
import type { Log } from '../../observability/log.ts'
import { textResult, type AgentTool } from '../tools/agentTool.ts'
import { skillLocation } from '../tools/skills.ts'
import { estimateToolTokens, type CapabilityHost, type ResolvedCapability } from './capability.ts'

/**
 * The prompt section below spells this name out in its text, so both have to change together.
 */
export const CAPABILITIES_TOOL_NAME = 'capabilities'

/** The share of the context window that the tools may take once more of them are loaded. */
const LOADED_SHARE = 0.5

const DESCRIPTION =
  'List the extra capabilities available in this session and load one so its tools become callable. Use it before attempting a task a dormant capability covers.'
const ACTION =
  'list: show every capability in this session and whether its tools are loaded; activate: load a capability’s tools so you can call them.'

/**
 * Without dormant capabilities there is no text at all, not even the introduction.
 */
export function dormantPromptSection(dormant: ResolvedCapability[]): string {
  if (dormant.length === 0) return ''
  return [
    'Additional capabilities exist in this session but their tools are not loaded yet, to keep',
    'the context small. Load one with the `capabilities` tool',
    '({"action":"activate","id":"<id>"}) before using it; it stays loaded afterwards.',
    '',
    '<dormant_capabilities>',
    ...dormant.map(({ capability: { id, summary } }) => `  <capability id="${id}">${summary}</capability>`),
    '</dormant_capabilities>',
  ].join('\n')
}

/** `resolved`: every capability of the session, the dormant ones included. */
export function createCapabilitiesExtension(
  resolved: ResolvedCapability[],
  dormant: ResolvedCapability[],
  { contextWindow = Infinity, skillsRoot }: Pick<CapabilityHost, 'contextWindow' | 'skillsRoot'>,
  log: Log,
): ExtensionFactory {
  // By id. An entry leaves the map once all its tools were loaded in one call; after a partial
  // load it stays, so the others can still be fetched.
  const asleep = new Map(dormant.map((entry) => [entry.capability.id, entry]))
  return (api) => {
    // The state is read from the tools that are active now, not from `asleep`. A capability with
    // only some of its tools loaded shows as "not loaded", and one without tools as "loaded".
    function list(): string {
      const active = api.getActiveTools()
      return resolved
        .map(({ capability: { id, summary }, tools }) => {
          const state = tools.every(({ name }) => active.includes(name)) ? 'loaded' : 'not loaded'
          const names = tools.length > 0 ? ` tools: ${namesOf(tools)};` : ''
          return `- ${id} (${state}):${names} ${summary}`
        })
        .join('\n')
    }

    /** Tokens for further tools: with more of them the conversation would have no room. */
    function roomLeft(): number {
      const active = api.getActiveTools()
      const loaded = resolved.flatMap(({ tools }) => tools).filter(({ name }) => active.includes(name))
      // With a window of 8,000 tokens the limit is 4,000; if the loaded capability tools take
      // about 1,500, then 2,500 are left. An unknown window counts as infinite, so nothing is
      // refused for lack of room. The result can be negative when more than the share is already
      // loaded.
      return Math.floor(contextWindow * LOADED_SHARE) - estimateToolTokens(loaded)
    }

    function activate(id: string, wanted: string[] = []): string {
      const entry = asleep.get(id)
      // Also the answer for a capability that is loaded completely, as it is no longer in
      // `asleep`.
      if (!entry) {
        const ids = resolved.map(({ capability }) => capability.id).join(', ')
        return `No dormant capability with id "${id}". Available capabilities: ${ids}.`
      }
      const { capability, skills } = entry
      // No names, or an empty list, means all tools. Names that the capability doesn't have are
      // ignored, and if none is left the answer below lists the real ones.
      const tools = wanted.length > 0 ? entry.tools.filter(({ name }) => wanted.includes(name)) : entry.tools
      const [needed, room] = [estimateToolTokens(tools), roomLeft()]
      // Tools that fit exactly are loaded. If 3,000 tokens are needed and 2,500 are left, nothing
      // is loaded, not even a part: the model has to choose which tools the task needs.
      if (tools.length === 0 || needed > room) {
        return [
          tools.length === 0
            ? `"${id}" has no such tools.`
            : `"${id}" was not activated: these ${tools.length} tools take about ${needed} tokens, and only ${Math.max(0, room)} are left for tools.`,
          'Name those that the task needs: {"action":"activate","id":"…","tools":["…"]}.',
          `Its tools: ${namesOf(entry.tools)}.`,
        ].join(' ')
      }
      if (tools.length === entry.tools.length) asleep.delete(id)
      // `setActiveTools` sets the whole list, so the tools active now must be passed along or they
      // would be switched off. The set removes doubles, which occur when a partly loaded
      // capability is activated again.
      api.setActiveTools([...new Set([...api.getActiveTools(), ...tools.map(({ name }) => name)])])
      log.info(`activated capability '${id}' (${namesOf(tools)})`, 'capabilities/core')
      // Empty for a capability without skills; the sentence about reading them is then left out.
      const locations = skills.map(({ name }) => skillLocation(name, skillsRoot)).join(' and ')
      return [
        `Activated "${id}". ${capability.summary}`,
        `Its tools are now callable: ${namesOf(tools)}.`,
        ...(locations ? [`Read ${locations} for how to use it.`] : []),
      ].join(' ')
    }

    const tool: AgentTool = {
      name: CAPABILITIES_TOOL_NAME,
      label: CAPABILITIES_TOOL_NAME,
      description: DESCRIPTION,
      parameters: {
        type: 'object',
        additionalProperties: false,
        required: ['action'],
        properties: {
          action: { type: 'string', enum: ['list', 'activate'], description: ACTION },
          id: { type: 'string', description: 'Capability id to activate (required for action=activate).' },
          tools: {
            type: 'array',
            items: { type: 'string' },
            description: 'Only these of its tools, when there is no room for all.',
          },
        },
      },
      async execute(_toolCallId, { action, id, tools }: { action?: string; id?: string; tools?: string[] }) {
        // Anything but "activate" lists, a missing or misspelt action included, so the model still
        // sees the ids that it can use.
        if (action !== 'activate') return textResult(list())
        return textResult(id ? activate(id, tools) : 'activate needs an "id". Call {"action":"list"} first.')
      },
    }
    api.registerTool(tool)
  }
}

function namesOf(tools: { name: string }[]): string {
  return tools.map(({ name }) => name).join(', ')
}
