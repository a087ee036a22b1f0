/**
 * Some servers number the tool calls of every answer anew. Cards, results and media runs are found by the id of their call,
 * so a call whose id is taken gets another one.
 */
import { randomUUID } from 'node:crypto'
import { wrapLanguageModel, type LanguageModelMiddleware } from 'ai'

type Model = Parameters<typeof wrapLanguageModel>[0]['model']
type Answer = Awaited<ReturnType<ReturnType<typeof wrapLanguageModel>['doStream']>>['stream']
type AnswerPart = Answer extends ReadableStream<infer Part> ? Part : never

/** Those in `taken`, which it adds to, go to no other call. */
export function withOwnCallIds(model: Model, taken: Set<string>): Model {
  /** The templates of some models take no other length. */
  const freeId = () => randomUUID().slice(0, 8) + 'c'

  const middleware: LanguageModelMiddleware = {
    specificationVersion: 'v4',
    async wrapStream({ doStream, params }) {
      for (const { role, content } of params.prompt) {
        if (role !== 'assistant') continue
        for (const part of content) if (part.type === 'tool-call') taken.add(part.toolCallId)
      }
      const { stream, ...rest } = await doStream()
      const ids = new Map<string, string>()
      const begin = (id: string) => {
        const free = taken.has(id) ? freeId() : id
        taken.add(free)
        ids.set(id, free)
        return free
      }
      const renamed = new TransformStream<AnswerPart, AnswerPart>({
        transform(part, controller) {
          if (part.type === 'tool-input-start') controller.enqueue({ ...part, id: begin(part.id) })
          else if (part.type === 'tool-input-delta' || part.type === 'tool-input-end') {
            controller.enqueue({ ...part, id: ids.get(part.id) ?? part.id })
          } else if (part.type === 'tool-call') {
            controller.enqueue({ ...part, toolCallId: ids.get(part.toolCallId) ?? begin(part.toolCallId) })
          } else controller.enqueue(part)
        },
      })
      return { ...rest, stream: stream.pipeThrough(renamed) }
    },
  }

  return wrapLanguageModel({ model, middleware })
}
