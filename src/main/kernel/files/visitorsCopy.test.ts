/*
 * Takes one copy in a temporary folder through a leftover, a visit, its end and the owner's
 * return, in that order.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { visitorsCopy } from './visitorsCopy.ts'

test('a visitor finds what the owner has, and what they change is gone with them', () => {
  const folder = join(temporaryFolder(), 'Jörg Müller')
  const [owners, copy] = [join(folder, 'owners'), join(folder, 'copy')]
  writeTree(owners, { 'one.json': '1', 'two.json': '2' })
  writeTree(copy, { 'left.json': 'by a run that was cut off' })
  let isVisitor = true
  const place = visitorsCopy(
    () => owners,
    copy,
    () => isVisitor,
  )
  // The first path() makes the copy. Later calls find it there and don't refresh it, so the
  // deletion below holds until forget().
  writeTree(place.path(), { 'one.json': 'changed', 'new.json': 'new' })
  rmSync(join(place.path(), 'two.json'))
  expect(readTree(place.path())).toEqual({ 'one.json': 'changed', 'new.json': 'new' })
  place.forget()
  expect(readTree(place.path())).toEqual({ 'one.json': '1', 'two.json': '2' })
  isVisitor = false
  expect(place.path()).toBe(owners)
})

test('a copy that can’t be deleted now keeps nobody from starting', () => {
  // On Linux this path can't be deleted: the forget() that runs at creation fails, and the failure
  // is only logged.
  expect(visitorsCopy(String, '/proc/self/comm', () => false).path()).toBe('')
})
