/*
 * Plays the shell's side of the port by handing it encoded messages, to check who hears a push and
 * which answer a question gets.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { encodeWire } from '../../common/lib/wireCodec.ts'
import { createPort } from './port.ts'

afterEach(() => void vi.restoreAllMocks())

test('a message reaches who listened when it came, and nobody who has stopped meanwhile', () => {
  const { port, shellSide } = createPort(() => {}, [])
  const heard: string[] = []
  const listen = (name: string, then = () => {}) =>
    port.listen('debugLog', (line) => {
      heard.push(`${name} ${line}`)
      then()
    })
  const stopFirst = listen('first', () => {
    stopFirst()
    stopSecond()
    listen('third')
  })
  const stopSecond = listen('second')

  for (const line of ['a', 'b']) shellSide.receive(encodeWire(['push', 'debugLog', line]), true)
  // The first listener stops itself and the second during 'a' and adds the third, which therefore
  // hears only 'b'.
  expect(heard).toEqual(['first a', 'third b'])
})

test.each([
  ['a page that starts slowly takes what was answered unasked', 5000, 'unasked'],
  ['whoever asks much later learns what holds then', 60_000, 'asked'],
])('%s', async (_name, time, expected) => {
  // First answers hold for 15,000 ms: at 5000 the stored one is used, at 60,000 it is dropped and
  // the question is sent under number 2, since number 1 is taken by the first question.
  vi.spyOn(performance, 'now').mockReturnValue(time)
  const { port, shellSide } = createPort(
    () => shellSide.receive(encodeWire(['answer', 2, 'asked']), true),
    [['loadModels']],
  )
  shellSide.receive(encodeWire(['answer', 1, 'unasked']), true)
  expect(await port.invoke('loadModels', [])).toBe(expected)
})
