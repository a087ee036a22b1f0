/**
 * Where the application starts. The browser takes longest, so this module loads only what it needs to get the browser
 * going; application.ts, with everything else, loads while the browser is on its way. Keep it that way: each import
 * here is time that the user waits.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { hasErrorCode } from '../common/lib/hasErrorCode.ts'
import {
  BrowserForbiddenError,
  BrowserMissingError,
  dropHeadStart,
  startShell,
  WindowClosedError,
  type ShellOptions,
} from '../shell/index.ts'
import { requestSingleInstance } from '../shell/system/singleInstance.ts'
import { buildInfo, isPackaged } from './kernel/build/buildInfo.ts'
import { builtFiles } from './kernel/build/builtFiles.ts'
import { createEventStream } from './kernel/events/stream.ts'
import { appDataFolder } from './kernel/files/appDataFolder.ts'
import { createZmbxMedia } from './kernel/files/zmbxMedia.ts'
import { listenToSignals } from './kernel/lifecycle/quitPaths.ts'
import { appShutdown } from './kernel/lifecycle/shutdown.ts'
import { isAdministrator } from './kernel/start/administrator.ts'
import { choosePasswordStore } from './kernel/start/linuxPasswordStore.ts'
import { configureProxyFromEnv } from './kernel/start/proxy.ts'
import type { UserText } from './kernel/userTexts.ts'
import { isThemeDark } from './kernel/window/documentTheme.ts'
import { webRequestPolicy } from './kernel/window/webRequestPolicy.ts'
import { appLoggerInstance as log } from './observability/appLogger.ts'
import { getGamesDir, getMediaDir, getPreferencesFile } from './persist/userDataPaths.ts'

const SOURCE = 'host-backend'
/** Knows the window that is open. */
const eventStream = createEventStream()
/** Where to get a browser, for users who have none. The second name is that of Ubuntu. */
const BROWSERS =
  process.platform === 'win32'
    ? 'google.com/chrome\nmicrosoft.com/edge'
    : 'sudo apt install chromium || sudo apt install chromium-browser'

// A terminal that was closed must not end the application with the next line of its log.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
// From a terminal of PowerShell 7 it leads the PowerShell of Windows to modules that this one can't load.
if (process.platform === 'win32') delete process.env.PSModulePath
// Meant for this process alone, which has read it: models are served faster without.
delete process.env.MALLOC_MMAP_THRESHOLD_
// One forgotten failure doesn't take the user's other work with it.
process.on('unhandledRejection', (reason) => log.error(`Unhandled rejection: ${describe(reason)}`, SOURCE, true))
process.on('uncaughtException', (error) => log.error(`Uncaught exception: ${describe(error)}`, SOURCE, true))
listenToSignals({ shutdown: appShutdown.shutdown, exit: (code) => process.exit(code) })

start().catch(giveUp)

async function start() {
  if (isAdministrator()) return refuse('Zembrix', 'asAdministrator')
  const facts = [
    `isPackaged=${isPackaged()}`,
    `platform=${process.platform}`,
    `DIST="${builtFiles}"`,
    `userData="${appDataFolder()}"`,
  ]
  log.info(`startup: ${facts.join(' ')}`, SOURCE, true)
  const instance = await requestSingleInstance(appDataFolder(), showAgain)
  if (!instance) return refuse('error', 'runsAlready')

  log.info('startup step: configuring proxy', SOURCE, true)
  const zmbxMedia = createZmbxMedia({ media: getMediaDir, games: getGamesDir })
  const options: ShellOptions = {
    profileFolder: join(appDataFolder(), 'browser'),
    documentFolder: join(builtFiles, 'window'),
    developmentServer: process.env.ZMBX_DEV_SERVER || undefined,
    bridgeScript: readFileSync(join(builtFiles, 'bridge.js'), 'utf8'),
    envVars: { ...buildInfo(), homeFolder: homedir() },
    debuggingPort: process.env.ZMBX_DEBUGGING_PORT || undefined,
    passwordStore: choosePasswordStore(),
    isDark: isThemeDark(getPreferencesFile()),
    proxy: configureProxyFromEnv(),
    requests: webRequestPolicy,
    schemes: { 'zmbx-media': zmbxMedia.serve },
    log: (level, message) => log[level](message, 'shell'),
  }
  const shell = await startShell(options)
  // What was compiled at an earlier start is taken from there: it halves the time that the next line takes.
  process.getBuiltinModule('node:module').enableCompileCache(join(appDataFolder(), 'compiled'))
  const { startApplication } = await import('./application.ts')
  await startApplication(shell, options, instance, { eventStream, zmbxMedia })
}

/** For a user who starts the application although it runs. */
function showAgain() {
  const window = eventStream.getKernelEventWindow()
  if (window && !window.destroyed) {
    const shown = Promise.all([window.focus(), window.isCrashed && window.reload()])
    shown.catch((error) => log.warn(`Could not show the window: ${error}`, SOURCE))
  } else {
    const state = `shutting down: ${appShutdown.isShuttingDown()}`
    log.warn(`Second instance requested while holding the lock without a window (${state})`, SOURCE)
  }
}

/** Ends a start that may not be; it has created nothing yet. */
async function refuse(title: string, key: UserText) {
  const { userTexts } = await import('./kernel/userTexts.ts')
  const reason = (await userTexts())(key)
  log.warn(reason, SOURCE)
  await showError(title, reason)
  process.exit(0)
}

/** A start that failed half-way would keep the next one from running, without any window to tell why. */
async function giveUp(error: unknown) {
  if (appShutdown.isShuttingDown()) return
  if (error instanceof WindowClosedError) {
    await appShutdown.shutdown('quit')
    process.exit(0)
  }
  if (!log.pathToLogFiles) log.writeTo(appDataFolder(), appDataFolder())
  log.error(`Start failed: ${describe(error)}`, SOURCE, true)
  const { userTexts } = await import('./kernel/userTexts.ts')
  const say = await userTexts()
  const told = error instanceof Error ? error.message : String(error)
  const reason =
    error instanceof BrowserMissingError
      ? say('noBrowser', { source: BROWSERS })
      : error instanceof BrowserForbiddenError
        ? say('browserForbidden')
        : say('notStarted', {
            reason: hasErrorCode(error, 'ENOSPC', 'EDQUOT') ? say('diskFull') : told,
            logs: log.pathToLogFiles,
          })
  await Promise.all([showError('Zembrix', reason), appShutdown.shutdown('quit')])
  process.exit(1)
}

/** Settles when the user has read it. Without a display the log has to do. */
async function showError(title: string, message: string) {
  dropHeadStart()
  const { showErrorBox } = await import('../shell/system/dialogs.ts')
  await showErrorBox(title, message).catch(() => log.error(message, SOURCE))
}

function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error)
}
