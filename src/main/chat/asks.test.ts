import { expect, test } from 'vitest'
import type { ChatAnswerPayload, ChatAskPayload } from '../../common/types/asks.ts'
import { createChatAsks } from './asks.ts'

const synthesize = { kind: 'speech-synthesize', text: 'Hello', voice: {} } as const
const confirm = { kind: 'home-agent-confirm', conversationKey: 'c', summaryMarkdown: 'Change it?' } as const

function world(window: { destroyed: boolean; push(): void } | undefined = { destroyed: false, push() {} }) {
  const sent: ChatAskPayload[] = []
  const asks = createChatAsks({
    getWindow: () => window,
    send: (_, payload) => void sent.push(payload),
    whileRendererAnswers: (_, ask) => ask(),
  })
  type Answer = ChatAnswerPayload extends infer Payload ? Omit<Payload & object, 'requestId'> : never
  const answer = (index: number, content: Answer) =>
    asks.handleChatAnswer({ requestId: sent[index]?.requestId, ...content } as ChatAnswerPayload)
  return { ...asks, sent, answer }
}

test('phases are passed on, and the first result settles the question', async () => {
  const { askRenderer, answer, sent } = world()
  const phases: string[] = []
  const clip = askRenderer(synthesize, { onPhase: (phase) => phases.push(phase) })
  expect(sent).toEqual([{ ...synthesize, requestId: expect.any(String) as string }])
  answer(0, { progress: true, phase: 'loading-model' })
  answer(0, { progress: true })
  answer(0, { progress: true, phase: 'generating' })
  answer(0, { result: 'the clip' })
  answer(0, { error: 'too late' })
  expect([await clip, phases]).toEqual(['the clip', ['loading-model', 'generating']])
})

test('questions settle in any order, each by its own answer', async () => {
  const { askRenderer, answer } = world()
  const [declined, failed] = [askRenderer(confirm), askRenderer(synthesize)]
  answer(1, { error: 'no voice model', result: 'ignored' } as never)
  answer(0, { result: false })
  await expect(failed).rejects.toThrow('no voice model')
  expect(await declined).toBe(false)
})

test('a question ends with its turn and with its window', async () => {
  const { askRenderer, answer, sent, rejectAllChatAsks } = world()
  const turn = new AbortController()
  const stopped = askRenderer(confirm, { abortSignal: turn.signal })
  turn.abort()
  await expect(stopped).rejects.toThrow('The turn was cancelled')
  answer(0, { result: true })
  await expect(askRenderer(confirm, { abortSignal: turn.signal })).rejects.toThrow('The turn was cancelled')
  const orphaned = askRenderer(confirm)
  rejectAllChatAsks('The app window was replaced')
  await expect(orphaned).rejects.toThrow('The app window was replaced')
  expect(sent).toHaveLength(2)
  await expect(world({ destroyed: true, push() {} }).askRenderer(confirm)).rejects.toThrow(
    'No renderer window available',
  )
})
