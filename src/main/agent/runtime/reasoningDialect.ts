/**
 * Whether a cloud model is asked for its reasoning apart from the answer, and in whose words. Providers refuse
 * parameters they don't know, so only a model that its provider declares as reasoning is asked, and GLM models, which
 * gateways resell without declaring anything.
 */

interface CloudReasoningInput {
  model: string
  upstreamBaseUrl: string
  /** The provider's model list declares reasoning. */
  reasoningAdvertised?: boolean
}

export interface ReasoningDialect {
  thinkingFormat: 'openai' | 'openrouter' | 'deepseek' | 'together' | 'zai'
  supportsDeveloperRole: false
  supportsReasoningEffort?: false
  supportsStore?: false
  maxTokensField?: 'max_tokens'
  requiresReasoningContentOnAssistantMessages?: true
}

/** Either no reasoning is asked for, or it is in this dialect. */
type CloudReasoning = { reasoning: false } | { reasoning: true; compat: ReasoningDialect }

const GLM_NAME = /(^|[/:._-])(chat)?glm[-_.\d]|zai-org\/|zhipu/i
const PLAIN = { supportsReasoningEffort: false, supportsStore: false, maxTokensField: 'max_tokens' } as const

/** Each dialect's companions go with it whole: a provider refuses one without the other. */
const BY_HOST: { hosts: string[]; compat: Omit<ReasoningDialect, 'supportsDeveloperRole'> }[] = [
  { hosts: ['api.z.ai', 'open.bigmodel.cn'], compat: { thinkingFormat: 'zai', ...PLAIN } },
  { hosts: ['openrouter.ai'], compat: { thinkingFormat: 'openrouter' } },
  {
    hosts: ['deepseek.com'],
    compat: { thinkingFormat: 'deepseek', supportsStore: false, requiresReasoningContentOnAssistantMessages: true },
  },
  { hosts: ['api.together.xyz', 'api.together.ai'], compat: { thinkingFormat: 'together', ...PLAIN } },
]

export function cloudReasoning({ model, upstreamBaseUrl, reasoningAdvertised }: CloudReasoningInput): CloudReasoning {
  const isGlm = GLM_NAME.test(model)
  if (!reasoningAdvertised && !isGlm) return { reasoning: false }
  const url = upstreamBaseUrl.toLowerCase()
  const known = BY_HOST.find(({ hosts }) => hosts.some((host) => url.includes(host)))?.compat
  const other = isGlm
    ? ({ thinkingFormat: 'zai', supportsReasoningEffort: false } as const)
    : ({ thinkingFormat: 'openai' } as const)
  return { reasoning: true, compat: { supportsDeveloperRole: false, ...(known ?? other) } }
}

/** What the runtime's request builder leaves out or says differently. `isThinking`: this request asks for reasoning. */
export function speakDialect(
  body: Record<string, unknown>,
  dialect: ReasoningDialect | undefined,
  isThinking: boolean,
): Record<string, unknown> {
  if (dialect?.thinkingFormat === 'zai') {
    const { enable_thinking: _, ...rest } = body
    return { ...rest, thinking: isThinking ? { type: 'enabled', clear_thinking: false } : { type: 'disabled' } }
  }
  if (dialect?.thinkingFormat === 'together') return { ...body, reasoning: { enabled: isThinking } }
  return body
}
