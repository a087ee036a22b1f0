/**
 * The record that describes a failure to the user and to the log. It is plain data, not an exception: it crosses
 * processes, and both sides may throw or reject with it. Building and reading it: ../lib/appErrors.ts.
 */
import type { CodedText } from '../lib/codedTexts.ts'

type AppErrorCategory =
  | 'backend'
  | 'inference'
  | 'generation'
  | 'setup'
  | 'channel'
  | 'validation'
  | 'model'
  | 'unknown'
type AppErrorSeverity = 'info' | 'warning' | 'error' | 'fatal'
/** Where the user meets it; `inline` and `silent` are shown by the caller, or not at all. */
export type AppErrorSurface = 'toast' | 'inline' | 'modal' | 'silent'

/** The part of an error that crosses to the other process. */
export interface SerializedAppError {
  /** Stable, of the form area/name. */
  code: string
  category: AppErrorCategory
  severity: AppErrorSeverity
  surface: AppErrorSurface
  userMessage: string
  technicalMessage: string
  /** `userMessage` with its code, for the window to say it in the user's language. */
  coded?: CodedText
  /** Extra fields, such as `conversationKey`. */
  context: Record<string, unknown>
  recoverable: boolean
}

export interface AppError extends SerializedAppError {
  action?: unknown
  cause?: unknown
  /** Milliseconds since 1970. */
  timestamp: number
}

export type CreateAppErrorInput = Pick<AppError, 'userMessage'> & Partial<Omit<AppError, 'userMessage' | 'timestamp'>>
