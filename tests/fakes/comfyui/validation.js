/** Refuses the graphs that ComfyUI refuses, in its words. `nodes.json` is the part of its node table that is needed here. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, posix, sep } from 'node:path'

const table = (name) => JSON.parse(readFileSync(new URL(name, import.meta.url), 'utf8'))
/**
 * Read once at import and shared with the queue, so both know the same nodes. A class in both
 * tables takes its entry from `ownNodes.json`.
 */
export const classes = { ...table('nodes.json'), ...table('ownNodes.json') }

const weights = /\.(safetensors|sft|ckpt|pt2?|pth|bin|pkl)$/

/** The choices of a file picker, read afresh each time. */
export function filesOf(kind, folders) {
  // For media the kind is a folder and perhaps a subfolder, so "input/masks" lists `masks` below
  // the input folder. For models the whole kind is the key to a list of places, and an unknown
  // kind has no choices.
  const [root, sub = ''] = kind.split('/')
  const isMedia = root === 'input' || root === 'output'
  const places = isMedia ? [join(folders[root], sub)] : (folders.models[kind] ?? [])
  return places.flatMap((place) =>
    existsSync(place)
      ? readdirSync(place, { recursive: kind !== 'input', withFileTypes: true })
          .filter((entry) => entry.isFile() && (isMedia || weights.test(entry.name)))
          .map((entry) => join(entry.parentPath ?? entry.path, entry.name).slice(place.length + 1))
          // Models are named with the separators of the system, media with "/" on Windows, too.
          .map((path) => (isMedia ? posix.join(sub, path.replaceAll(sep, '/')) : path))
      : [],
  )
}

const isLink = (value) => Array.isArray(value)
/** As Python writes a value. */
const written = (value) =>
  value === null
    ? 'None'
    : typeof value === 'string'
      ? `'${value}'`
      : Array.isArray(value)
        ? `[${value.map(written).join(', ')}]`
        : String(value)
const fault = (type, message, details = '', extra_info = {}) => ({ type, message, details, extra_info })
/**
 * Types may be lists with commas, of which one match is enough: "INT,FLOAT" meets "FLOAT". A "*"
 * on either side meets anything.
 */
const typesMeet = (given, wanted) =>
  given === '*' || wanted === '*' || given.split(',').some((type) => wanted.split(',').includes(type))

/** Answers what ComfyUI answers to the graph, with the ids of the outputs that it will make. */
export function validate(prompt, folders) {
  const refuse = (error, node_errors = {}) => ({ status: 400, body: { error, node_errors }, outputs: [] })
  if (!prompt || typeof prompt !== 'object')
    return refuse(fault('no_prompt', 'No prompt provided', 'No prompt provided'))
  for (const [id, node] of Object.entries(prompt)) {
    if (!node?.class_type || !Object.hasOwn(classes, node.class_type)) {
      const message = node?.class_type
        ? `Node '${node._meta?.title ?? node.class_type}' not found. The custom node may not be installed.`
        : `Node 'ID #${id}' has no class_type. The workflow may be corrupted or a custom node is missing.`
      return refuse(
        fault('missing_node_type', message, `Node ID '#${id}'`, { node_id: id, class_type: node?.class_type }),
      )
    }
  }
  // Comes after the check of all classes, because an unknown one would have no table entry to read
  // `outputNode` from.
  const outputs = Object.keys(prompt).filter((id) => classes[prompt[id].class_type].outputNode)
  if (outputs.length === 0) return refuse(fault('prompt_no_outputs', 'Prompt has no outputs'))

  // Shared by all outputs, so a node that feeds several of them is examined once.
  const checked = new Map()
  const node_errors = {}
  // The filter also fills `node_errors`. An output on or behind a circle is dropped before its
  // nodes are visited, and so adds no errors of its own.
  const sound = outputs.filter((output) => {
    if (isInCircle(prompt, output)) return false
    const faulty = faultyNodes(prompt, output, folders, checked)
    for (const [id, errors] of faulty) {
      // A faulty node that feeds two outputs gets one entry, with both ids in `dependent_outputs`.
      node_errors[id] ??= { errors, dependent_outputs: [], class_type: prompt[id].class_type }
      node_errors[id].dependent_outputs.push(output)
    }
    return faulty.length === 0
  })
  // One sound output is enough for acceptance: the others are left out of `outputs`, and their
  // errors go along with the 200.
  if (sound.length > 0) return { status: 200, node_errors, outputs: sound }
  // Only faults of the output nodes themselves go into the details; those of nodes further up are
  // found in `node_errors` alone.
  const ownFaults = outputs.flatMap((output) => node_errors[output]?.errors ?? [])
  const details = ownFaults.map((one) => `${one.message}: ${one.details}`).join('\n')
  return refuse(fault('prompt_outputs_failed_validation', 'Prompt outputs failed validation', details), node_errors)
}

/**
 * `above` holds the path down to this node, not everything visited, so two branches that share a
 * source are no circle.
 */
function isInCircle(prompt, id, above = []) {
  if (above.includes(id)) return true
  const links = Object.values(prompt[id]?.inputs ?? {}).filter(isLink)
  return links.some(([from]) => isInCircle(prompt, from, [...above, id]))
}

/** Only what an output needs is looked at. */
function faultyNodes(prompt, output, folders, checked) {
  const seen = new Set()
  const faulty = []
  const visit = (id) => {
    if (seen.has(id)) return
    seen.add(id)
    if (!checked.has(id)) checked.set(id, faultsOf(prompt, id, folders, id === output))
    if (checked.get(id).length > 0) faulty.push([id, checked.get(id)])
    for (const value of Object.values(prompt[id].inputs ?? {})) if (isLink(value) && prompt[value[0]]) visit(value[0])
  }
  visit(output)
  return faulty
}

/**
 * Goes through the inputs in the node table, so unknown names in the graph pass unnoticed. It also
 * changes the prompt: accepted numbers are written back converted, and the queue then works with
 * those.
 */
function faultsOf(prompt, id, folders, isOutput) {
  const { class_type, inputs = {} } = prompt[id]
  const { required = {}, optional = {}, checksItself = [] } = classes[class_type]
  const faults = []
  for (const [name, spec] of Object.entries({ ...required, ...optional })) {
    const add = (type, message, details = name) => faults.push(fault(type, message, details, { input_name: name }))
    // The same failure has another type and message depending on whether the node is the output
    // being checked or one that feeds it.
    const addException = (details) =>
      isOutput
        ? add('exception_during_validation', 'Exception when validating node', details)
        : add('exception_during_inner_validation', 'Exception when validating inner node', details)
    // An absent input is a fault only if it is required.
    if (!Object.hasOwn(inputs, name)) {
      if (Object.hasOwn(required, name)) add('required_input_missing', 'Required input is missing')
      continue
    }
    const value = inputs[name]
    if (isLink(value)) {
      if (value.length !== 2)
        add('bad_linked_input', 'Bad linked input, must be a length-2 list of [node_id, slot_index]')
      else if (!prompt[value[0]]) addException(`'${value[0]}'`)
      else {
        const given = classes[prompt[value[0]].class_type].outputs[value[1]]
        if (!given) addException('tuple index out of range')
        else if (!typesMeet(given.type, spec.type)) {
          const text = `${name}, received_type(${given.type}) mismatch input_type(${spec.type})`
          add('return_type_mismatch', 'Return type mismatch between linked nodes', text)
        }
      }
    } else {
      // `valueFault` reports through `add`, so a grown list is the sign of a refusal, and the
      // refused value stays as it was sent.
      const count = faults.length
      valueFault(name, value, spec, checksItself.includes(name), folders, add)
      if (faults.length > count) continue
      // The text "7" becomes 7, and the number 3.9 becomes 3.
      if (spec.type === 'INT') inputs[name] = Math.trunc(Number(value))
      if (spec.type === 'FLOAT') inputs[name] = Number(value)
    }
  }
  return faults
}

function valueFault(name, value, spec, ownCheck, folders, add) {
  const { type } = spec
  if (type === 'INT' || type === 'FLOAT') {
    // `Number` turns null and blank text into 0, which would let them pass as numbers; NaN makes
    // them conversion faults.
    const number = value === null || (typeof value === 'string' && value.trim() === '') ? NaN : Number(value)
    // `Number` also reads "1e3" and "2.5", so text for an INT must be digits with an optional
    // sign. Spaces around them are allowed.
    if (Number.isNaN(number) || (type === 'INT' && typeof value === 'string' && !/^\s*[+-]?\d+\s*$/.test(value))) {
      const kind = type === 'INT' ? 'int' : 'float'
      const isText = type === 'INT' ? `invalid literal for int() with base 10: ` : 'could not convert string to float: '
      const reason =
        value === null
          ? `${kind}() argument must be a string${type === 'INT' ? ', a bytes-like object' : ''} or a real number, not 'NoneType'`
          : isText + written(value)
      const details = `${name}, ${value === null ? 'None' : value}, ${reason}`
      return add('invalid_input_type', `Failed to convert an input value to a ${type} value`, details)
    }
    // A spec without `min` or `max` sets no limit, as comparing with undefined is false.
    if (number < spec.min) return add('value_smaller_than_min', `Value ${value} smaller than min of ${spec.min}`)
    if (number > spec.max) return add('value_bigger_than_max', `Value ${value} bigger than max of ${spec.max}`)
    return undefined
  }
  // Whatever else a node can't use, it fails with when it runs.
  if (type !== 'COMBO') return undefined
  const choices = spec.files ? [...filesOf(spec.files, folders), ...(spec.also ?? [])] : (spec.choices ?? [])
  if (choices.includes(value)) return undefined
  // A node that checks the input itself accepts a file that exists below the input folder even if
  // the choices lack it, such as one in a subfolder.
  if (ownCheck && typeof value === 'string' && existsSync(join(folders.input, value))) return undefined
  if (ownCheck)
    return add(
      'custom_validation_failed',
      'Custom validation failed for node',
      `${name} - Invalid image file: ${value}`,
    )
  // Up to 20 choices are written out, like `['a', 'b']`; with 21 the message gives only the
  // length.
  const list = choices.length > 20 ? `(list of length ${choices.length})` : written(choices)
  return add('value_not_in_list', 'Value not in list', `${name}: '${value}' not in ${list}`)
}
