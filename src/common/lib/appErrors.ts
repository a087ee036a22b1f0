/** Builds, tests, reads and ships `AppError`s; nothing here logs or shows anything. */
import type { AppError, CreateAppErrorInput, SerializedAppError } from '../types/errors.ts'
import { isRecord } from './isRecord.ts'

const CANCELLED = 'user/cancelled'
/** What a failed call to the main process has before its own words. */
const FAILED_CALL = /^Error invoking remote method '[^']*': (Error: )?/

export function createAppError(input: CreateAppErrorInput): AppError {
  const category = input.category ?? 'unknown'
  return {
    code: input.code ?? `${category}/unspecified`,
    category,
    severity: input.severity ?? 'error',
    surface: input.surface ?? 'toast',
    userMessage: input.userMessage,
    ...(input.coded && { coded: input.coded }),
    technicalMessage: input.technicalMessage ?? input.userMessage,
    context: input.context ?? {},
    recoverable: input.recoverable ?? true,
    ...(input.action !== undefined && { action: input.action }),
    ...(input.cause !== undefined && { cause: input.cause }),
    timestamp: Date.now(),
  }
}

/** The user said no, or stopped it: nothing to report. */
export function createCancellation(overrides: Partial<CreateAppErrorInput> = {}): AppError {
  return createAppError({
    code: CANCELLED,
    category: 'validation',
    severity: 'info',
    surface: 'silent',
    userMessage: 'Cancelled',
    ...overrides,
  })
}

/** By shape, since the record has no class and crosses processes. */
export function isAppError(value: unknown): value is AppError {
  return (
    isRecord(value) &&
    ['code', 'category', 'severity', 'surface', 'userMessage', 'technicalMessage'].every(
      (field) => typeof value[field] === 'string',
    )
  )
}

export function isCancellation(value: unknown): boolean {
  return isAppError(value) && value.code === CANCELLED
}

/** The readable text of whatever was thrown. */
export function extractMessage(value: unknown): string {
  if (value === undefined || value === null) return 'Unknown error'
  if (typeof value === 'string') return value
  if (isAppError(value)) return value.technicalMessage
  if (isRecord(value)) {
    if (value instanceof Error || typeof value.message === 'string')
      return String(value.message).replace(FAILED_CALL, '')
    if (typeof value.error === 'string') return value.error
  }
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}

export function serializeAppError(error: AppError): SerializedAppError {
  const { code, category, severity, surface, userMessage, coded, technicalMessage, recoverable } = error
  const context = canCross(error.context) ? error.context : {}
  return {
    code,
    category,
    severity,
    surface,
    userMessage,
    ...(coded && { coded }),
    technicalMessage,
    context,
    recoverable,
  }
}

/** Stamped with the time of arrival. */
export function deserializeAppError(serialized: SerializedAppError): AppError {
  return { ...serialized, timestamp: Date.now() }
}

function canCross(context: Record<string, unknown>): boolean {
  try {
    JSON.stringify(context)
    return true
  } catch {
    return false
  }
}
