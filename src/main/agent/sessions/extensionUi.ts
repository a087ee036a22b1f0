/** What extensions find in place of a terminal: nobody answers them, and what they tell goes into the transcript. */
import type { ExtensionUIContext } from '@mariozechner/pi-coding-agent'
import { briefly, LOG_SOURCE, type AgentLog } from '../agentLog.ts'

/** `quiet`: the runtime's own, which answers every question with no. */
export function createExtensionUi(
  quiet: ExtensionUIContext,
  tell: (text: string) => void,
  log: AgentLog,
): ExtensionUIContext {
  const notify: ExtensionUIContext['notify'] = (text, kind) => {
    log[kind === 'error' ? 'warn' : 'info'](`extension notice: ${briefly(text)}`, LOG_SOURCE)
    tell(text)
  }
  const own: Partial<ExtensionUIContext> = {
    notify,
    setStatus: (_key, text) => text && notify(text),
    setTheme: () => ({ success: false, error: 'Agent mode has no theme support.' }),
  }
  // A copy would ask for the theme, which only a terminal has.
  return Object.assign(Object.create(quiet), own)
}
