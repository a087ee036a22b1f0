/**
 * Values as text, for a wire that carries nothing else. Almost every message is plain JSON and crosses as exactly that.
 * What JSON would lose (bytes, dates, absent list entries, numbers such as NaN) is taken out of the value and listed
 * beside it with its place, so that no field of a user's data can be mistaken for an encoding.
 *
 * As in JSON, a field without a value disappears; an absent value alone, or as an entry of a list, stays absent.
 */
import { base64ToBytes, bytesToBase64 } from './base64.ts'
import { isRecord } from './isRecord.ts'

type Key = string | number
/** `place`: the keys that lead to the value, the last one first. */
type TakenOut = [place: Key[], kind: 'absent' | 'number' | 'date' | 'bytes' | 'buffer', text: string]

/** No JSON text begins with it. */
const TAKEN_OUT_FOLLOWS = '!'
/** In characters and fields; takes a fraction of a millisecond. */
const LARGE = 50_000

export function encodeWire(value: unknown): string {
  if (value === undefined) return ''
  const taken: TakenOut[] = []
  const plain = takeOut(value, taken)
  return taken.length === 0 ? JSON.stringify(plain) : TAKEN_OUT_FOLLOWS + JSON.stringify([plain, taken])
}

/**
 * The same text in parts, each the work of a moment: whoever sends a large message can let others have their turn in
 * between. What a large value holds must stay as it is until the last part.
 */
export function encodeWireInSteps(value: unknown): Iterable<string> {
  return isLarge(value) ? encodeLarge(value) : [encodeWire(value)]
}

export function decodeWire(text: string): unknown {
  if (text === '') return undefined
  if (!text.startsWith(TAKEN_OUT_FOLLOWS)) return JSON.parse(text)
  const message: [unknown, TakenOut[]] = JSON.parse(text.slice(TAKEN_OUT_FOLLOWS.length))
  for (const [place, kind, content] of message[1]) putBack(message, [...place, 0], revive(kind, content))
  return message[0]
}

function* encodeLarge(value: object): Generator<string> {
  const taken: TakenOut[] = []
  yield `${TAKEN_OUT_FOLLOWS}[`
  yield* encodeEntries(value, taken)
  yield `,${JSON.stringify(taken)}]`
}

function* encodeEntries(value: object, taken: TakenOut[]): Generator<string> {
  const isList = Array.isArray(value)
  let separator = isList ? '[' : '{'
  for (const [key, entry] of isList ? value.entries() : Object.entries(value)) {
    if (entry === undefined && !isList) continue
    const known = taken.length
    const name = isList ? separator : `${separator}${JSON.stringify(key)}:`
    separator = ','
    if (isLarge(entry)) {
      yield name
      yield* encodeEntries(entry, taken)
    } else {
      yield name + JSON.stringify(takeOut(entry, taken))
    }
    placeUnder(key, taken, known)
  }
  yield isList ? ']' : '}'
}

/** Whether a list or record takes more than a moment to encode. Looks no further than it needs to tell. */
function isLarge(value: unknown): value is object {
  let room = LARGE
  const fits = (part: unknown): boolean => {
    room -= typeof part === 'string' ? part.length : 1
    if (room < 0) return false
    if (Array.isArray(part)) return part.every(fits)
    if (!isRecord(part) || ArrayBuffer.isView(part)) return true
    for (const key in part) if (!fits(part[key])) return false
    return true
  }
  return typeof value === 'object' && !ArrayBuffer.isView(value) && !fits(value)
}

/** The value itself when JSON can hold it, else a copy with null in place of what was taken out. */
function takeOut(value: unknown, taken: TakenOut[]): unknown {
  if (typeof value === 'number' && !Number.isFinite(value)) return setAside('number', String(value), taken)
  if (value === undefined) return setAside('absent', '', taken)

  if (Array.isArray(value)) {
    let plain = value
    for (let index = 0; index < value.length; index++) {
      const known = taken.length
      const entry = takeOut(value[index], taken)
      if (taken.length === known) continue
      if (plain === value) plain = [...value]
      plain[index] = entry
      placeUnder(index, taken, known)
    }
    return plain
  }

  if (!isRecord(value)) return value
  if (value instanceof Uint8Array) return setAside('bytes', bytesToBase64(value), taken)
  if (value instanceof ArrayBuffer) return setAside('buffer', bytesToBase64(new Uint8Array(value)), taken)
  if (value instanceof Date) return setAside('date', String(value.getTime()), taken)

  let plain: Record<string, unknown> | undefined
  // Half the cost of Object.entries, and this walk is what every message pays.
  for (const key in value) {
    const field = value[key]
    if (field === undefined) continue
    const known = taken.length
    const entry = takeOut(field, taken)
    if (taken.length === known) continue
    plain ??= { ...value }
    plain[key] = entry
    placeUnder(key, taken, known)
  }
  return plain ?? value
}

function setAside(kind: TakenOut[1], text: string, taken: TakenOut[]): null {
  taken.push([[], kind, text])
  return null
}

function placeUnder(key: Key, taken: TakenOut[], from: number): void {
  for (let index = from; index < taken.length; index++) taken[index][0].push(key)
}

function revive(kind: TakenOut[1], text: string): unknown {
  switch (kind) {
    case 'absent':
      return undefined
    case 'number':
      return Number(text)
    case 'date':
      return new Date(Number(text))
    case 'bytes':
      return base64ToBytes(text)
    case 'buffer':
      return base64ToBytes(text).buffer
  }
}

/** Follows own fields only: a message must not reach a prototype. */
function putBack(root: object, place: Key[], value: unknown): void {
  let holder = root
  for (let index = place.length - 1; index > 0; index--) {
    const next: unknown = Object.getOwnPropertyDescriptor(holder, place[index])?.value
    if (typeof next !== 'object' || next === null) throw new Error('Malformed message')
    holder = next
  }
  if (!Object.hasOwn(holder, place[0])) throw new Error('Malformed message')
  Object.defineProperty(holder, place[0], { value, writable: true, enumerable: true, configurable: true })
}
