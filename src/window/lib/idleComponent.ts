/**
 * Components that nobody sees when the window opens. Their code comes as soon as the window has been drawn and has nothing
 * else to do, so it neither delays the opening nor lets the first use wait.
 */
import { defineAsyncComponent, type Component } from 'vue'
import { whenIdle } from './idle.ts'

/** Only for what its host has in the template from the start: the loading begins when it is mounted. */
export function idleComponent<Loaded extends Component>(load: () => Promise<{ default: Loaded }>): Loaded {
  return defineAsyncComponent(async () => {
    await whenIdle()
    return load()
  })
}
