/*
 * Runs the async and the sync retry through one table and expects the same ending from both.
 * Pauses are recorded instead of waited for, so nothing here sleeps.
 */
import { expect, test } from 'vitest'
import { READING, withPatience, withPatienceSync, type Patience } from './patience.ts'

// The default of six attempts leaves room for five pauses, from 10 * 2 ** 1 = 20 up to 320; the
// sixth refusal is thrown. ENOSPC is no refusal, so it's thrown without a pause.
test.each<[string, number, Patience | undefined, string]>([
  ['EBUSY', 2, undefined, 'done after 20, 40'],
  ['EPERM', 99, undefined, 'EPERM after 20, 40, 80, 160, 320'],
  ['ENOSPC', 1, undefined, 'ENOSPC after '],
  ['EACCES', 1, READING, 'EACCES after '],
  ['EBUSY', 1, READING, 'done after 20'],
])('what is refused with %s %d times, with %j: %s', async (code, refusals, patience, expected) => {
  const begin = () => {
    let calls = 0
    const pauses: number[] = []
    const work = () => {
      if (++calls <= refusals) throw Object.assign(new Error(code), { code })
      return 'done'
    }
    return {
      work,
      pause: (ms: number) => void pauses.push(ms),
      tell: (end: string) => `${end} after ${pauses.join(', ')}`,
    }
  }
  const one = begin()
  const slowly = withPatience(
    async () => one.work(),
    patience,
    async (ms) => one.pause(ms),
  )
  expect(one.tell(await slowly.catch((error: Error) => error.message))).toBe(expected)

  const other = begin()
  let end: string
  try {
    end = withPatienceSync(other.work, patience, other.pause)
  } catch (error) {
    end = (error as Error).message
  }
  expect(other.tell(end)).toBe(expected)
})
