/**
 * Runs before the document's own code, in every frame of the application's window. Only the application's own document
 * gets the bridge: `hostApi` and `envVars` on `window`, and no other trace. Every other frame loses the function that
 * would reach the main process.
 */
import { buildHostApi } from '../../common/lib/hostApi.ts'
import { guardLeaving } from './leaving.ts'
import type { PageSetup } from './messages.ts'
import { createOutbox } from './outbox.ts'
import { createPort } from './port.ts'
import { drawFrame, tellSystemFrame, watchWorkArea } from './screen.ts'

declare const pageSetup: PageSetup

const carry = Reflect.get(window, pageSetup.binding)
Reflect.deleteProperty(window, pageSetup.binding)

if (window === window.top && location.origin === pageSetup.origin) {
  const outbox = createOutbox(carry, letOthersIn())
  for (const end of ['beforeunload', 'pagehide']) addEventListener(end, outbox.hurry)
  const { port, tell, shellSide } = createPort(outbox.send, pageSetup.firstQuestions)
  addEventListener(pageSetup.handover, (event) => Reflect.set(event, 'shellSide', shellSide), { once: true })
  guardLeaving(tell)
  watchWorkArea(tell)
  if (pageSetup.frameless) drawFrame(tell)
  else tellSystemFrame()
  publish('envVars', Object.freeze(pageSetup.envVars))
  publish('hostApi', freezeAll(buildHostApi(port)))
}

/** A timer would take a second for each piece while the window is out of sight. */
function letOthersIn(): (then: () => void) => void {
  const { port1, port2 } = new MessageChannel()
  const waiting: (() => void)[] = []
  port1.addEventListener('message', () => waiting.shift()?.())
  port1.start()
  return (then) => {
    waiting.push(then)
    port2.postMessage(null)
  }
}

function publish(name: string, value: object) {
  Object.defineProperty(window, name, { value, enumerable: true })
}

function freezeAll<Tree extends object>(tree: Tree): Tree {
  for (const branch of Object.values(tree)) if (typeof branch === 'object') freezeAll(branch)
  return Object.freeze(tree)
}
