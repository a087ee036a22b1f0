/**
 * What ComfyUI tells over its progress socket, as far as the application reads it, and the sentence that users read in
 * place of ComfyUI's own error, which can be a dump of several kilobytes.
 */
import { z } from 'zod'
import { failure } from '../codedTexts.ts'

const open = z.looseObject({})
const file = { filename: z.string(), subfolder: z.string(), type: z.string() }

/** The first that fits counts, so that a node with pictures and more is read for its pictures. */
const OutputSchema = z.union([
  z.object({ images: z.array(z.object(file)), animated: z.array(z.boolean()).optional() }),
  z.object({ gifs: z.array(z.object({ ...file, workflow: z.string(), format: z.string() })) }),
  z.object({ '3d': z.array(z.object(file)) }),
])
export type ComfyOutput = z.infer<typeof OutputSchema>

const ExecutionErrorSchema = z.looseObject({
  exception_message: z.string().optional(),
  exception_type: z.string().optional(),
  node_id: z.union([z.string(), z.number()]).optional(),
  node_type: z.string().optional(),
  traceback: z.array(z.string()).optional(),
  /** The values of each input, by its name. */
  current_inputs: z.record(z.string(), z.unknown()).optional().catch(undefined),
})
export type ComfyExecutionErrorData = z.infer<typeof ExecutionErrorSchema>

export const ComfyMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('status') }),
  z.object({ type: z.literal('execution_start'), data: open }),
  z.object({ type: z.literal('execution_success'), data: open }),
  z.object({ type: z.literal('execution_error'), data: ExecutionErrorSchema }),
  z.object({ type: z.literal('execution_interrupted'), data: open }),
  z.object({ type: z.literal('execution_cached'), data: open }),
  z.object({ type: z.literal('progress'), data: z.looseObject({ value: z.number(), max: z.number() }) }),
  z.object({
    type: z.literal('executing'),
    data: z.looseObject({ node: z.string().nullish(), display_node: z.string().optional() }),
  }),
  z.object({ type: z.literal('executed'), data: z.looseObject({ output: OutputSchema }) }),
  z.object({ type: z.literal('progress_state'), data: open }),
])
export type ComfyMessage = z.infer<typeof ComfyMessageSchema>

const LONGEST_LINE = 200

/** Never fails: every field may be missing. */
export function summarizeComfyExecutionError(error: ComfyExecutionErrorData): Error {
  const message = (error.exception_message ?? '').trim()
  const said = message.toLowerCase()
  const type = (error.exception_type ?? '').toLowerCase()
  const says = (...parts: string[]) => parts.some((part) => said.includes(part))

  if (says('error while deserializing header', 'pytorchstreamreader failed')) {
    return failure('media/damaged-model', { file: damagedFile(error) })
  }
  const isWrong = says('size mismatch', 'error(s) in loading state_dict', 'load_state_dict')
  if (isWrong || says('vae is invalid', 'could not detect model type')) {
    return failure('media/wrong-model')
  }
  // PyTorch may say no more than "Allocation on device".
  const isMemory = type.includes('outofmemory') || says('out of memory', 'outofmemory', 'failed to allocate')
  if (isMemory || (says('alloc') && says('memory'))) {
    return failure('media/no-memory')
  }
  if (type.includes('filenotfound') || says('no such file', 'cannot find', 'does not exist')) {
    return failure('media/no-file')
  }
  const line = message
    .split('\n')
    .map((part) => part.trim())
    .find(Boolean)
  if (line === undefined) return failure('media/workflow-failed')
  const short = line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line
  return new Error(error.node_type ? `${error.node_type}: ${short}` : short)
}

/** As "Models" names it. The message ends with its place on the disk, and the node has the part of it below its kind's folder. */
function damagedFile({
  exception_message: message = '',
  current_inputs: inputs = {},
  node_type: node,
}: ComfyExecutionErrorData) {
  const path = /^File path: (.+)$/m.exec(message)?.[1]?.trim()
  const names = Object.values(inputs)
    .flat()
    .filter((value) => typeof value === 'string')
  const name = path === undefined ? names[0] : (names.find((each) => path.endsWith(each)) ?? path.split(/[\\/]/).at(-1))
  return (name ?? node ?? '').replaceAll('---', '/')
}
