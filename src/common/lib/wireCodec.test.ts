/*
 * Sends values through the encoder and back, both as one text and as joined steps, and expects
 * them to return strictly equal, so that an undefined list entry can't pass for null. Further
 * cases bound the size of a step, keep plain data identical to its JSON and reject places that
 * lead outside a value's own fields.
 */
import { expect, test } from 'vitest'
import { decodeWire, encodeWire, encodeWireInSteps } from './wireCodec.ts'

/**
 * Elements wrap at 256: index 9 gives 279, stored as 23.
 */
const bytes = (length: number) => Uint8Array.from({ length }, (_, index) => index * 31)

test.each([
  ['nothing', undefined],
  ['null, apart from nothing', null],
  ['absent arguments between others', ['chat:x', undefined, null, undefined]],
  ['numbers that JSON loses', { a: [NaN, Infinity, -Infinity], b: { c: NaN } }],
  ['dates', { at: new Date(1_700_000_000_000), never: [new Date(NaN)] }],
  ['bytes of every remainder', [bytes(0), bytes(1), bytes(2), bytes(3), bytes(1000)]],
  ['a buffer', { data: bytes(5).buffer }],
  ['a part of a larger buffer', bytes(100).subarray(10, 20)],
  ['a text that looks like an encoding', ['![null,[]]', { '!': 1 }, '']],
  ['a key that names the prototype', [JSON.parse('{"__proto__":{"admin":true}}'), undefined]],
  ['a taken-out value under that key', JSON.parse('{"__proto__":[1]}', (key, value) => (key === '0' ? NaN : value))],
  ['astral characters and line separators', '𝄞\u2028\ud800'],
])('%s cross unchanged', (_name, value) => {
  expect(decodeWire(encodeWire(value))).toStrictEqual(value)
  // The 81,000 characters of `texts` exceed the encoder's limit of 50,000, which forces the
  // stepwise path; `value` sits at two depths to test the recorded places.
  const among = {
    texts: Array.from({ length: 9 }, () => 'x'.repeat(9000)),
    list: [{ deep: [value] }, value, 'y'.repeat(99_000)],
  }
  expect(decodeWire([...encodeWireInSteps(among)].join(''))).toStrictEqual(among)
})

test('a large message comes in small parts, a small one whole', () => {
  const threads = Array.from({ length: 100 }, (_, id) => ({
    id,
    messages: Array.from({ length: 50 }, () => 'word '.repeat(id * 5)),
  }))
  const parts = [...encodeWireInSteps(['answer', 1, { status: 'ok', threads }])]
  // Thread 99 alone holds 123,750 characters, so the encoder must also split inside a thread.
  expect(Math.max(...parts.map(({ length }) => length))).toBeLessThan(100_000)
  expect(decodeWire(parts.join(''))).toStrictEqual(['answer', 1, { status: 'ok', threads }])
  expect([...encodeWireInSteps({ id: 1 })]).toEqual(['{"id":1}'])
})

test('plain data crosses as its JSON, and the value given stays as it is', () => {
  const plain = { id: 'm1', parts: [{ type: 'text', text: 'hello' }], gone: undefined }
  expect(encodeWire(plain)).toBe(JSON.stringify(plain))

  const mixed = { list: [1, NaN], when: new Date(0) }
  // Taking out NaN and the date must happen on copies.
  encodeWire(mixed)
  expect(mixed).toStrictEqual({ list: [1, NaN], when: new Date(0) })
})

test('a message can put nothing on a prototype', () => {
  // Places run from the last key to the first: this one starts at `a`, which has no own
  // `__proto__`.
  const attack = (place: unknown[]) => () => decodeWire(`!${JSON.stringify([{ a: {} }, [[place, 'number', '1']]])}`)
  expect(attack(['polluted', '__proto__', 'a'])).toThrow('Malformed message')
  expect(attack(['prototype', 'constructor'])).toThrow('Malformed message')
  expect({}).not.toHaveProperty('polluted')
})
