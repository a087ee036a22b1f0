import type { AppLogger } from '../../observability/appLogger.ts'

/** What installers and services need of the application's log; a test hands in three functions. */
export type Log = Pick<AppLogger, 'info' | 'warn' | 'error'>
