/**
 * Late outputs of tools. A media run lasts minutes, and the model client may announce such a call as done, without an
 * output, while it is still working. Whoever runs the tools keeps the pending results by call id; these helpers put the
 * real output in place before the next model step, the window or a file sees the call.
 */
import type { UIMessageChunk } from 'ai'

/** The results still to come, by tool call id. */
export type PendingToolOutputs = ReadonlyMap<string, Promise<unknown>>

/** What the model client reports when a call has ended. */
export type EndedToolCall = { type: 'tool-result'; output?: unknown } | { type: 'tool-error' }

/** The output to use: the one given, or, when that is missing, the one still to come. Fails as the tool fails. */
export async function settleToolOutput(pending: PendingToolOutputs, toolCallId: string, output: unknown) {
  return output ?? (await (pending.get(toolCallId) ?? output))
}

/** Completes the report in place. The report of a failed tool keeps its missing output: the client has the error. */
export async function fillToolResultOutput(pending: PendingToolOutputs, toolCallId: string, ended: EndedToolCall) {
  if (ended.type === 'tool-error') return
  ended.output = await settleToolOutput(pending, toolCallId, ended.output).catch(() => ended.output)
}

/** Holds the stream at a late output until it is there, so the chunks keep their order. */
export function patchUiToolOutputs<Chunk extends UIMessageChunk>(
  stream: ReadableStream<Chunk>,
  pending: PendingToolOutputs,
): ReadableStream<Chunk> {
  return stream.pipeThrough(
    new TransformStream<Chunk, Chunk>({
      async transform(chunk, controller) {
        if (chunk.type !== 'tool-output-available') return controller.enqueue(chunk)
        const output = await settleToolOutput(pending, chunk.toolCallId, chunk.output).catch(() => chunk.output)
        controller.enqueue(output === chunk.output ? chunk : { ...chunk, output })
      },
    }),
  )
}
