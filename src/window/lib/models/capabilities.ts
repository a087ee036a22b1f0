/** What a language model can do, as the screens show it: in this order, with these words and icons. */
import { Bot, Brain, Eye, Wrench } from '@lucide/vue'
import type { Component } from 'vue'

export interface CapabilityFlags {
  supportsVision?: boolean
  supportsReasoning?: boolean
  supportsToolCalling?: boolean
  supportsAgentic?: boolean
}

export type CapabilityKey = 'vision' | 'reasoning' | 'tools' | 'agentic'

export interface CapabilityDescriptor {
  key: CapabilityKey
  flag: keyof CapabilityFlags
  label: string
  tooltip: string
  lacksTooltip: string
  icon: Component
}

export const CAPABILITIES: readonly CapabilityDescriptor[] = [
  {
    key: 'vision',
    flag: 'supportsVision',
    label: 'Vision',
    icon: Eye,
    tooltip: 'Can understand images you attach.',
    lacksTooltip: 'This model does not support vision.',
  },
  {
    key: 'reasoning',
    flag: 'supportsReasoning',
    label: 'Reasoning',
    icon: Brain,
    tooltip: 'Thinks step-by-step before answering.',
    lacksTooltip: 'This model does not support reasoning.',
  },
  {
    key: 'tools',
    flag: 'supportsToolCalling',
    label: 'Tool calling',
    icon: Wrench,
    tooltip: 'Can call built-in and MCP tools / functions.',
    lacksTooltip: 'This model does not support tool calling.',
  },
  {
    key: 'agentic',
    flag: 'supportsAgentic',
    label: 'Agentic',
    icon: Bot,
    tooltip: 'Reliable at multi-step tool use: agent mode and MCP servers.',
    lacksTooltip: 'This model is not reliable at multi-step tool use.',
  },
]

/** An absent flag means no. */
export function modelHasCapability(model: CapabilityFlags | undefined, key: CapabilityKey): boolean {
  return CAPABILITIES.some((capability) => capability.key === key && model?.[capability.flag] === true)
}

/** A model passes when it has all of them. */
export function modelPassesCapabilityFilters(
  model: CapabilityFlags | undefined,
  keys: Iterable<CapabilityKey>,
): boolean {
  return [...keys].every((key) => modelHasCapability(model, key))
}
