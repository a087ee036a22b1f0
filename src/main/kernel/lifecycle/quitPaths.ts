/**
 * Every way out of the application. A close or quit that the user starts is a question first, since work may be in
 * flight; once there is a cause to end, nothing asks again. All ways meet in the one teardown and exit with code 0.
 */
import { spawn } from 'node:child_process'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import type { ShutdownCause, ShutdownController } from './shutdown.ts'

interface QuitDeps {
  shutdown: ShutdownController['shutdown']
  /** Decides with the user; quits by calling `quitApp`. */
  requestClose(): Promise<unknown>
  /** Lets the next start of the application become the running one. */
  releaseInstance(): void
  exit(code: number): void
}

export interface QuitPaths {
  /** Ends the application without a question. */
  quitApp(): void
  /** Ends it and starts it again. */
  relaunchApp(): void
  /** Whether a window may close now; when not, the user is being asked. */
  mayClose(): boolean
  /** The operating system ends the user's session: by log-off, restart or shutdown. */
  endSession(platform?: NodeJS.Platform): void
}

/** Windows kills whoever takes longer. A part of the teardown is better than none. */
const SESSION_END_TIMEOUT_MS = 3000

export function createQuitPaths(deps: QuitDeps): QuitPaths {
  let cause: ShutdownCause | undefined
  let relaunching = false
  let ending: Promise<void> | undefined

  async function endProcess(why: ShutdownCause) {
    await deps.shutdown(why)
    deps.releaseInstance()
    if (relaunching) startAgain()
    deps.exit(0)
  }

  function quitApp() {
    cause ??= 'quit'
    // The teardown closes the window, and that quits once more: a restart would start two applications.
    ending ??= endProcess(cause)
  }

  return {
    quitApp,
    relaunchApp() {
      relaunching = true
      quitApp()
    },
    mayClose() {
      if (cause === undefined) void deps.requestClose()
      return cause !== undefined
    },
    endSession(platform = process.platform) {
      cause = 'session-end'
      // Other systems close the windows or send a signal, and wait for what follows.
      if (platform !== 'win32') return
      appLoggerInstance.info('Windows session ending, stopping backends', 'host-backend')
      void deps.shutdown('session-end', SESSION_END_TIMEOUT_MS)
    },
  }
}

/** Called before anything is started: an application that is told to end while it starts ends in good order, too. */
export function listenToSignals({ shutdown, exit }: Pick<QuitDeps, 'shutdown' | 'exit'>) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, async () => {
      appLoggerInstance.info(`Received ${signal}, stopping backends`, 'host-backend')
      await shutdown('signal')
      exit(0)
    })
  }
}

function startAgain() {
  const commandLine = [...process.execArgv, ...process.argv.slice(1)]
  spawn(process.execPath, commandLine, { detached: true, stdio: 'ignore' }).unref()
}
