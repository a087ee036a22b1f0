import { isRecord } from '../../common/lib/isRecord.ts'
import type { PauseReason } from '../../common/types/lifecycle.ts'

const NAMED_MODELS = 3
const MODEL_FILE_EXTENSION = /\.(gguf|safetensors|bin|onnx|pt|pth|ckpt|sft)$/i

/** Why a turn waits whose user is asked to download these models: their names, and how many more there are. */
export function downloadPauseReason(models: unknown[]): PauseReason {
  const labels = models.flatMap(labelModel)
  if (labels.length === 0) return { kind: 'download' }
  const more = labels.length - NAMED_MODELS
  return { kind: 'download', summary: labels.slice(0, NAMED_MODELS).join(', ') + (more > 0 ? ` +${more}` : '') }
}

function labelModel(model: unknown): string[] {
  if (!isRecord(model) || typeof model.repo_id !== 'string' || model.repo_id === '') return []
  const fileName = model.repo_id.split('/').findLast((segment) => segment !== '') ?? model.repo_id
  const name = fileName.replace(MODEL_FILE_EXTENSION, '')
  return [typeof model.size === 'string' && model.size !== '' ? `${name} (${model.size})` : name]
}
