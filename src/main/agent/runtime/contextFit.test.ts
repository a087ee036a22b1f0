import { expect, test } from 'vitest'
import { createContextFit } from './contextFit.ts'
import { createTokenMeasure } from './tokenMeasure.ts'

test('each time that an answer has no room again, less of what was said goes along', async () => {
  const said = [
    { role: 'user' as const, content: 'Write it.', timestamp: 1 },
    { role: 'user' as const, content: 'so '.repeat(8000), timestamp: 2 },
    { role: 'user' as const, content: 'And now?', timestamp: 3 },
  ]
  const measure = createTokenMeasure()
  const fit = createContextFit({ measure, window: () => 8192, said: () => said })
  let shorten = (_event: { messages: typeof said }) => ({ messages: said })
  await fit.extension({ on: (_name: string, handler: typeof shorten) => void (shorten = handler) } as never)
  const lengthAt = (isFull: boolean, messages = said) => {
    measure.learn({ messages }, 0, isFull)
    return Math.round(shorten({ messages }).messages[1]!.content.length / 1000)
  }
  expect([false, true, true, true].map((isFull) => lengthAt(isFull))).toEqual([24, 16, 8, 4])
  expect(lengthAt(true, [...said, { role: 'user', content: 'Thanks.', timestamp: 4 }])).toBe(16)
})
