/** What agent mode writes into the log: always its failures, and every event of a turn when somebody wants to look closely. */
import type { Log } from '../observability/log.ts'

export type AgentLog = Log

export const LOG_SOURCE = 'piAgentManager'

const MEANS_ON = ['1', 'true', 'yes', 'on']

/** The variable AGENT_DEBUG beats the setting, whatever it says. */
export function createVerboseSwitch(isPackaged: boolean, variable = () => process.env.AGENT_DEBUG) {
  let setting: boolean | undefined
  return {
    setVerboseLogging(value: boolean | undefined) {
      setting = value
    },
    verboseLogging(): boolean {
      const forced = variable()?.toLowerCase()
      return forced ? MEANS_ON.includes(forced) : (setting ?? !isPackaged)
    },
  }
}

/** Any value on one line of bounded length. */
export function briefly(value: unknown, max = 300): string {
  const line = toText(value).replace(/\s+/g, ' ').trim()
  return line.length > max ? `${line.slice(0, max)}… (${line.length} chars)` : line
}

function toText(value: unknown): string {
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return String(value)
  }
}
