/**
 * Slack's web interface and its Socket Mode for one app, as far as the Home Agent uses them, as strict as its documentation:
 * envelopes that come again until they are acknowledged, sockets that are renewed, limits of length and form. Tests speak as
 * a person in the workspace.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'

interface SlackCall {
  method: string
  fields: Record<string, unknown>
}

interface SlackPost {
  ts: string
  text: string
  thread_ts?: string
  buttons: string[]
  edits: number
}

const BOT_TOKEN = 'xoxb-1111111111-2222222222-abcdefghij'
const APP_TOKEN = 'xapp-1-A0000000000-3333333333-abcdef'
const OWNER = 'U0OWNER'
const CONVERSATION = 'D0OWNER'
/** Of an envelope that nobody has acknowledged. */
const AGAIN_AFTER_MS = 3000
const PING = Buffer.from([0x89, 0])

export async function startSlack() {
  const calls: SlackCall[] = []
  /** What stands in the conversation of the owner and the bot. */
  const posts: SlackPost[] = []
  const history: Record<string, unknown>[] = []
  const files = new Map<string, string>()
  const refusals: { method: string; status: number; error: string; headers?: Record<string, string> }[] = []
  const reactions = new Set<string>()
  const uploads = new Map<string, { length: number; received?: number }>()
  const unacknowledged = new Map<string, object>()
  const sockets = new Set<Duplex>()
  let openings = 0
  let clock = 0

  const server = createServer((request, response) => {
    serve(request, response).catch((error) => response.writeHead(500).end(String(error)))
  })
  server.on('upgrade', (request: IncomingMessage, socket: Duplex) => {
    const accept = createHash('sha1')
      .update(`${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)
      .digest('base64')
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    )
    if (takeRefusal('socket')) return void socket.end()
    sockets.add(socket)
    socket
      .on('end', () => socket.end())
      .on('close', () => sockets.delete(socket))
      .on('error', () => {})
    readFrames(socket, (text) => unacknowledged.delete((JSON.parse(text) as { envelope_id: string }).envelope_id))
    openings++
    write(socket, { type: 'hello', num_connections: sockets.size, debug_info: {}, connection_info: {} })
    for (const envelope of unacknowledged.values()) write(socket, envelope)
    socket.write(PING)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const origin = `127.0.0.1:${(server.address() as AddressInfo).port}`

  function takeRefusal(method: string) {
    const planned = refusals.findIndex((one) => one.method === method)
    return planned >= 0 ? refusals.splice(planned, 1)[0]! : undefined
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    let body = ''
    for await (const piece of request.setEncoding('latin1')) body += piece
    const path = request.url ?? ''
    const token = request.headers.authorization?.replace('Bearer ', '')
    if (path.startsWith('/upload/')) {
      uploads.get(path.slice('/upload/'.length))!.received = body.length
      return void response.end(`OK - ${body.length}`)
    }
    if (path.startsWith('/files/')) {
      const isAllowed = token === BOT_TOKEN
      response.setHeader('Content-Type', isAllowed ? 'application/octet-stream' : 'text/html')
      return void response.end(isAllowed ? files.get(path.slice('/files/'.length)) : '<html>Sign in</html>')
    }
    const method = path.slice('/api/'.length)
    const text = Buffer.from(body, 'latin1').toString()
    const fields = fieldsOf(method, request.headers['content-type'] ?? '', text)
    calls.push({ method, fields })
    const refusal = takeRefusal(method)
    response.setHeader('Content-Type', 'application/json')
    if (refusal) {
      response.writeHead(refusal.status, refusal.headers)
      return void response.end(JSON.stringify({ ok: false, error: refusal.error }))
    }
    const wanted = method === 'apps.connections.open' ? APP_TOKEN : BOT_TOKEN
    if (token !== wanted) return void response.end(JSON.stringify({ ok: false, error: 'invalid_auth' }))
    const result = carryOut(method, fields)
    response.end(JSON.stringify(typeof result === 'string' ? { ok: false, error: result } : { ok: true, ...result }))
  }

  function carryOut(method: string, fields: Record<string, unknown>): object | string {
    switch (method) {
      case 'auth.test':
        return { team: 'Home', user_id: 'U0BOT', bot_id: 'B0BOT' }
      case 'users.info':
        return fields.user === OWNER ? { user: { id: OWNER, name: 'anna', real_name: 'Anna Berg' } } : 'user_not_found'
      case 'apps.connections.open':
        return { url: `ws://${origin}/socket/${randomUUID()}` }
      case 'conversations.open':
        return { channel: { id: `D${String(fields.users).slice(1)}` } }
      case 'conversations.history': {
        const found = history.filter(({ ts }) => String(ts) > String(fields.oldest)).toReversed()
        const start = Number(fields.cursor ?? 0)
        const end = start + Number(fields.limit ?? 100)
        const next = end < found.length ? String(end) : ''
        return { messages: found.slice(start, end), response_metadata: { next_cursor: next } }
      }
      case 'chat.postMessage': {
        if (fields.channel !== CONVERSATION && fields.channel !== OWNER) return 'channel_not_found'
        const refusal = refusalOf(fields)
        if (refusal) return refusal
        const post = { ts: nextTs(), text: String(fields.text), buttons: buttonsOf(fields), edits: 0 }
        posts.push({ ...post, ...(fields.thread_ts !== undefined && { thread_ts: String(fields.thread_ts) }) })
        return { channel: CONVERSATION, ts: post.ts }
      }
      case 'chat.update': {
        if (fields.channel !== CONVERSATION) return 'channel_not_found'
        const post = posts.find(({ ts }) => ts === fields.ts)
        if (!post) return 'message_not_found'
        const refusal = String(fields.text).length > 4000 ? 'msg_too_long' : refusalOf(fields)
        if (refusal) return refusal
        Object.assign(post, { text: fields.text, buttons: buttonsOf(fields), edits: post.edits + 1 })
        return { ts: post.ts, channel: fields.channel }
      }
      case 'reactions.add':
      case 'reactions.remove': {
        const reaction = `${String(fields.timestamp)} ${String(fields.name)}`
        if (method === 'reactions.remove') return reactions.delete(reaction) ? {} : 'no_reaction'
        if (![...posts, ...history].some(({ ts }) => ts === fields.timestamp)) return 'message_not_found'
        if (reactions.has(reaction)) return 'already_reacted'
        reactions.add(reaction)
        return {}
      }
      case 'files.getUploadURLExternal': {
        if (!fields.filename || !(Number(fields.length) > 0)) return 'invalid_arguments'
        const id = `F${uploads.size}`
        uploads.set(id, { length: Number(fields.length) })
        return { upload_url: `http://${origin}/upload/${id}`, file_id: id }
      }
      case 'files.completeUploadExternal': {
        if (fields.channel_id !== CONVERSATION) return 'invalid_arguments'
        const sent = JSON.parse(String(fields.files)) as { id: string }[]
        if (!sent.every(({ id }) => uploads.get(id)?.received === uploads.get(id)?.length)) return 'invalid_arguments'
        posts.push({ ts: nextTs(), text: String(fields.initial_comment ?? ''), buttons: [], edits: 0 })
        return { files: sent }
      }
      case 'files.info':
        if (!uploads.has(String(fields.file))) return 'file_not_found'
        return { file: { shares: { private: { [CONVERSATION]: [{ ts: posts.at(-1)!.ts }] } } } }
      default:
        return 'unknown_method'
    }
  }

  const nextTs = () => `${(clock = Math.max(clock + 1, Math.floor(Date.now() / 1000)))}.000100`

  function tell(type: string, payload: object): void {
    const envelope = { envelope_id: randomUUID(), type, payload, accepts_response_payload: false }
    const deliver = () => {
      const [socket] = [...sockets].slice(-1)
      if (socket) write(socket, envelope)
    }
    deliver()
    // Taps and commands don't come again: the person sees an error.
    if (type !== 'events_api') return
    unacknowledged.set(envelope.envelope_id, envelope)
    setTimeout(() => unacknowledged.has(envelope.envelope_id) && deliver(), AGAIN_AFTER_MS).unref()
  }

  return {
    url: `http://${origin}/api`,
    botToken: BOT_TOKEN,
    appToken: APP_TOKEN,
    owner: OWNER,
    calls,
    posts,
    openings: () => openings,
    connections: () => sockets.size,
    /** More fields as Slack names them. */
    say(text: string, user = OWNER, more: object = {}): string {
      const ts = nextTs()
      const event = { type: 'message', channel_type: 'im', channel: `D${user.slice(1)}`, user, text, ts, ...more }
      if (!('thread_ts' in more)) history.push(event)
      tell('events_api', { event_id: `Ev${ts}`, event })
      return ts
    },
    /** While no socket was open, and long ago. */
    sayUnheard(text: string): void {
      history.push({ type: 'message', user: OWNER, text, ts: nextTs() })
    },
    command(command: string, text = '', user = OWNER): void {
      tell('slash_commands', { command, text, user_id: user, channel_id: 'C0ELSEWHERE' })
    },
    tap(value: string, user = OWNER): void {
      const message = { ts: posts.at(-1)?.ts }
      tell('interactive', { type: 'block_actions', user: { id: user }, message, actions: [{ action_id: 'x', value }] })
    },
    /** Slack announces that it closes the socket. */
    renew(reason = 'refresh_requested'): void {
      for (const socket of sockets) write(socket, { type: 'disconnect', reason })
    },
    dropSockets(): void {
      for (const socket of sockets) socket.destroy()
    },
    addFile(name: string, content: string): object {
      files.set(name, content)
      return { name, mimetype: 'image/png', url_private_download: `http://${origin}/files/${name}` }
    },
    refuseNext: (method: string, error: string, status = 200, headers?: Record<string, string>) =>
      void refusals.push({ method, error, status, ...(headers && { headers }) }),
    async stop() {
      for (const socket of sockets) socket.destroy()
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

export type FakeSlack = Awaited<ReturnType<typeof startSlack>>

/** Files are told of in forms alone, where objects are JSON. */
function fieldsOf(method: string, type: string, text: string): Record<string, unknown> {
  if (type.includes('json')) return method.startsWith('files.') ? {} : JSON.parse(text || '{}')
  const fields: Record<string, unknown> = Object.fromEntries(new URLSearchParams(text))
  return typeof fields.blocks === 'string' ? { ...fields, blocks: JSON.parse(fields.blocks) } : fields
}

interface Block {
  type: string
  text?: { text: string }
  elements?: { text: { text: string }; value?: string; action_id?: string }[]
}

/** What a message with this text and these blocks is refused with. */
function refusalOf({ text, blocks }: Record<string, unknown>): string | undefined {
  if (!blocks) return text ? undefined : 'no_text'
  const isWell = (block: Block) => {
    const { length } = block.text?.text ?? ''
    if (block.type === 'section') return length > 0 && length <= 3000
    const buttons = block.elements ?? []
    return (
      block.type === 'actions' &&
      buttons.length > 0 &&
      buttons.length <= 25 &&
      new Set(buttons.map((button) => button.action_id)).size === buttons.length &&
      buttons.every(
        ({ text: label, value = '', action_id: id = '' }) =>
          label.text && label.text.length <= 75 && value.length <= 2000 && id && id.length <= 255,
      )
    )
  }
  return (blocks as Block[]).length <= 50 && (blocks as Block[]).every(isWell) ? undefined : 'invalid_blocks'
}

function buttonsOf({ blocks }: Record<string, unknown>): string[] {
  const found = (blocks ?? []) as Block[]
  return found.flatMap(({ elements }) => elements?.map(({ text }) => text.text) ?? [])
}

function write(socket: Duplex, message: object): void {
  const content = Buffer.from(JSON.stringify(message))
  const head = content.length < 126 ? [content.length] : [126, content.length >> 8, content.length & 255]
  socket.write(Buffer.concat([Buffer.from([0x81, ...head]), content]))
}

/** Short messages, masked as a client has to. */
function readFrames(socket: Duplex, onText: (text: string) => void): void {
  let rest = Buffer.alloc(0)
  socket.on('data', (piece: Buffer) => {
    rest = Buffer.concat([rest, piece])
    while (rest.length >= 6) {
      const length = rest[1]! & 0x7f
      if (!(rest[1]! & 0x80)) return void socket.destroy(new Error('A client masks what it sends'))
      if (rest.length < 6 + length) return
      const [mask, content] = [rest.subarray(2, 6), rest.subarray(6, 6 + length)]
      if ((rest[0]! & 15) === 1) onText(Buffer.from(content.map((byte, index) => byte ^ mask[index % 4]!)).toString())
      rest = rest.subarray(6 + length)
    }
  })
}
