/** What a page writes to its console, and what fails in it, as one line each. */
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { DevToolsSession } from '../browser/devTools.ts'
import type { ConsoleMessage } from '../types.ts'

/**
 * Types that aren't listed, such as `log`, are told as `info`.
 */
const LEVELS: Record<string, ConsoleMessage['level'] | undefined> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

export function relayConsole(page: DevToolsSession, tell: (message: ConsoleMessage) => void): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    tell({ level: LEVELS[type] ?? 'info', text: args.map(describe).join(' '), ...place(stackTrace) })
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber, stackTrace } }) => {
    const thrown = place(stackTrace ?? { callFrames: [] })
    tell({
      level: 'error',
      text: `${text} ${exception?.description ?? ''}`.trim(),
      source: thrown.source || (url ?? ''),
      line: thrown.line || lineNumber + 1,
    })
  })
  page.on('Log.entryAdded', ({ entry: { level, text, url = '', lineNumber = 0 } }) => {
    tell({ level: LEVELS[level] ?? 'info', text, source: url, line: lineNumber })
  })
  // Comes after the listeners, since enabling also brings the entries collected so far.
  page.tell('Log.enable')
}

/** As a console would print the value. */
export function describe({ value, description, unserializableValue, type }: Protocol.Runtime.RemoteObject): string {
  // `null` is a value and prints as such. An `undefined` has neither value nor description, so its
  // type is printed.
  if (value !== undefined) return typeof value === 'string' ? value : JSON.stringify(value)
  return description ?? unserializableValue ?? type
}

/** The protocol counts lines from 0. */
function place(stackTrace: Protocol.Runtime.StackTrace | undefined): { source: string; line: number } {
  const frame = stackTrace?.callFrames[0]
  return { source: frame?.url ?? '', line: frame ? frame.lineNumber + 1 : 0 }
}
