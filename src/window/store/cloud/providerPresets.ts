/** Known providers to fill a new one in with; every field can be edited afterwards. */
import type { CloudProvider } from '../chat/cloudProviders.ts'

/**
 * Required makes a preset without a name, address or authentication style a compile error, even
 * where CloudProvider leaves the field optional.
 */
interface CloudProviderPreset extends Required<Pick<CloudProvider, 'name' | 'baseUrl' | 'authStyle'>> {
  key: string
}

/**
 * The list can't be extended or reordered through this type, though the fields of a preset are not
 * readonly. Each address carries its version path and ends without a slash, as in '/openai/v1'; a
 * new preset should keep to that form.
 */
export const CLOUD_PROVIDER_PRESETS: readonly CloudProviderPreset[] = [
  { key: 'openai', name: 'OpenAI', baseUrl: 'https://api.openai.com/v1', authStyle: 'bearer' },
  { key: 'openrouter', name: 'OpenRouter', baseUrl: 'https://openrouter.ai/api/v1', authStyle: 'bearer' },
  { key: 'groq', name: 'Groq', baseUrl: 'https://api.groq.com/openai/v1', authStyle: 'bearer' },
  { key: 'together', name: 'Together AI', baseUrl: 'https://api.together.xyz/v1', authStyle: 'bearer' },
  { key: 'deepseek', name: 'DeepSeek', baseUrl: 'https://api.deepseek.com/v1', authStyle: 'bearer' },
  { key: 'mistral', name: 'Mistral', baseUrl: 'https://api.mistral.ai/v1', authStyle: 'bearer' },
  { key: 'xai', name: 'xAI (Grok)', baseUrl: 'https://api.x.ai/v1', authStyle: 'bearer' },
  {
    key: 'gemini',
    name: 'Google Gemini (OpenAI-compatible)',
    authStyle: 'bearer',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
  },
  {
    key: 'anthropic',
    name: 'Anthropic (OpenAI-compatible)',
    baseUrl: 'https://api.anthropic.com/v1',
    authStyle: 'bearer',
  },
]
