/**
 * Parts that nobody sees when the window opens. Their code comes as soon as the window has been drawn and has nothing else to
 * do, so it neither delays the opening nor lets the first use of a part wait.
 */
import { defineAsyncComponent, type Component } from 'vue'

/** A window that is never idle, since it opened on an answer that is being written, gets its parts all the same. */
const PATIENCE_MS = 500

/** Only for a part that its host has in the template from the start: the loading begins when it is mounted. */
export function laterPart<Part extends Component>(load: () => Promise<{ default: Part }>): Part {
  return defineAsyncComponent(async () => {
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: PATIENCE_MS }))
    return load()
  })
}
