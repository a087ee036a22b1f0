/*
 * Ends a simulated server with the application's own `terminateProcessTree`, while `process.kill`
 * is replaced by a fake that touches no real process.
 */
import { expect, test, vi } from 'vitest'
import { terminateProcessTree } from '../adapters/install/processes/processLifecycle.ts'
import { createTestClock } from '../kernel/orchestrator/testing/clock.ts'
import { createSimulatedProcesses } from './simulatedProcesses.ts'

test('a simulated server is ended, and no real program in its place', async () => {
  // Every process id is somebody's.
  vi.spyOn(process, 'kill').mockImplementation((pid) => {
    // An undefined id turns into NaN once it is used as a number.
    if (Number.isNaN(pid)) throw new TypeError('No process id')
    return true
  })
  const clock = createTestClock()
  const programs = createSimulatedProcesses(clock)
  void terminateProcessTree(programs.spawn('chat', []), { name: 'chat', log: console })
  // Exactly the time a simulated server takes to exit.
  await clock.pass(30)
  expect(programs.running()).toEqual([])
})
