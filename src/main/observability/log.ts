import type { AppLogger } from './appLogger.ts'

/** The application's log, as most of its users need it; a test hands in plain functions. */
export type Log = Pick<AppLogger, 'info' | 'warn' | 'error'>
