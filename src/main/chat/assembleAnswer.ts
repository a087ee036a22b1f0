/** Builds the message that is stored, out of the very chunks that the window got. */
import { createUIMessageStream } from 'ai'
import { saysSomething } from '../../common/lib/chat/messageHistory.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'

/** Nothing when the model wrote nothing and called nothing. */
export async function assembleAnswer(chunks: ZmbxUiMessageChunk[]): Promise<ZmbxUiMessage | undefined> {
  let message: ZmbxUiMessage | undefined
  const stream = createUIMessageStream<ZmbxUiMessage>({
    execute({ writer }) {
      for (const chunk of joinDeltas(chunks)) writer.write(chunk)
    },
    onEnd({ responseMessage }) {
      message = responseMessage
    },
  })
  for await (const _ of stream);
  return message && saysSomething(message) ? message : undefined
}

/** A long answer came in thousands of pieces; as one piece for each part it takes no time to put together. */
function joinDeltas(chunks: ZmbxUiMessageChunk[]): ZmbxUiMessageChunk[] {
  const joined: ZmbxUiMessageChunk[] = []
  let pieces: string[] = []
  chunks.forEach((chunk, index) => {
    const next = chunks[index + 1]
    if (chunk.type === 'text-delta' || chunk.type === 'reasoning-delta') {
      pieces.push(chunk.delta)
      if (next?.type === chunk.type && next.id === chunk.id) return
      joined.push({ ...chunk, delta: pieces.join('') })
    } else if (chunk.type === 'tool-input-delta') {
      pieces.push(chunk.inputTextDelta)
      if (next?.type === chunk.type && next.toolCallId === chunk.toolCallId) return
      joined.push({ ...chunk, inputTextDelta: pieces.join('') })
    } else {
      joined.push(chunk)
    }
    pieces = []
  })
  return joined
}
