#!/usr/bin/env node
/**
 * Stands in for ComfyUI: its requests, its progress socket and its refusals, with nodes that make small pictures without
 * a model. It takes ComfyUI's flags and works in the folder that it is started in, as an installed ComfyUI does:
 *
 *   node comfyui.js --port 8188 --output-directory /tmp/pictures
 *
 * How it behaves is told by the JSON text in the variable FAKE_COMFYUI, or while it runs by `POST /fake/behaviour`; see
 * `behaviour` below. `GET /fake/requests` gives every request it has received, `GET /fake/messages` the times at which it
 * has sent something over a socket. It asks for a token only when the node
 * that does so is installed, as the real one.
 */
import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join, parse, resolve, sep } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { WebSocketServer } from 'ws'
import { parseFlags } from './flags.js'
import { makeFolders } from './nodes.js'
import { withAlphaOf } from './pictures.js'
import { createQueue } from './queue.js'
import { classes, filesOf, validate } from './validation.js'

export const initialBehaviour = {
  /** Time until it answers requests at all. */
  bootMs: 0,
  /** Ends with this code instead of starting. */
  exitCode: null,
  /** Time that a node takes, one that loads a model, and one step of a sampler. */
  nodeMs: 0,
  loadMs: 0,
  stepMs: 0,
  /** Waits in nodes of this class, or after this step of a sampler, until the run is interrupted or this is changed. */
  holdsAt: null,
  /** By class: the fields of the error that such a node ends with, such as `exception_type`. */
  fail: {},
  /** A type of message at which it ends as if it had crashed, or closes the socket and goes on rendering. */
  crashAt: null,
  closeSocketAt: null,
  /** From this type of message on the socket stays open and silent, while the pictures get made. */
  silentFrom: null,
  /** Messages and previews arrive so much later, also those of a run that is over. */
  lateMs: 0,
  /** Answers to `POST /prompt` take so long. */
  postMs: 0,
  /** A film is made at least so large. */
  filmBytes: 0,
}

/**
 * It follows a link to its folder first of all.
 * @param {string[]} args
 */
export async function startFakeComfyUi(args, env = process.env, root = realpathSync(process.cwd())) {
  const behaviour = { ...initialBehaviour, ...JSON.parse(env.FAKE_COMFYUI || '{}') }
  if (behaviour.exitCode !== null) fail(behaviour.exitCode, 'RuntimeError: told to fail')
  const flags = parseFlags(args, fail)
  const folders = {
    output: resolve(flags['output-directory'] ?? join(root, 'output')),
    input: resolve(flags['input-directory'] ?? join(root, 'input')),
    temp: join(resolve(flags['temp-directory'] ?? root), 'temp'),
    models: modelFolders(root),
  }
  const userFolder = flags['user-directory']
  if (userFolder && !existsSync(userFolder)) {
    fail(2, `main.py: error: argument --user-directory: The path '${userFolder}' does not exist.`)
  }
  await rm(folders.temp, { recursive: true, force: true })
  await makeFolders(folders)
  const token = env.ZMBX_LOOPBACK_TOKEN
  const guarded = Boolean(token) && customNodes(root).some((name) => /loopback[-_]auth$/.test(name))

  const sockets = new Map()
  const requests = []
  const messages = []
  let prompts = 0
  let mute = false

  function send(client, write, type) {
    if (behaviour.silentFrom === type) mute = true
    const deliver = () => {
      const socket = sockets.get(client)
      if (socket && !mute) {
        messages.push({ type, at: Date.now() })
        write(socket)
      }
      if (behaviour.closeSocketAt === type) socket?.terminate()
      if (behaviour.crashAt === type) process.exit(1)
    }
    if (behaviour.lateMs) setTimeout(deliver, behaviour.lateMs)
    else deliver()
  }

  const queue = createQueue({
    folders,
    behaviour,
    tell: (client, type, data) => send(client, (socket) => socket.send(JSON.stringify({ type, data })), type),
    tellAll: (type, data) => {
      for (const client of sockets.keys()) send(client, (socket) => socket.send(JSON.stringify({ type, data })), type)
    },
    tellPreview: (client, jpeg, about) =>
      send(client, (socket) => socket.send(previewFrame(jpeg, about, socket)), 'preview'),
  })

  const routes = {
    'GET /system_stats': () => [
      200,
      {
        system: {
          os: 'posix',
          ram_total: 3.2e10,
          ram_free: 2e10,
          comfyui_version: '0.17.0',
          pytorch_version: '2.9.1+cpu',
          argv: ['main.py', ...args],
        },
        devices: [{ name: 'cpu', type: 'cpu', index: null, vram_total: 3.2e10, vram_free: 2e10 }],
      },
    ],
    'GET /queue': () => [200, queue.items()],
    'POST /queue': (body) => {
      if (body.clear) queue.drop()
      if (body.delete) queue.drop(body.delete)
      return [200]
    },
    'POST /interrupt': (body) => {
      queue.interrupt(body?.prompt_id)
      return [200]
    },
    'POST /free': (body) => {
      if (body.free_memory) queue.free()
      return [200]
    },
    'POST /prompt': async ({ prompt, client_id, extra_data = {} }) => {
      if (behaviour.postMs) await delay(behaviour.postMs)
      const number = prompts
      prompts += 1
      const { status, body, node_errors, outputs } = validate(prompt, folders)
      if (status !== 200) return [status, body]
      const id = crypto.randomUUID()
      const extra = { ...extra_data, client_id, create_time: Date.now() }
      // The answer is on its way before the first message, mostly.
      setImmediate(() => queue.add({ id, number, client: client_id, prompt, outputs, extra }))
      return [200, { prompt_id: id, number, node_errors }]
    },
    'GET /history': (_body, url) => [200, queue.history(Number(url.searchParams.get('max_items') ?? 0))],
    'GET /object_info': () => [
      200,
      Object.fromEntries(Object.keys(classes).map((name) => [name, describe(name, folders)])),
    ],
    'GET /view': async (_body, url) => {
      const folder = folders[url.searchParams.get('type') ?? 'output']
      const name = url.searchParams.get('filename')
      if (!name) return [404]
      if (typeof folder !== 'string' || /^\/|\.\./.test(name)) return [400]
      const file = resolve(folder, url.searchParams.get('subfolder') ?? '', name)
      if (!file.startsWith(folder + sep)) return [403]
      return existsSync(file) ? [200, await readFile(file)] : [404]
    },
  }

  /** A mask is saved as its picture with the mask's transparency. */
  async function upload(request, isMask) {
    const form = await new Response(request.body, {
      headers: { 'content-type': request.headers['content-type'] },
    }).formData()
    const image = form.get('image')
    if (!image?.name) return [400]
    const type = form.get('type') ?? 'input'
    const subfolder = form.get('subfolder') ?? ''
    const folder = resolve(folders[type], subfolder)
    if (!`${folder}${sep}`.startsWith(folders[type] + sep)) return [400]
    await mkdir(folder, { recursive: true })
    const { name: stem, ext } = parse(image.name)
    let name = image.name
    let content = Buffer.from(await image.arrayBuffer())
    const isOther = async (file) => existsSync(file) && !(await readFile(file)).equals(content)
    if (form.get('overwrite') !== 'true')
      for (let copy = 1; await isOther(join(folder, name)); copy += 1) name = `${stem} (${copy})${ext}`
    if (isMask) {
      const { filename, subfolder: place = '', type: kind = 'output' } = JSON.parse(form.get('original_ref'))
      const original = join(folders[kind], place, filename)
      if (!existsSync(original)) return [200, { name, subfolder, type }]
      content = await withAlphaOf(await readFile(original), content)
    }
    await writeFile(join(folder, name), content)
    return [200, { name, subfolder, type }]
  }

  async function answer(request, url, path) {
    const known = `${request.method} ${path}`
    if (known === 'POST /upload/image' || known === 'POST /upload/mask') {
      const limit = Number(flags['max-upload-size'] ?? 100) * 2 ** 20
      return request.body.length > limit ? [413] : upload(request, path === '/upload/mask')
    }
    const past = /^GET \/history\/(.+)$/.exec(known)
    if (past) return [200, queue.past(past[1])]
    const node = /^GET \/object_info\/(.+)$/.exec(known)
    if (node) return [200, classes[node[1]] ? { [node[1]]: describe(node[1], folders) } : {}]
    const route = Object.hasOwn(routes, known) ? routes[known] : undefined
    if (!route) return [404]
    let body
    if (request.method === 'POST') {
      try {
        body = JSON.parse(request.body.toString())
      } catch {
        if (path !== '/interrupt') return [500]
      }
    }
    return route(body, url)
  }

  const cors = flags['enable-cors-header']
  const server = createServer(async (request, response) => {
    const url = new URL(request.url, 'http://127.0.0.1')
    const path = url.pathname.replace(/^\/api(?=\/)/, '')
    const reply = (status, content, headers = {}) => {
      const isFile = Buffer.isBuffer(content)
      const type = isFile ? 'application/octet-stream' : 'application/json'
      // A page can't read these.
      const foreign = cors &&
        status !== 413 &&
        status !== 500 && {
          'Access-Control-Allow-Origin': cors,
          'Access-Control-Allow-Headers': 'Content-Type, Authorization',
        }
      response.writeHead(status, { ...(content !== undefined && { 'Content-Type': type }), ...foreign, ...headers })
      response.end(content === undefined || isFile ? content : JSON.stringify(content))
    }
    const parts = []
    for await (const part of request) parts.push(part)
    request.body = Buffer.concat(parts)
    if (path === '/fake/requests') return reply(200, requests)
    if (path === '/fake/messages') return reply(200, messages)
    if (path === '/fake/behaviour') return reply(200, Object.assign(behaviour, JSON.parse(request.body.toString())))
    const isText = /json/.test(request.headers['content-type'] ?? '')
    requests.push({
      at: Date.now(),
      method: request.method,
      path,
      headers: request.headers,
      ...(isText && { body: readJson(request.body) }),
    })
    if (request.method === 'OPTIONS' && cors) return reply(200)
    if (isForeign(request)) return reply(403)
    if (guarded && path === '/zmbx/launch') {
      if (url.searchParams.get('launch_token') !== token) return reply(401)
      return reply(302, undefined, {
        Location: '/',
        'Set-Cookie': `zmbx_session=${token}; HttpOnly; Path=/; SameSite=Strict`,
      })
    }
    if (guarded && !mayEnter(request, url))
      return request.method === 'GET' && path === '/queue' ? reply(200, {}) : reply(401)
    const [status, content] = await answer(request, url, path).catch((error) => [500, { error: String(error) }])
    return reply(status, content)
  })

  function isForeign({ headers }) {
    const { origin, host } = headers
    return !cors && origin !== undefined && origin !== 'null' && new URL(origin).host !== host
  }
  function mayEnter({ headers }, url) {
    const cookie = /(?:^|; )zmbx_session=([^;]+)/.exec(headers.cookie ?? '')?.[1]
    return [headers.authorization?.replace(/^Bearer /, ''), url.searchParams.get('token'), cookie].includes(token)
  }

  const upgrades = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, connection, head) => {
    const url = new URL(request.url, 'http://127.0.0.1')
    requests.push({ method: 'GET', path: url.pathname, query: url.search })
    if (!/^(\/api)?\/ws$/.test(url.pathname) || (guarded && !mayEnter(request, url)) || isForeign(request)) {
      connection.end('HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n')
      return
    }
    upgrades.handleUpgrade(request, connection, head, (socket) => {
      const sid = url.searchParams.get('clientId') || crypto.randomUUID()
      sockets.set(sid, socket)
      socket.send(JSON.stringify({ type: 'status', data: { ...queue.status(), sid } }))
      const current = queue.current()
      if (current?.client === sid && current.node) {
        socket.send(JSON.stringify({ type: 'executing', data: { node: current.node } }))
      }
      socket.once('message', (text, isBinary) => {
        const first = isBinary ? undefined : readJson(text)
        socket.wantsMetadata = first?.type === 'feature_flags' && first.data?.supports_preview_metadata === true
      })
      // Whoever has taken over the id in the meantime goes deaf with it.
      socket.on('close', () => sockets.delete(sid))
    })
  })

  if (behaviour.bootMs) await delay(behaviour.bootMs)
  await new Promise((ready) => server.listen(Number(flags.port ?? 8188), '127.0.0.1', ready))
  const baseUrl = `http://127.0.0.1:${server.address().port}`
  // Whatever it prints comes there.
  console.error(`Starting server\n\nTo see the GUI go to: ${baseUrl}`)
  return { baseUrl, close: () => server.close() }
}

function fail(code, text) {
  console.error(text)
  process.exit(code)
}

function readJson(text) {
  try {
    return JSON.parse(text.toString())
  } catch {
    return undefined
  }
}

function previewFrame(jpeg, about, { wantsMetadata }) {
  const words = (...values) => {
    const buffer = Buffer.alloc(4 * values.length)
    values.forEach((value, index) => buffer.writeUInt32BE(value, 4 * index))
    return buffer
  }
  if (!wantsMetadata) return Buffer.concat([words(1, 1), jpeg])
  const text = Buffer.from(JSON.stringify({ ...about, image_type: 'image/jpeg' }))
  return Buffer.concat([words(4, text.length), text, jpeg])
}

/** The folders by kind, those that `extra_model_paths.yaml` names first. */
function modelFolders(root) {
  const folders = {}
  const add = (kind, folder) =>
    (folders[{ clip: 'text_encoders', unet: 'diffusion_models' }[kind] ?? kind] ??= []).push(folder)
  const file = join(root, 'extra_model_paths.yaml')
  let base = root
  let kind
  for (const line of existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []) {
    const [, name, value] = /^ {2,}(\w+):\s*(.*)$/.exec(line) ?? []
    if (name === 'base_path') base = resolve(root, value)
    else if (name && value !== '|') add(name, join(base, value))
    else if (name) kind = name
    else if (line.trim() && kind) add(kind, join(base, line.trim()))
  }
  const own = join(root, 'models')
  if (existsSync(own)) for (const name of readdirSync(own)) add(name, join(own, name))
  return folders
}

function customNodes(root) {
  const folder = join(root, 'custom_nodes')
  return existsSync(folder) ? readdirSync(folder).filter((name) => !name.endsWith('.disabled')) : []
}

function describe(name, folders) {
  const { required = {}, optional = {}, outputs, title, outputNode = false } = classes[name]
  const inputs = (specs) =>
    Object.fromEntries(
      Object.entries(specs).map(([input, { type, files, choices, ...options }]) => [
        input,
        [type === 'COMBO' ? (files ? filesOf(files, folders) : choices) : type, options],
      ]),
    )
  return {
    input: { required: inputs(required), optional: inputs(optional) },
    output: outputs.map(({ type }) => type),
    output_name: outputs.map((output) => output.name),
    name,
    display_name: title ?? name,
    output_node: outputNode,
  }
}

if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) await startFakeComfyUi(process.argv.slice(2))
