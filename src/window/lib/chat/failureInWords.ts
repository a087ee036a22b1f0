import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import { say } from '../codedTexts.ts'

/** Before a chat reads it: that keeps only the words of a failure, not its code. */
export function failureInWords(chunk: ZmbxUiMessageChunk): ZmbxUiMessageChunk {
  return chunk.type === 'error' ? { type: 'error', errorText: say(chunk.coded, chunk.errorText) } : chunk
}
