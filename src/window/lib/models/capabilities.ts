/** What a language model can do, as the screens show it: in this order, with these words and icons. */
import { Bot, Brain, Eye, Wrench } from '@lucide/vue'
import type { Component } from 'vue'
import type { MessageKey } from '../texts.ts'

/**
 * Each flag may be absent, and only a plain true counts as having the capability.
 */
export interface CapabilityFlags {
  supportsVision?: boolean
  supportsReasoning?: boolean
  supportsToolCalling?: boolean
  supportsAgentic?: boolean
}

export type CapabilityKey = 'vision' | 'reasoning' | 'tools' | 'agentic'

interface CapabilityDescriptor {
  key: CapabilityKey
  /**
   * Ties the short key to the field of the model that answers for it, as the two differ: "tools"
   * reads supportsToolCalling.
   */
  flag: keyof CapabilityFlags
  label: MessageKey
  tooltip: MessageKey
  lacksTooltip: MessageKey
  icon: Component
}

/**
 * The one place that links keys, flags, texts and icons. The check below looks flags up here, so a
 * key without an entry would count as lacking in every model.
 */
export const CAPABILITIES: readonly CapabilityDescriptor[] = [
  {
    key: 'vision',
    flag: 'supportsVision',
    label: 'MODEL_CAPABILITY_VISION',
    icon: Eye,
    tooltip: 'MODEL_CAPABILITY_VISION_HAS',
    lacksTooltip: 'MODEL_CAPABILITY_VISION_LACKS',
  },
  {
    key: 'reasoning',
    flag: 'supportsReasoning',
    label: 'MODEL_MANAGER_CAP_REASONING',
    icon: Brain,
    tooltip: 'MODEL_CAPABILITY_REASONING_HAS',
    lacksTooltip: 'MODEL_CAPABILITY_REASONING_LACKS',
  },
  {
    key: 'tools',
    flag: 'supportsToolCalling',
    label: 'MODEL_CAPABILITY_TOOLS',
    icon: Wrench,
    tooltip: 'MODEL_CAPABILITY_TOOLS_HAS',
    lacksTooltip: 'MODEL_CAPABILITY_TOOLS_LACKS',
  },
  {
    key: 'agentic',
    flag: 'supportsAgentic',
    label: 'MODEL_MANAGER_CAP_AGENTIC',
    icon: Bot,
    tooltip: 'MODEL_CAPABILITY_AGENTIC_HAS',
    lacksTooltip: 'MODEL_CAPABILITY_AGENTIC_LACKS',
  },
]

/** An absent flag means no. */
function modelHasCapability(model: CapabilityFlags | undefined, key: CapabilityKey): boolean {
  // Without a model the flag reads as undefined, so the answer is no for any key.
  return CAPABILITIES.some((capability) => capability.key === key && model?.[capability.flag] === true)
}

/** A model passes when it has all of them. */
export function modelPassesCapabilityFilters(
  model: CapabilityFlags | undefined,
  keys: Iterable<CapabilityKey>,
): boolean {
  // With no keys chosen everything passes, even an undefined model. With "vision" and "tools"
  // chosen, a model that has only supportsVision fails at the second. The spread lets a set be
  // passed as well as an array.
  return [...keys].every((key) => modelHasCapability(model, key))
}
