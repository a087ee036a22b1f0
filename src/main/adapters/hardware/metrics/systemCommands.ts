/**
 * Runs the GPU tools. Starting a process costs this one several milliseconds, even when there is nothing to start, so a tool
 * that wasn't there is only looked for until it appears.
 */
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { ProcessError, spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'
import { ownedPids } from '../../install/processes/ownedProcesses.ts'
import type { CommandRunner } from './probes.ts'

export function createSystemCommands(): CommandRunner {
  const missing = new Map<string, ProcessError>()
  return {
    async run(command, args, timeoutMs, options) {
      const failure = missing.get(command)
      if (failure && !isInstalled(command)) throw failure
      missing.delete(command)
      try {
        return await spawnProcessAsync(command, args, { ...options, timeoutMs })
      } catch (error) {
        if (error instanceof ProcessError && error.result.spawnCode === 'ENOENT') missing.set(command, error)
        throw error
      }
    },
    isStuck: (command) => ownedPids(command).length > 0,
  }
}

function isInstalled(command: string): boolean {
  if (isAbsolute(command)) return existsSync(command)
  return (process.env.PATH ?? '').split(delimiter).some((folder) => folder !== '' && existsSync(join(folder, command)))
}
