/*
 * Drives the teardown with registered steps that succeed, throw or hang, and checks which causes
 * they receive and what is logged. `build` starts each test with fresh records and a new
 * controller, so no teardown carries over from another test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createShutdown, type ShutdownCause } from './shutdown.ts'

let lines: string[]
let causes: [string, ShutdownCause][]

function build() {
  lines = []
  causes = []
  // Replaces a duration at the end of a line, as it varies. The `20ms` in the middle of the
  // timeout message stays and can be checked.
  const note = (message: string, source: string) => void lines.push(`${source}: ${message.replace(/ \d+ms$/, ' …ms')}`)
  const controller = createShutdown({ info: note, warn: note })
  const register = (name: string, run: () => unknown = () => {}) =>
    controller.register({
      name,
      run: (cause) => {
        causes.push([name, cause])
        return run()
      },
    })
  return { controller, register }
}

beforeEach(() => void vi.useFakeTimers())

test('later callers join the first teardown and its cause; a failing step does not hold up the next', async () => {
  const { controller, register } = build()
  const states = [controller.isShuttingDown()]
  register('agent', () => {
    throw new Error('stuck')
  })
  register('services', async () => void states.push(controller.isShuttingDown()))

  // Both calls happen before any step runs. `session-end` came first, so the `quit` call gets the
  // same promise and its cause reaches no step.
  await Promise.all([controller.shutdown('session-end'), controller.shutdown('quit')])

  expect(causes).toEqual([
    ['agent', 'session-end'],
    ['services', 'session-end'],
  ])
  expect(states).toEqual([false, true])
  expect(lines).toEqual([
    'shutdown: agent failed to stop: Error: stuck',
    'shutdown: services stopped in …ms',
    'shutdown: Teardown finished in …ms',
  ])
})

test('a step that never ends is left behind when the bound is reached', async () => {
  const { controller, register } = build()
  register('services', () => new Promise(() => {}))
  register('never reached')

  // The pending `services` step keeps the loop from going on to the next one. After 20 ms the
  // timeout wins the race, so `done` resolves and the finishing line is still logged.
  const done = controller.shutdown('quit', 20)
  await vi.advanceTimersByTimeAsync(20)
  await done

  expect(causes).toEqual([['services', 'quit']])
  expect(lines).toEqual([
    'shutdown: Teardown still running after 20ms; quitting anyway',
    'shutdown: Teardown finished in …ms',
  ])
})
