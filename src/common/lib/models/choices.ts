/** The fixed choices around language models. The window needs them at its start, so they load no schema. */

/** `karvex` and `llamaCPP` run on this machine; `cloud` is any remote OpenAI-compatible provider. */
export const llmBackendTypes = ['karvex', 'llamaCPP', 'cloud'] as const

export function isLlmBackend(value: unknown): value is (typeof llmBackendTypes)[number] {
  return llmBackendTypes.some((backend) => backend === value)
}

export const ksrvToolParsers = [
  'llama3',
  'hermes3',
  'phi4',
  'mistral',
  'gptoss',
  'qwen3coder',
  'devstral',
  'lfm2',
  'gemma4',
] as const

export const ksrvReasoningParsers = ['qwen3', 'gptoss', 'lfm2', 'gemma4', 'onyx'] as const

/** Cheapest first. Chat templates fail the whole request on any other depth, so no other is ever offered. */
export const reasoningEfforts = ['low', 'medium', 'xhigh'] as const

/** An NPU compiles a graph for its whole prompt window up front, so the window must stay small there. */
export const KARVEX_NPU_MAX_PROMPT_LEN = 8192

/** The prompt length a model server gets on an NPU for the context size that was asked for. */
export function npuPromptLen(contextSize?: number): number {
  return Math.min(contextSize ?? KARVEX_NPU_MAX_PROMPT_LEN, KARVEX_NPU_MAX_PROMPT_LEN)
}
