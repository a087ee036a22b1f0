import { expect, test } from 'vitest'
import { createQuitPaths, type QuitPaths } from './quitPaths.ts'

const endedBy = (cause: string) => [cause, 'released', 'exit 0']

// Each expected list starts with what `act` returns, followed by the recorded effects. On Linux,
// `endSession` alone records nothing; on Windows it starts the teardown but neither releases nor
// exits.
test.each<[string, (quit: QuitPaths) => unknown, unknown[]]>([
  ['a close without a cause asks and keeps the window', (quit) => quit.mayClose(), [false, 'asked']],
  ['quitting tears down, lets the next start in and exits', (quit) => quit.quitApp(), [undefined, ...endedBy('quit')]],
  ['quitting twice ends it once', (quit) => (quit.quitApp(), quit.quitApp()), [undefined, ...endedBy('quit')]],
  ['the close after a quit passes unasked', (quit) => (quit.quitApp(), quit.mayClose()), [true, ...endedBy('quit')]],
  ['a system that shuts down closes unasked', (quit) => (quit.endSession('linux'), quit.mayClose()), [true]],
  [
    "quitting afterwards is for the system's sake",
    (quit) => (quit.endSession('linux'), quit.quitApp()),
    [undefined, ...endedBy('session-end')],
  ],
  [
    'the end of a Windows session leaves 3 seconds',
    (quit) => (quit.endSession('win32'), quit.mayClose()),
    [true, 'session-end 3000'],
  ],
])('%s', async (_name, act, expected) => {
  const happened: unknown[] = []
  const quit = createQuitPaths({
    // The time limit is noted just when one is passed, which tells the Windows session end from
    // the other ways.
    shutdown: async (cause, timeoutMs) => void happened.push(timeoutMs ? `${cause} ${timeoutMs}` : cause),
    requestClose: async () => void happened.push('asked'),
    releaseInstance: () => void happened.push('released'),
    exit: (code) => void happened.push(`exit ${code}`),
  })
  const answer = act(quit)
  // `quitApp` doesn't return its promise, so this lets the pending teardown, release and exit run
  // before the comparison.
  await new Promise(setImmediate)

  expect([answer, ...happened]).toEqual(expected)
})
