/** A row of the model library: a downloaded model of the catalogue, as far as nothing else is said. */
import type { ModelEntry } from '../store/models/library/rows.ts'

export function modelEntry(label: string, fields: Partial<ModelEntry> = {}): ModelEntry {
  return {
    id: `ggufLLM:own/${label}`,
    name: `own/${label}`,
    label,
    useCase: 'llm',
    pathKey: 'ggufLLM',
    serviceBackend: 'llama_cpp',
    source: 'catalog',
    downloaded: true,
    capabilities: {},
    hasCapabilityOverrides: false,
    favorite: false,
    requiredBy: [],
    ...fields,
  }
}
