/**
 * Sends a store's changes to the main process without waiting. The window's copy stays as it is whatever comes back; a
 * failure, in whichever of its shapes, is logged and never shown.
 */
import { demandSuccess } from '../../lib/answers.ts'
import { useErrors } from '../errors.ts'

interface PersistFailure {
  code: string
  technicalMessage: string
}

export function makeForwardPersist(failure: PersistFailure): (write: () => unknown) => void {
  return (write) => {
    // The operation starts at once; what it throws before it answers becomes a rejection like any other.
    new Promise((resolve) => resolve(write()))
      .then((answer) => demandSuccess(answer, failure.technicalMessage))
      .catch((error: unknown) => reportPersistFailure(error, failure))
  }
}

export function reportPersistFailure(error: unknown, failure: PersistFailure): void {
  useErrors().report(error, { ...failure, category: 'backend', severity: 'warning', surface: 'silent' })
}
