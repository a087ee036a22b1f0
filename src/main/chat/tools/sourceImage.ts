/** Which picture a tool works on that edits one, or marks something in it. */
import type { ModelMessage } from 'ai'
import { findSourceImage } from '../../../common/lib/chat/generatedImages.ts'
import { toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'

/**
 * The newest of what this turn has added, else of the conversation as it is stored. The messages prepared for the model
 * lack the pictures that it doesn't get, so a search there would find a wrong one.
 */
export function findTurnSourceImage(added: ModelMessage[], messages: ZmbxUiMessage[]): string | undefined {
  return findSourceImage(added) ?? findSourceImage(messages.map(withReferencesOnly))
}

/** Just enough of a model's message to find its pictures: nothing is read, copied or parsed. */
function withReferencesOnly({ role, parts = [] }: ZmbxUiMessage) {
  if (role === 'user') {
    const files = parts.filter((part) => part.type === 'file')
    return { role, content: files.map(({ mediaType, url }) => ({ type: 'file', mediaType, data: url })) }
  }
  const results = parts.flatMap((part) => {
    const toolName = toolPartNameOf(part)
    return toolName !== undefined && 'output' in part ? [{ type: 'tool-result', toolName, output: part.output }] : []
  })
  return { role: 'tool', content: results }
}
