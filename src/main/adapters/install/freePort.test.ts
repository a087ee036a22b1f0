import { expect, onTestFinished, test, vi } from 'vitest'
import { findFreePort } from './freePort.ts'
import { spawnProcessAsync } from './processes/osProcessHelper.ts'

const range = [48_000, 48_099] as const

test('no two servers get the same port, in one application or in two, however late they start', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const atOnce = await Promise.all([findFreePort(...range), findFreePort(...range)])
  const program = `
    import { findFreePort } from ${JSON.stringify(import.meta.resolve('./freePort.ts'))}
    console.log(await findFreePort(${range.join()}))`
  const elsewhere = Number(await spawnProcessAsync(process.execPath, ['--input-type=module', '-e', program]))
  vi.setSystemTime(Date.now() + 3_600_000)
  const later = await findFreePort(...range)
  expect(new Set([...atOnce, elsewhere]).size).toBe(3)
  // `later` may equal `elsewhere`, whose claim ended with its process.
  expect(atOnce).not.toContain(later)
})

test.runIf(process.platform === 'linux')('no server gets a port that the system may give to a connection', async () => {
  // The range starts at an even port, which Linux must skip.
  expect((await findFreePort(48_050, 48_099)) % 2).toBe(1)
})
