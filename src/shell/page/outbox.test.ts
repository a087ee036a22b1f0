/*
 * Drives the outbox by hand: the pieces are collected in a list, and the turns it gives to others
 * wait until the test runs them one at a time.
 */
import { expect, test } from 'vitest'
import { createOutbox } from './outbox.ts'

function open() {
  const carried: string[] = []
  const waiting: (() => void)[] = []
  const outbox = createOutbox(
    (piece) => void carried.push(piece),
    (then) => void waiting.push(then),
  )
  return { ...outbox, carried, letOthersIn: () => waiting.shift()?.() }
}

/** As the other side puts them together. */
const messages = (pieces: string[]) =>
  pieces
    .map((piece) => (piece.endsWith('\n') ? piece.slice(0, -1) : `${piece}|`))
    .join('')
    .split(/[\n|]/)
    .slice(0, -1)

/**
 * 600,000 UTF-16 units, so three pieces. The first cut falls after a '€'; the second would split
 * an emoji and has to move back by one, to 262,143.
 */
const long = '€😀'.repeat(200_000)

test('a long message leaves in pieces, cuts no character, and keeps its place', () => {
  const { send, carried, letOthersIn } = open()
  send(long)
  send('short')
  const atOnce = carried.length
  while (carried.at(-1)!.endsWith('\n')) letOthersIn()
  expect([atOnce, carried.every((piece) => piece.isWellFormed()), messages(carried)]).toEqual([
    1,
    true,
    [long, 'short'],
  ])
})

test('a page that ends sends everything at once; one that stays goes on in pieces', () => {
  const { send, hurry, carried, letOthersIn } = open()
  send(long)
  hurry()
  send('last change')
  expect(messages(carried)).toEqual([long, 'last change'])
  // Two turns are waiting: the one after the first piece, which finds nothing left, and the one
  // that ends the hurry. Only then is a long text cut again.
  letOthersIn()
  letOthersIn()
  carried.length = 0
  send(long)
  expect(carried.map((piece) => piece.length < 300_000)).toEqual([true])
})
