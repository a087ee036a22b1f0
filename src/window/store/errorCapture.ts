/** Hands what nobody caught to the error sink. */
import type { App } from 'vue'
import { useErrors } from './errors.ts'

/** Not a failure: an element changed size twice in one frame, and the browser tells the rest in the next one. */
const HARMLESS = /^ResizeObserver loop/

export function captureErrors(app: App): void {
  const { report } = useErrors()
  app.config.errorHandler = (failure, _component, place) => {
    report(failure, { code: 'ui/component-error', severity: 'error', technicalMessage: place })
  }
  // The sink writes the log line; without preventDefault the browser would write another.
  addEventListener('unhandledrejection', (event) => {
    event.preventDefault()
    report(event.reason, { code: 'global/unhandled-rejection', severity: 'error' })
  })
  addEventListener('error', (event) => {
    event.preventDefault()
    if (HARMLESS.test(event.message)) return
    report(event.error ?? event.message, { code: 'global/uncaught-error', severity: 'error' })
  })
}
