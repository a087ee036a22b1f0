/**
 * Where the application starts. The browser takes longest, so this module loads only what it needs to get the browser
 * going; application.ts, with everything else, loads while the browser is on its way. Keep it that way: each import here
 * is time that the user waits.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startShell, type ShellOptions } from '../shell/index.ts'
import { appDataFolder } from './kernel/appDataFolder.ts'
import { buildInfo } from './kernel/buildInfo.ts'
import { builtFiles } from './kernel/builtFiles.ts'
import { configureProxyFromEnv } from './kernel/proxy.ts'
import { webRequestPolicy } from './kernel/webRequestPolicy.ts'
import { appLoggerInstance as log } from './observability/appLogger.ts'
import { zmbxMedia } from './wiring/media.ts'

// A terminal that was closed must not end the application with the next line of its log.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

log.info([
  `startup: isPackaged=${process.env.ZMBX_PACKAGED === '1'}`, `platform=${process.platform}`, `DIST="${builtFiles}"`, `userData="${appDataFolder()}"`,
].join(' '), 'host-backend', true)

const shellOptions: ShellOptions = {
  profileFolder: join(appDataFolder(), 'browser'),
  documentFolder: join(builtFiles, 'window'),
  developmentServer: process.env.ZMBX_DEV_SERVER || undefined,
  bridgeScript: readFileSync(join(builtFiles, 'bridge.js'), 'utf8'),
  envVars: buildInfo(),
  debuggingPort: process.env.ZMBX_DEBUGGING_PORT || undefined,
  proxy: configureProxyFromEnv(),
  requests: webRequestPolicy,
  schemes: { 'zmbx-media': zmbxMedia.serve },
  log: (level, message) => log[level](message, 'shell'),
}
const shell = await startShell(shellOptions)
// What was compiled at an earlier start is taken from there: it halves the time that the next line takes.
process.getBuiltinModule('node:module').enableCompileCache(join(appDataFolder(), 'compiled'))
const { startApplication } = await import('./application.ts')
await startApplication(shell, shellOptions)
