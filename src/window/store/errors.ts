/**
 * Where everything that goes wrong in the window ends up: it gets a code, is logged once and shown where its surface says.
 * The same failure may be reported from several places on its way up; only the first report counts.
 */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { createAppError, extractMessage, isAppError, isCancellation } from '../../common/lib/appErrors.ts'
import type { AppError, CreateAppErrorInput } from '../../common/types/errors.ts'
import { explain } from '../lib/codedTexts.ts'
import { toast } from './toast.ts'

const KEPT = 50

type ErrorDefaults = Partial<CreateAppErrorInput>

export const useErrors = defineStore('errors', () => {
  /** Newest first. */
  const recentErrors = shallowRef<AppError[]>([])
  const lastError = shallowRef<AppError | null>(null)
  /** By identity, without keeping them alive; texts have none and are reported each time. */
  const reported = new WeakMap<object, AppError>()

  /** Never throws: it is the last resort of everything else. */
  function report(failure: unknown, defaults: ErrorDefaults = {}): AppError {
    if (isAppError(failure)) failure.context = { ...defaults.context, ...failure.context }
    const earlier = isObject(failure) ? reported.get(failure) : undefined
    if (earlier) return earlier

    const error = isAppError(failure) ? failure : describe(failure, defaults)
    if (isObject(failure)) reported.set(failure, error)
    reported.set(error, error)
    lastError.value = error
    recentErrors.value = [error, ...recentErrors.value].slice(0, KEPT)
    attempt(() => log(error))
    attempt(() => show(error))
    return error
  }

  return { recentErrors, lastError, report }
})

function describe(failure: unknown, defaults: ErrorDefaults): AppError {
  const text = extractMessage(failure)
  return createAppError({
    ...defaults,
    userMessage: defaults.userMessage ?? explain(failure),
    technicalMessage: defaults.technicalMessage ?? text,
    cause: defaults.cause ?? failure,
  })
}

function log(error: AppError): void {
  const line = `[${error.category}] ${error.code}: ${error.technicalMessage}`
  const rest = error.cause === undefined ? [] : [error.cause]
  if (isCancellation(error)) console.debug(line, ...rest)
  else if (error.severity === 'info') console.info(line, ...rest)
  else if (error.severity === 'warning') console.warn(line, ...rest)
  else console.error(line, ...rest)
}

function show(error: AppError): void {
  if (error.surface === 'inline' || error.surface === 'silent') return
  if (error.severity === 'info') toast.show(error.userMessage)
  else if (error.severity === 'warning') toast.warning(error.userMessage)
  else toast.error(error.userMessage)
}

function attempt(work: () => void): void {
  try {
    work()
  } catch {
    // A page that can't draw or log has nowhere left to say so.
  }
}

function isObject(value: unknown): value is object {
  return (typeof value === 'object' && value !== null) || typeof value === 'function'
}
