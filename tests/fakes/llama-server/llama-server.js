#!/usr/bin/env node
/**
 * Speaks llama-server's command line and HTTP interface without running a model. It is copied out of the repository,
 * as `llama-server` into an install folder or a release archive, so it is one file, needs no package, and loads its
 * modules by `import()`, which Node accepts in either kind of module.
 *
 * Two things steer it. How it loads: the JSON text in the variable FAKE_LLAMA, or in the model file itself, see
 * `behaviour` below. What it answers: lines of the newest user message that begin with "!", see `actions` below;
 * without any it repeats that message. `GET /fake/requests` gives every request body it has received.
 *
 * Called `ksrv` it speaks for the maker's model server: other flags, the same answers below "/v3", and a folder in place of
 * the model file, where `behaviour.json` says how it loads.
 */

const behaviour = {
  /** Time until the model is loaded. */
  loadMs: 0,
  /** Time between two pieces of a streamed answer. */
  pieceMs: 0,
  /** Time for each 2048 tokens of the prompt. */
  batchMs: 0,
  /**
   * How loading fails: 'memory' (says so and goes on), 'exit' or 'damaged' (says why and ends), 'hang' (accepts requests,
   * answers none).
   */
  fail: '',
  /** Flags that this build no longer knows: it ends at once. */
  unknownFlags: [],
  /** Without the layers for it a model that shall draft ends the server. */
  cantDraft: false,
  /** Width of the model; a projector file that names another one ends the server. */
  width: 0,
  /** Whose template refuses a history: 'gemma' (user and model in turn, nobody else) or 'mistral' (its own call ids). */
  template: '',
  /** The longest context that the model was made for; the server gives it no longer one. */
  trainedFor: Infinity,
  /** Whether its template has a place for tools. */
  takesTools: true,
  /** Lines that it writes while it loads, and that don't keep it from going on. */
  notes: [],
  /** What `--version` and `--list-devices` write. */
  build: 10666,
  ksrvDevices: ['CPU', 'GPU', 'NPU'],
  devices: ['Vulkan0: Example GPU (8192 MiB, 7900 MiB free)'],
  /** Starts a child of its own that outlives everything but a kill, and says its process id. */
  grandchild: false,
}

const actions = {
  /** Text of the answer. */
  '!say': (text) => ({ deltas: pieces(text).map((content) => ({ content })) }),
  /** So many pieces, each the time at which it is written. */
  '!clock': (count) => ({ deltas: writingTimes(Number(count)) }),
  /** Reasoning before it. */
  '!think': (text) => ({ deltas: pieces(text).map((piece) => ({ reasoning_content: piece })) }),
  /** A tool call: name, then its arguments as they shall arrive, valid JSON or not. */
  '!call': (text) => ({ call: { name: text.split(' ', 1)[0], arguments: text.slice(text.indexOf(' ') + 1) } }),
  /** A pause in milliseconds. */
  '!wait': (text) => ({ wait: Number(text) }),
  /** A pause until this file is there. */
  '!until': (file) => ({ until: file }),
  /** The reason the answer ends for, such as "length". */
  '!finish': (text) => ({ finish: text }),
  /** An error inside the stream. */
  '!error': (text) => ({ error: text }),
  /** Cuts the connection, leaves it open without a word, or ends the whole program. */
  '!cut': () => ({ cut: true }),
  '!hang': () => ({ hang: true }),
  '!crash': () => ({ crash: true }),
  /** An HTTP error in place of an answer: status, then message. */
  '!status': (text) => ({ status: Number(text.split(' ', 1)[0]), message: text.slice(text.indexOf(' ') + 1) }),
  /** What follows answers the next request of the same turn, the one that brings the tools' results. */
  '!then': () => ({ next: true }),
}

/** Of the model server; it ends at any other flag. */
const KSRV_FLAGS =
  'rest_bind_address rest_port rest_workers source_model model_repository_path model_name target_device task cache_dir tool_parser reasoning_parser draft_model_path enable_prefix_caching max_prompt_len kv_cache_precision pooling model_type resolution config_path'
    .split(' ')
    .map((name) => `--${name}`)
const KSRV_TASKS = {
  text_generation: ['/v1/chat/completions'],
  embeddings: ['/v1/embeddings'],
  speech2text: ['/v1/audio/transcriptions'],
  text2speech: ['/v1/audio/speech'],
  image_generation: ['/v1/images/generations', '/v1/images/edits'],
}
/** One red pixel. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=='

/** Tokens of a prompt that are read at a time. */
const BATCH = 2048

const pieces = (text) => text.match(/\s*\S+|\s+$/g) ?? []
function* writingTimes(count) {
  for (let written = 0; written < count; written += 1) yield { content: `${Date.now()} ` }
}
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
async function waitForFile(file, response) {
  const { existsSync } = await import('node:fs')
  while (!existsSync(file) && !response.destroyed) await wait(10)
}
/** No answer runs far ahead of its reader. Wine would refuse to send more than a thousand pieces at once. */
function catchUp(response) {
  return new Promise((resolve) => {
    const goOn = () => resolve(response.off('drain', goOn).off('close', goOn))
    response.on('drain', goOn).on('close', goOn)
  })
}
/** Each digit is one, and each letter of a script without spaces. */
const countTokens = (text) => text.match(/\d|[\u3040-\u9fff]|[^\s\d\u3040-\u9fff]+/g)?.length ?? 0
const received = []
let loaded = false

main()

async function main() {
  const flags = process.argv.slice(2)
  const value = (...names) => flags.findLast((_, index) => names.includes(flags[index - 1]))
  Object.assign(behaviour, JSON.parse(process.env.FAKE_LLAMA || '{}'))
  const isKsrv = /[\\/]ksrv(\.exe\.js)?$/.test(process.argv[1])
  if (isKsrv && flags.includes('--version')) return process.stdout.write('Model server\nKarvex backend 2026.1.0rc3\n')
  if (flags.includes('--version'))
    return process.stderr.write(`version: 0.1.1-dev (build ${behaviour.build}, commit 0000000)\n`)
  if (flags.includes('--list-devices'))
    return process.stdout.write(['Available devices:', ...behaviour.devices, ''].join('\n  '))

  const { join } = await import('node:path')
  const folder = isKsrv && value('--source_model') && join(value('--model_repository_path'), value('--source_model'))
  const model = isKsrv ? folder && join(folder, 'behaviour.json') : value('--model', '-m')
  const log = (level, text) =>
    process.stderr.write(flags.includes('--log-prefix') ? `0.00.000.000 ${level} ${text}\n` : `${text}\n`)
  const { readFile } = await import('node:fs/promises')
  const end = (text) => {
    log('E', text)
    process.exit(1)
  }
  const strange = isKsrv && flags.find((flag) => flag.startsWith('--') && !KSRV_FLAGS.includes(flag))
  if (strange) return end(`error parsing options: unrecognised option '${strange}'`)
  if (isKsrv && !folder) log('I', `Available devices for Karvex: ${behaviour.ksrvDevices.join(', ')}`)
  const file = isKsrv && !folder ? '{}' : await readFile(model, 'utf8').catch(() => undefined)
  if (file === undefined) return end(`gguf_init_from_file: failed to open GGUF file '${model}'`)
  if (file.startsWith('{')) Object.assign(behaviour, JSON.parse(file))
  const unknown = flags.find((flag) => behaviour.unknownFlags.includes(flag))
  if (unknown) return end(`error: invalid argument: ${unknown}`)
  if (Number.isNaN(Number(value('--threads', '-t') ?? 0))) return end('error while handling argument "--threads": stoi')
  const projectorFile = value('--mmproj') ? await readFile(value('--mmproj'), 'utf8') : ''
  const projector = projectorFile.startsWith('{') ? JSON.parse(projectorFile) : {}
  if ((projector.width ?? behaviour.width) !== behaviour.width) {
    log('E', `mismatch between text model (n_embd = ${behaviour.width}) and mmproj (n_embd = ${projector.width})`)
    return end('hint: you may be using wrong mmproj')
  }

  const { createServer } = await import('node:http')
  const server = createServer((request, response) => {
    answer(request, response, {
      model,
      flags,
      task: isKsrv && value('--task'),
      name: value('--source_model'),
      contextSize: Math.min(Number(value('--ctx-size', '-c') ?? 4096), behaviour.trainedFor),
      batchSize: Number(value('--ubatch-size', '-ub') ?? 512),
    }).catch((error) => {
      if (!response.headersSent)
        sendJson(response, 500, { error: { code: 500, message: String(error), type: 'server_error' } })
      else response.destroy()
    })
  })
  server.on('error', (error) => end(`couldn't bind HTTP server socket: ${error.message}`))
  const host = value('--host', '--rest_bind_address') ?? '127.0.0.1'
  await new Promise((listening) => server.listen(Number(value('--port', '--rest_port') ?? 8080), host, listening))
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => process.exit(0))
  if (behaviour.grandchild) await startGrandchild(log)

  log('I', `load_model: loading model '${model}'`)
  if (behaviour.fail === 'hang') return
  for (const note of behaviour.notes) log('I', note)
  await wait(behaviour.loadMs)
  if (behaviour.fail === 'memory')
    return log('E', 'ggml_vulkan: Device memory allocation failed: failed to allocate buffer')
  if (behaviour.cantDraft && flags.some((flag) => flag.startsWith('--spec-'))) {
    log('E', 'failed to create MTP context')
    return end('main: exiting due to model loading error')
  }
  if (behaviour.fail === 'exit') return end('llama_model_load: error loading model: the device went away')
  if (behaviour.fail === 'damaged') {
    log('E', 'gguf_init_from_reader: failed to read key-value pairs')
    log('E', 'llama_model_load_from_file_impl: failed to load model')
    return end('main: exiting due to model loading error')
  }
  loaded = true
  log('I', `main: server is listening on http://${host}:${server.address().port}`)
}

async function startGrandchild(log) {
  const { spawn } = await import('node:child_process')
  const child = spawn(process.execPath, ['-e', 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)'], {
    stdio: 'ignore',
  })
  log('I', `worker ${child.pid}`)
}

async function answer(request, response, server) {
  let path = new URL(request.url, 'http://localhost').pathname
  if (behaviour.fail === 'hang') return
  if (server.task) {
    const isProbe = ['/v2/health/ready', `/v2/models/${server.name}/ready`].includes(path)
    if (isProbe) return sendJson(response, loaded ? 200 : 503, {})
    path = path.replace(/^\/v3\//, '/v1/')
    if (path !== '/fake/requests' && !KSRV_TASKS[server.task].includes(path))
      return sendJson(response, 404, { error: 'Mediapipe graph definition with requested name is not found' })
  }
  const { LLAMA_API_KEY: key, LLAMA_ARG_CORS_ORIGINS: origin = request.headers.origin } = process.env
  if (request.headers.origin) response.setHeader('access-control-allow-origin', origin)
  const isOpen = ['/health', '/v1/health', '/fake/requests'].includes(path)
  if (key && !isOpen && request.headers.authorization !== `Bearer ${key}`) {
    const error = { code: 401, message: 'Invalid API Key', type: 'authentication_error' }
    return sendJson(response, 401, { error })
  }
  if (path === '/fake/requests') return sendJson(response, 200, received)
  if (!loaded)
    return sendJson(response, 503, { error: { code: 503, message: 'Loading model', type: 'unavailable_error' } })
  if (path === '/health' || path === '/v1/health') return sendJson(response, 200, { status: 'ok' })
  if (path === '/v1/models' || path === '/models') {
    const entry = {
      id: server.model,
      object: 'model',
      created: 0,
      owned_by: 'llamacpp',
      meta: { n_ctx: server.contextSize },
    }
    return sendJson(response, 200, { object: 'list', data: [entry] })
  }
  if (path === '/props')
    return sendJson(response, 200, {
      model_path: server.model,
      default_generation_settings: { n_ctx: server.contextSize },
      chat_template: behaviour.takesTools ? '{{ tools }}{{ messages }}' : '{{ messages }}',
      chat_template_caps: { supports_tools: behaviour.takesTools, supports_tool_calls: behaviour.takesTools },
    })
  if (request.method !== 'POST')
    return sendJson(response, 404, { error: { code: 404, message: 'File Not Found', type: 'not_found_error' } })

  if (path.startsWith('/v1/audio') || path === '/v1/images/edits') return answerFile(path, request, response)
  let text = ''
  for await (const chunk of request.setEncoding('utf8')) text += chunk
  const body = JSON.parse(text)
  received.push({ path, body })
  if (server.task && body.model !== server.name)
    return sendJson(response, 404, { error: `${body.model} is not served` })
  if (path === '/v1/images/generations') return sendJson(response, 200, { data: [{ b64_json: PICTURE }] })
  if (path === '/tokenize')
    return sendJson(response, 200, { tokens: pieces(body.content).map((_, index) => index + 1) })
  if (path === '/v1/embeddings') {
    if (!server.task && !server.flags.some((flag) => flag === '--embedding' || flag === '--embeddings')) {
      const message = 'This server does not support embeddings. Start it with `--embeddings`'
      return sendJson(response, 501, { error: { code: 501, message, type: 'not_supported_error' } })
    }
    const longest = Math.max(...[body.input].flat().map(countTokens))
    if (!server.task && longest > server.batchSize) {
      const message = `input (${longest} tokens) is too large to process. increase the physical batch size (current batch size: ${server.batchSize})`
      return sendJson(response, 500, { error: { code: 500, message, type: 'server_error' } })
    }
    return sendJson(response, 200, embeddings(body))
  }
  if (path === '/v1/chat/completions') return complete(body, response, server)
  sendJson(response, 404, { error: { code: 404, message: 'File Not Found', type: 'not_found_error' } })
}

/** What comes as a form, or leaves as sound. */
async function answerFile(path, request, response) {
  let size = 0
  for await (const chunk of request) size += chunk.length
  received.push({ path, body: { size } })
  if (path === '/v1/audio/transcriptions') return sendJson(response, 200, { text: 'Spoken words.' })
  if (path === '/v1/images/edits') return sendJson(response, 200, { data: [{ b64_json: PICTURE }] })
  const sound = Buffer.alloc(44 + 1600)
  sound.write('RIFF', 0)
  sound.writeUInt32LE(36 + 1600, 4)
  sound.write('WAVEfmt ', 8)
  for (const [at, value] of [
    [16, 16],
    [24, 8000],
    [28, 16_000],
    [40, 1600],
  ])
    sound.writeUInt32LE(value, at)
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ])
    sound.writeUInt16LE(value, at)
  sound.write('data', 36)
  response.writeHead(200, { 'content-type': 'audio/wav' }).end(sound)
}

/** Texts with common words get close vectors, so that a search finds something sensible. */
function embeddings(body) {
  const inputs = [body.input].flat()
  const data = inputs.map((input, index) => {
    const vector = Array.from({ length: 64 }, () => 0)
    for (const word of input.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []) {
      vector[[...word].reduce((hash, letter) => (hash * 31 + letter.codePointAt(0)) % 64, 7)] += 1
    }
    const length = Math.hypot(...vector) || 1
    return { object: 'embedding', index, embedding: vector.map((component) => component / length) }
  })
  const tokens = inputs.reduce((sum, input) => sum + countTokens(input), 0)
  return {
    object: 'list',
    model: body.model ?? 'gpt-3.5-turbo',
    data,
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  }
}

async function complete(body, response, server) {
  const script = scriptOf(body.messages, body.tool_choice !== 'none')
  const refused = script.find((action) => action.status)
  if (refused)
    return sendJson(response, refused.status, {
      error: { code: refused.status, message: refused.message, type: 'server_error' },
    })
  const hasPicture = body.messages.some(
    ({ content }) => Array.isArray(content) && content.some(({ type }) => type === 'image_url'),
  )
  if (hasPicture && !server.task && !server.flags.includes('--mmproj')) {
    const message = 'image input is not supported - hint: if this is unexpected, you may need to provide the mmproj'
    return sendJson(response, 500, { error: { code: 500, message, type: 'server_error' } })
  }
  const complaint = templateComplaint(body.messages)
  if (complaint) {
    const message = `\n------------\nWhile executing CallExpression at line 4, column 32 in source:\n...\nError: Jinja Exception: ${complaint}`
    return sendJson(response, 400, { error: { code: 400, message, type: 'invalid_request_error' } })
  }
  const unknown = (body.tools ?? []).flatMap((tool) => /\{"type":"any"\}/.exec(JSON.stringify(tool)) ?? [])
  if (unknown.length > 0) {
    const message = `Unable to generate parser for this template. Automatic parser generation failed: JSON schema conversion failed:\nUnrecognized schema: ${unknown[0]}`
    return sendJson(response, 400, { error: { code: 400, message, type: 'invalid_request_error' } })
  }
  const promptTokens = body.messages.reduce((sum, message) => sum + countTokens(textOf(message)), 0)
  if (promptTokens > server.contextSize) {
    const message = `request (${promptTokens} tokens) exceeds the available context size (${server.contextSize} tokens), try increasing it`
    const error = {
      code: 400,
      message,
      type: 'exceed_context_size_error',
      n_prompt_tokens: promptTokens,
      n_ctx: server.contextSize,
    }
    return sendJson(response, 400, { error })
  }

  const id = `chatcmpl-${received.length}`
  const head = { id, created: 0, model: body.model ?? 'gpt-3.5-turbo', system_fingerprint: `b${behaviour.build}` }
  const choice = (delta, finish = null) => ({
    choices: [{ index: 0, finish_reason: finish, delta }],
    ...head,
    object: 'chat.completion.chunk',
  })
  const message = { role: 'assistant', content: '' }
  let predicted = 0
  const limit = Math.min(body.max_tokens > 0 ? body.max_tokens : Infinity, server.contextSize - promptTokens)
  const timings = () => ({
    cache_n: 0,
    prompt_n: promptTokens,
    prompt_ms: promptTokens,
    prompt_per_token_ms: 1,
    prompt_per_second: 1000,
    predicted_n: predicted,
    predicted_ms: predicted * 10,
    predicted_per_token_ms: 10,
    predicted_per_second: 100,
  })
  const send = (chunk) => {
    if (body.stream) response.write(`data: ${JSON.stringify(chunk)}\n\n`)
  }
  const sendDelta = async (delta) => {
    predicted += 1
    if (delta.content) message.content += delta.content
    if (delta.reasoning_content) message.reasoning_content = (message.reasoning_content ?? '') + delta.reasoning_content
    send(body.timings_per_token ? { ...choice(delta), timings: predicted === 1 ? atStart : timings() } : choice(delta))
    if (behaviour.pieceMs) await wait(behaviour.pieceMs)
    if (response.writableNeedDrain) await catchUp(response)
  }

  if (body.stream) response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  // The first figures of the real server, too, count one token that took no time.
  const atStart = { ...timings(), predicted_n: 1, predicted_ms: 0.001, predicted_per_second: 1_000_000 }
  const opening = choice({ role: 'assistant', content: null })
  if (body.return_progress) {
    const batches = Math.ceil(promptTokens / BATCH)
    for (let read = 0; read <= batches; read += 1) {
      if (read > 0 && behaviour.batchMs) await wait(behaviour.batchMs)
      const processed = Math.min(read * BATCH, promptTokens)
      const progress = { prompt_progress: { total: promptTokens, cache: 0, processed, time_ms: processed } }
      send({ ...opening, ...(body.timings_per_token && { timings: timings() }), ...progress })
    }
  }
  send(body.timings_per_token && script[0].call ? { ...opening, timings: atStart } : opening)
  let finish = 'stop'
  let isFull = false
  for (const action of script) {
    if (response.destroyed) return
    if (isFull) break
    if (action.wait) await wait(action.wait)
    if (action.until) await waitForFile(action.until, response)
    if (action.finish) finish = action.finish
    if (action.hang) return
    if (action.crash) process.exit(139)
    if (action.cut) return response.destroy()
    if (action.error) {
      const error = { code: 500, message: action.error, type: 'server_error' }
      if (!body.stream) return sendJson(response, 500, { error })
      send({ error })
      return response.end()
    }
    for (const delta of action.deltas ?? []) {
      isFull = predicted >= limit
      if (isFull) break
      await sendDelta(delta)
    }
    if (action.call) {
      finish = 'tool_calls'
      const calls = (message.tool_calls ??= [])
      const call = {
        id: `call_${received.length}_${calls.length}`,
        type: 'function',
        function: { name: action.call.name, arguments: '' },
      }
      const index = calls.push(call) - 1
      await sendDelta({ tool_calls: [{ index, ...call, function: { ...call.function } }] })
      for (const piece of action.call.arguments.match(/.{1,12}/gs) ?? []) {
        isFull = predicted >= limit
        if (isFull) break
        call.function.arguments += piece
        await sendDelta({ tool_calls: [{ index, function: { arguments: piece } }] })
      }
    }
  }

  if (isFull) finish = 'length'
  const usage = {
    prompt_tokens: promptTokens,
    completion_tokens: predicted,
    total_tokens: promptTokens + predicted,
    prompt_tokens_details: { cached_tokens: 0 },
  }
  if (!body.stream) {
    const choices = [{ index: 0, finish_reason: finish, message }]
    return sendJson(response, 200, { choices, ...head, object: 'chat.completion', usage, timings: timings() })
  }
  // As in the real server the timings come with the last chunk, whichever that is.
  const last = choice({}, finish)
  if (body.stream_options?.include_usage) {
    send(last)
    send({ choices: [], ...head, object: 'chat.completion.chunk', usage, timings: timings() })
  } else send({ ...last, timings: timings() })
  response.end('data: [DONE]\n\n')
}

function templateComplaint(messages) {
  if (behaviour.template === 'gemma') {
    if (messages[0]?.role === 'system') return 'System role not supported'
    const isInTurn = messages.every(({ role }, index) => role === (index % 2 === 0 ? 'user' : 'assistant'))
    return isInTurn ? '' : 'Conversation roles must alternate user/assistant/user/assistant/...'
  }
  if (behaviour.template !== 'mistral') return ''
  const ids = messages.flatMap(({ tool_calls: calls = [] }) => calls.map(({ id }) => id))
  return ids.every((id) => /^[a-zA-Z0-9]{9}$/.test(id))
    ? ''
    : 'Tool call IDs should be alphanumeric strings with length 9!'
}

/** What to do for this request: the newest user message's steps are counted by the answers that came after it. */
function scriptOf(messages, mayCall = true) {
  const user = messages.findLastIndex((message) => message.role === 'user')
  const step = messages.slice(user + 1).filter((message) => message.role === 'assistant').length
  const text = user < 0 ? '' : textOf(messages[user])
  const steps = [[]]
  for (const line of text.split('\n')) {
    const word = line.split(' ', 1)[0]
    if (!Object.hasOwn(actions, word)) continue
    const action = actions[word](line.slice(word.length + 1))
    if (action.next) steps.push([])
    else steps.at(-1).push(action)
  }
  const wanted = steps[step]?.filter(({ call }) => mayCall || !call) ?? []
  if (wanted.length > 0) return wanted
  const last = messages.at(-1)
  return [actions['!say'](last?.role === 'tool' ? `The tool answered: ${textOf(last)}` : `You said: ${text}`)]
}

function textOf(message) {
  if (typeof message.content === 'string') return message.content
  return (message.content ?? []).map((part) => part.text ?? '').join('\n')
}

function sendJson(response, status, value) {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}
