/*
 * Drives the relay with a hand-set clock and one array in place of both logger methods, so the
 * order across the two destinations is checked as well.
 */
import { expect, test } from 'vitest'
import type { ConsoleMessage } from '../../../shell/types.ts'
import { createConsoleRelay } from './consoleRelay.ts'

test('problems reach the log file, ten a second; diagnostics are logged once, not their echo', () => {
  const lines: string[] = []
  const note = (text: string, source: string) => void lines.push(`${source}: ${text}`)
  let clock = 0
  const relay = createConsoleRelay({ info: note, logMessageToFile: note }, () => clock)
  const print = (level: ConsoleMessage['level'], text: string) => relay({ level, text, source: 'app.js', line: 7 })

  for (let count = 1; count <= 13; count++) {
    clock = count * 70
    print('error', `no ${count}`)
  }
  print('info', 'silent')
  print('info', '[HA-DIAG] polled')
  print('info', '[ha-diag] [HA-DIAG] polled')
  // The period began with the first error at 70, and 1071 - 70 = 1001 exceeds 1000; at 1070 the
  // line would still be suppressed.
  clock = 1071
  print('warning', 'again')

  expect(lines).toEqual([
    ...Array.from({ length: 10 }, (_, index) => `renderer: [error] no ${index + 1} (app.js:7)`),
    'renderer: rate limit exceeded, suppressing further messages this second',
    'ha-diag: [HA-DIAG] polled',
    'renderer: [warning] again (app.js:7)',
  ])
})
