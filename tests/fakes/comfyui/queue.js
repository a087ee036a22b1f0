/**
 * Runs one prompt after the other and tells its client, in ComfyUI's order. Results are kept by what a node is and what
 * feeds it: the same graph again renders nothing and names the old file.
 */
import { createHash } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { isLoader, isSampler, runNode } from './nodes.js'
import { paint, preview } from './pictures.js'
import { classes } from './validation.js'

/**
 * Thrown where a run notices the `interrupted` flag; the catch in `run` tests for this class to
 * tell the client `execution_interrupted` instead of `execution_error`.
 */
class Interrupted extends Error {}

export function createQueue({ folders, behaviour, tell, tellPreview, tellAll }) {
  const pending = []
  const history = new Map()
  let cache = new Map()
  let running
  let interrupted = false
  let freeAfterwards = false

  const remaining = () => pending.length + (running ? 1 : 0)
  const status = () => ({ status: { exec_info: { queue_remaining: remaining() } } })
  const announce = () => tellAll('status', status())

  function add(item) {
    pending.push(item)
    announce()
    void work()
  }

  // One loop serves the queue. `running` is set before the first await, so an `add` during a run
  // finds it taken, returns here and leaves its item for the loop. It is cleared before
  // `announce`, because `remaining` would otherwise still count the finished prompt.
  async function work() {
    if (running) return
    while ((running = pending.shift())) {
      interrupted = false
      await run(running)
      const { client, id } = running
      running = undefined
      if (freeAfterwards) cache = new Map()
      freeAfterwards = false
      announce()
      tell(client, 'executing', { node: null, prompt_id: id })
    }
  }

  async function run({ id, client, number, prompt, outputs, extra }) {
    const messages = []
    const say = (type, data) => tell(client, type, { ...data, prompt_id: id })
    const note = (type, data) => {
      const whole = { ...data, prompt_id: id, timestamp: Date.now() }
      messages.push([type, whole])
      tell(client, type, whole)
    }
    const saved = {}
    const results = new Map()
    const executed = []
    const states = {}
    const order = inOrder(prompt, outputs)
    const signatures = new Map(order.map((node) => [node, signatureOf(prompt, node)]))
    // Taken before anything runs. If two nodes of one graph have equal signatures and neither is
    // cached yet, the second reuses the first one's result in the loop, but is still reported as
    // executed because it isn't in this list.
    const cached = order.filter((node) => cache.has(signatures.get(node)))
    let current
    let error
    note('execution_start', {})
    note('execution_cached', { nodes: cached })
    try {
      for (const node of order) {
        current = node
        const { class_type } = prompt[node]
        const signature = signatures.get(node)
        const about = { node_id: node, prompt_id: id, display_node_id: node, parent_node_id: null, real_node_id: node }
        const progress = (value, max, state) => {
          states[node] = { value, max, state, ...about }
          say('progress_state', { nodes: { ...states } })
        }
        if (!cache.has(signature)) {
          progress(0, 1, 'running')
          running.node = node
          say('executing', { node, display_node: node })
          // A node that has begun comes to its end, and after the last one nothing can be interrupted any more.
          if (interrupted) throw new Interrupted()
          const inputs = inputsOf(prompt, node, results)
          await mayGoOn(class_type)
          await delay(isLoader(class_type) ? behaviour.loadMs : behaviour.nodeMs)
          if (behaviour.fail?.[class_type]) throw Object.assign(new Error(), { comfy: behaviour.fail[class_type] })
          if (isSampler(class_type)) await sample(node, inputs, say, progress, { id, client })
          // Stored only once the node has succeeded, so a node that failed or was interrupted runs
          // again with the next prompt.
          cache.set(signature, await runNode(class_type, inputs, { folders, prompt, behaviour }))
        }
        const result = cache.get(signature)
        results.set(node, result)
        // Holds for cached results too: a repeated graph still lists its files in the history,
        // though nothing was rendered.
        if (result.output) {
          saved[node] = result.output
          say('executed', { node, display_node: node, output: result.output })
        }
        // A cached node without output stays silent here; `execution_cached` has already named it.
        if (result.output || !cached.includes(node)) progress(1, 1, 'finished')
        if (!cached.includes(node)) executed.push(node)
      }
      note('execution_success', {})
    } catch (failure) {
      error = failure
      const where = { node_id: current, node_type: prompt[current].class_type, executed }
      if (failure instanceof Interrupted) note('execution_interrupted', where)
      else {
        // Failures with a `comfy` field bring their own type and message, and these replace the
        // defaults in the note; others are told by their name and message.
        const told = failure.comfy ?? { exception_type: failure.name, exception_message: String(failure.message) }
        note('execution_error', { ...where, traceback: [], current_inputs: {}, current_outputs: [], ...told })
      }
    }
    // What the latest prompt has used is all that stays.
    const used = [...signatures.values()].filter((signature) => cache.has(signature))
    // `signatures` covers the whole order, so after a failure the results cached earlier for nodes
    // that were not reached stay as well.
    cache = new Map(used.map((signature) => [signature, cache.get(signature)]))
    history.set(id, {
      prompt: [number, id, prompt, extra, outputs],
      outputs: saved,
      status: { status_str: error ? 'error' : 'success', completed: !error, messages },
      meta: {},
    })
  }

  async function sample(node, inputs, say, progress, { id, client }) {
    const steps = Number(inputs.steps ?? inputs.sigmas?.steps ?? 4)
    // Later spreads win: a field of `latent_image` replaces the same field from `positive`. Inputs
    // that are absent spread to nothing, and a width or height found here replaces the 512 below.
    const source = { ...inputs.positive, ...inputs.guider, ...inputs.noise, ...inputs.latent_image }
    const picture = await paint({
      width: 512,
      height: 512,
      ...source,
      seed: inputs.seed ?? inputs.noise_seed ?? source.seed,
    })
    // With 4 steps the blur of the previews falls from 18.3 over 12.3 and 6.3 to 0.3. An interrupt
    // is noticed after each delay, before that step is reported; one that comes while the last
    // step is held lets the sampler finish.
    for (let step = 1; step <= steps; step += 1) {
      await delay(behaviour.stepMs)
      if (interrupted) throw new Interrupted()
      progress(step, steps, 'running')
      say('progress', { value: step, max: steps, node })
      tellPreview(client, await preview(picture, step, steps), { node_id: node, prompt_id: id })
      await mayGoOn(step)
    }
  }

  // Waits at a class name or a step number. The comparison is strict, so the text "2" doesn't hold
  // step 2. `holdsAt` is read again every 10 ms, so changing it on the shared object lets the run
  // go on, as does an interrupt.
  async function mayGoOn(place) {
    while (behaviour.holdsAt === place && !interrupted) await delay(10)
  }

  return {
    add,
    status,
    current: () => running,
    items: () => {
      const shown = ({ number, id, prompt, extra, outputs }) => [number, id, prompt, extra, outputs]
      return { queue_running: running ? [shown(running)] : [], queue_pending: pending.map(shown) }
    },
    // Without ids everything that waits is dropped. The array is changed in place because the
    // other functions close over it; the running prompt isn't in it and goes on.
    drop(ids) {
      const kept = ids ? pending.filter(({ id }) => !ids.includes(id)) : []
      pending.splice(0, pending.length, ...kept)
      announce()
    },
    // Only sets a flag, which `run` and `sample` look at between their waits. An id that isn't the
    // running one changes nothing.
    interrupt(id) {
      if (running && (!id || id === running.id)) interrupted = true
    },
    // Put off during a run, since `run` takes results out of the cache after checking that they
    // are there.
    free() {
      if (running) freeAfterwards = true
      else cache = new Map()
    },
    // The newest `max` entries, as the map keeps the order of finishing: 2 of 5 gives the last
    // two. Zero or no `max` gives all.
    history: (max) => Object.fromEntries([...history].slice(max ? -max : 0)),
    past: (id) => (history.has(id) ? { [id]: history.get(id) } : {}),
  }
}

/** What the outputs need, each after what feeds it. */
function inOrder(prompt, outputs) {
  // A node enters the list after its inputs, and once even if several nodes use it. The graph must
  // have no circle, or `visit` would never return; `validate` leaves out outputs that lie on or
  // behind one.
  const order = []
  const visit = (id) => {
    if (order.includes(id)) return
    for (const value of Object.values(prompt[id].inputs ?? {})) if (Array.isArray(value)) visit(value[0])
    order.push(id)
  }
  for (const output of outputs) visit(output)
  return order
}

/**
 * A link counts as the signature of its source plus the slot, not as the node's id, so a graph
 * with other ids gives the same hash. A new seed changes its node and all that depend on it.
 */
function signatureOf(prompt, id) {
  const { class_type, inputs = {} } = prompt[id]
  const { required = {}, optional = {} } = classes[class_type]
  // Names come in the order of the node table, and inputs it doesn't know are ignored, so neither
  // affects the hash.
  const known = Object.keys({ ...required, ...optional }).filter((name) => Object.hasOwn(inputs, name))
  const values = known.map((name) => {
    const value = inputs[name]
    return [name, Array.isArray(value) ? [signatureOf(prompt, value[0]), value[1]] : value]
  })
  return createHash('sha256')
    .update(JSON.stringify([class_type, values]))
    .digest('hex')
}

function inputsOf(prompt, id, results) {
  const { class_type, inputs = {} } = prompt[id]
  const { required = {}, optional = {} } = classes[class_type]
  return Object.fromEntries(
    Object.entries({ ...required, ...optional }).map(([name, spec]) => {
      const value = inputs[name]
      if (!Array.isArray(value)) return [name, value]
      const [from, slot] = value
      const given = results.get(from)
      // The stored result is the measured picture's size, so the slot picks from it: 0 is the
      // width, 1 the height and 2 the constant 1.
      if (prompt[from].class_type === 'GetImageSize') return [name, [given.width, given.height, 1][slot]]
      // Inputs of a plain type get the bare `value` if the result wraps one; other types get the
      // whole result.
      return [name, /^(INT|FLOAT|STRING)$/.test(spec.type) ? (given.value ?? given) : given]
    }),
  )
}
