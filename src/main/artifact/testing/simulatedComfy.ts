/**
 * A ComfyUI on a clock that the test holds, with the faults that the real one has: nodes that fail, sockets that close or
 * fall silent, messages that come late, and a process that ends.
 */
import { randomUUID } from 'node:crypto'
import type { ComfyUIApiWorkflow } from '../../../common/types/preset.ts'
import type { Clock } from '../clock.ts'
import type { ComfyClient, PromptHistory } from '../comfy/comfyClient.ts'
import type { ComfySocketHandle, ComfySocketOptions } from '../comfy/comfySocket.ts'

/**
 * 'fails' goes through all its steps and then ends in an error. 'deaf' loses its socket without a
 * word, while 'drops' is told that the socket closed; both go on rendering.
 */
export type ComfyFault = 'none' | 'fails' | 'deaf' | 'drops'

interface Prompt {
  id: string
  client: string
  /** From the workflow: how it goes. */
  fault: ComfyFault
  steps: number
  stepMs?: number
  prefix: string
}

const REQUEST_MS = 4
const STEP_MS = 120
const MESSAGE_MS = 15
/** For so long Node waits for an answer. */
const PATIENCE_MS = 300_000

export function createSimulatedComfy({ sleep }: Clock, onCrash: () => void) {
  const sockets = new Map<string, ComfySocketOptions>()
  const history = new Map<string, PromptHistory>()
  let pending: Prompt[] = []
  let running: Prompt | undefined
  // Set for the running prompt alone, looked at after each step, and cleared when the next prompt
  // starts.
  let interrupted = false
  /** Counts the processes: what an ended one had in hand is gone. */
  let launch = 0
  let isUp = true
  let hangs = false

  // The answer is worked out after the delay, so it shows the state at that time and not at the
  // time of asking. While ComfyUI hangs, the request waits in steps of a second and fails after
  // 300. A crash in between makes it fail even if a new process is up by then.
  async function request<Answer>(answer: () => Answer): Promise<Answer> {
    const mine = launch
    await sleep(REQUEST_MS)
    for (let waited = 0; hangs && mine === launch && waited < PATIENCE_MS; waited += 1000) await sleep(1000)
    if (!isUp || hangs || mine !== launch) throw new Error('fetch failed')
    return answer()
  }

  // The socket is looked up now and again on arrival, so a message is lost if its socket was
  // closed or replaced within those 15 ms.
  function tell(client: string, type: string, data: object) {
    const socket = sockets.get(client)
    // What is on its way arrives, also when the run is over.
    if (socket) void sleep(MESSAGE_MS).then(() => sockets.get(client) === socket && socket.onJson({ type, data }))
  }

  // Takes the prompts one after the other. `running` is set before the first await, so a second
  // call while one is rendering finds it taken and leaves.
  async function work() {
    const mine = launch
    while (!running && (running = pending.shift())) {
      interrupted = false
      const end = await render(running)
      // After a crash `running` may already belong to the next process, so this loop must leave it
      // alone.
      if (launch !== mine) return
      const { id, client, prefix } = running
      const file = { filename: `${prefix}_00001_.png`, subfolder: '', type: 'output' }
      const outputs = end === 'success' ? { 9: { images: [file] } } : {}
      const name = { success: 'execution_success', interrupted: 'execution_interrupted', error: 'execution_error' }[end]
      const told = { prompt_id: id, exception_message: 'it broke' }
      // Written before the messages go out, so a client without a socket can still learn the
      // outcome from the history.
      history.set(id, {
        outputs,
        status: { status_str: end === 'success' ? 'success' : 'error', messages: [[name, told]] },
      })
      if (end === 'success') tell(client, 'executed', { prompt_id: id, node: '9', output: outputs[9] })
      tell(client, name, told)
      running = undefined
    }
  }

  // An interrupt takes effect at the end of a step, up to 120 ms later at the usual pace.
  async function render({
    id,
    client,
    steps,
    stepMs = STEP_MS,
    fault,
  }: Prompt): Promise<'success' | 'interrupted' | 'error'> {
    tell(client, 'execution_start', { prompt_id: id })
    // The start message is still on its way here, so a deaf client misses that one too.
    if (fault === 'deaf') sockets.delete(client)
    if (fault === 'drops') {
      const socket = sockets.get(client)
      sockets.delete(client)
      socket?.onClose(1006, '')
    }
    for (let step = 1; step <= steps; step += 1) {
      // A hang stretches the step until it is over, and the progress is told only then.
      do await sleep(stepMs)
      while (hangs)
      if (interrupted) return 'interrupted'
      tell(client, 'progress', { prompt_id: id, value: step, max: steps, node: '3' })
    }
    return fault === 'fails' ? 'error' : 'success'
  }

  const client: Partial<ComfyClient> = {
    submitPrompt: (workflow: ComfyUIApiWorkflow, clientId: string) =>
      request(() => {
        const { fault, steps, stepMs, filename_prefix } = workflow[9]!.inputs as unknown as Omit<Prompt, 'prefix'> & {
          filename_prefix: string
        }
        const id = randomUUID()
        pending.push({ id, client: clientId, fault, steps, stepMs, prefix: filename_prefix })
        void work()
        return { id }
      }),
    // An id that is still waiting is not interrupted; `dropPrompts` takes those out, and in turn
    // leaves the running one alone.
    interruptPrompt: (id) => request(() => void (interrupted ||= running?.id === id)),
    dropPrompts: (ids) => request(() => void (pending = pending.filter(({ id }) => !ids.includes(id)))),
    freeMemoryAndUnloadModels: () => request(() => {}),
    queuedPrompts: () =>
      request(() =>
        [...(running ? [running] : []), ...pending].map(({ id, client: clientId }) => {
          return { id, clientId, isRunning: id === running?.id }
        }),
      ),
    promptHistory: (id) => request(() => history.get(id)),
  }

  function openSocket(options: ComfySocketOptions): ComfySocketHandle {
    const { clientId } = options
    const opened = request(() => {}).then(() => {
      if (!isUp) throw new Error('ComfyUI websocket closed before opening (code 1006)')
      sockets.set(clientId, options)
    })
    // Keeps a failed opening from counting as an unhandled rejection when nobody waits for it.
    // Whoever awaits `opened` still gets the error.
    opened.catch(() => {})
    return {
      opened,
      // Compares the options, so that closing an old socket does not remove a newer one with the
      // same client id.
      close: () => void (sockets.get(clientId) === options && sockets.delete(clientId)),
    }
  }

  return {
    client: client as ComfyClient,
    openSocket,
    /** The runs that it works for, by their client ids. */
    clients: () => [...(running ? [running] : []), ...pending].map(({ client: name }) => name),
    isWorking: () => running !== undefined && !hangs,
    isHanging: () => hangs,
    /** It neither answers nor works any more, until it is started again. */
    hang: () => void (hangs = isUp),
    // The new launch number comes first, so requests and work of the old process give up. The
    // sockets are told last, when the status has already changed.
    crash() {
      isUp = hangs = false
      launch += 1
      running = undefined
      pending = []
      const left = [...sockets.values()]
      sockets.clear()
      onCrash()
      for (const socket of left) socket.onClose(1006, '')
    },
    async start() {
      await sleep(200)
      isUp = true
    },
  }
}
