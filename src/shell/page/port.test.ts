import { expect, test } from 'vitest'
import { encodeWire } from '../../common/lib/wireCodec.ts'
import { createPort } from './port.ts'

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
  expect(heard).toEqual(['first a', 'third b'])
})
