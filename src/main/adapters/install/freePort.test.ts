import { expect, test } from 'vitest'
import { findFreePort } from './freePort.ts'
import { spawnProcessAsync } from './osProcessHelper.ts'

const range = [48_000, 48_099] as const

test('two applications never get the same port, even before their servers listen', async () => {
  const ours = await findFreePort(...range)
  const program = `
    import { findFreePort } from ${JSON.stringify(import.meta.resolve('./freePort.ts'))}
    console.log(await findFreePort(${range.join()}))`
  const theirs = Number(await spawnProcessAsync(process.execPath, ['--input-type=module', '-e', program]))
  expect([theirs > ours, theirs <= range[1]]).toEqual([true, true])
})
