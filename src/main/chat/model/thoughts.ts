/**
 * Tells what a model thinks from what it says, where its server leaves that to `think` tags. The client's own splitter is
 * not made for every answer: it may end a thought that never began, go on with one that has ended, or leave one open, and
 * any of these would cost the whole answer. So what it makes is put in order here.
 */
import { extractReasoningMiddleware, wrapLanguageModel, type LanguageModelMiddleware } from 'ai'

type Model = Parameters<typeof wrapLanguageModel>[0]['model']
type Answer = Awaited<ReturnType<ReturnType<typeof wrapLanguageModel>['doStream']>>['stream']
type AnswerPart = Answer extends ReadableStream<infer Part> ? Part : never

export function splitThoughts(model: Model): Model {
  return wrapLanguageModel({ model, middleware: [orderThoughts, extractReasoningMiddleware({ tagName: 'think' })] })
}

const orderThoughts: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapStream({ doStream }) {
    const { stream, ...rest } = await doStream()
    const open = new Set<string>()
    const ordered = new TransformStream<AnswerPart, AnswerPart>({
      transform(part, controller) {
        const begin = (id: string) => {
          if (!open.has(id)) controller.enqueue({ type: 'reasoning-start', id })
          open.add(id)
        }
        const end = (id: string) => {
          if (open.delete(id)) controller.enqueue({ type: 'reasoning-end', id })
        }
        if (part.type === 'reasoning-start') return begin(part.id)
        if (part.type === 'reasoning-end') return end(part.id)
        if (part.type === 'reasoning-delta') begin(part.id)
        if (part.type === 'finish') open.forEach(end)
        controller.enqueue(part)
      },
    })
    return { ...rest, stream: stream.pipeThrough(ordered) }
  },
}
