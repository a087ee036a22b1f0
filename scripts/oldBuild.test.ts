import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../tests/fakes/tree.ts'
import { clearBuild } from './oldBuild.ts'

test('an application that runs keeps the parts that it loads later, for two weeks', async () => {
  const days = (count: number) => count * 24 * 60 * 60 * 1000
  const [parts, old] = ['chunks/undici-Mrui3OOJ.js', 'window/assets/Input-DUoovMva.css']
  const files = { '.built-from': 'a', 'main.js': 'a', 'window/index.html': 'a', [parts]: 'a', [old]: 'a' }
  const dist = writeTree(temporaryFolder(), files)
  const now = Date.now()
  utimesSync(join(dist, old), new Date(now), new Date(now - days(15)))
  await clearBuild(dist, now)
  expect(readTree(dist)).toEqual({ [parts]: 'a', 'window/assets/': '' })
})
