import { realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isPackaged } from './buildInfo.ts'

/**
 * The folder of what the build makes: the window, its bridge script, the programs. The built main process is started
 * from it, whatever file of it a module ends up in; a development run takes the rest from there, too.
 */
export const builtFiles = isPackaged()
  ? dirname(realpathSync(process.argv[1] ?? ''))
  : join(import.meta.dirname, '..', '..', '..', '..', 'dist')
