/**
 * Telegram's web interface for one bot, as far as the Home Agent uses it: updates that come again until the next ones are
 * asked for, limits of length, refusals in its own words. Tests speak as the person at the phone.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface TelegramCall {
  method: string
  fields: Record<string, unknown>
}

export interface ShownMessage {
  message_id: number
  text: string
  buttons: string[][]
  /** The field in which a file came. */
  file?: string
}

interface Refusal {
  status: number
  description: string
  parameters?: { retry_after: number }
}

const TOKEN = '123456789:AAEhBP0av28aWy3nTqDMtrzvnsDz0s4zv5k'
const LIMITS: Record<string, number> = { sendMessage: 4096, editMessageText: 4096, sendMessageDraft: 4096 }
const NUMBERS_IN_WEEK = 100_000
const TAGS = 'b i u s code pre a blockquote'.split(' ')

export async function startTelegram() {
  const calls: TelegramCall[] = []
  /** What the person sees, in order. */
  const shown: ShownMessage[] = []
  const files = new Map<string, Buffer>()
  const refusals: { method: string; refusal: Refusal }[] = []
  let unanswered: string[] = []
  let updates: { update_id: number }[] = []
  let nextUpdate = 7_000_001
  let nextMessage = 1
  let waiting: { answer: () => void; offset: number } | undefined

  const server = createServer((request, response) => {
    serve(request, response).catch((error) => response.writeHead(500).end(String(error)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, bot, ...rest] = (request.url ?? '').split('/')
    const content = await read(request)
    if (bot === 'file') {
      const file = files.get(rest.slice(1).join('/'))
      return void response.writeHead(file ? 200 : 404).end(file)
    }
    const method = rest.join('/')
    const answer = (result: unknown) => response.end(JSON.stringify({ ok: true, result }))
    const refuse = ({ status, description, parameters }: Refusal) =>
      response.writeHead(status).end(JSON.stringify({ ok: false, error_code: status, description, parameters }))
    if (bot !== `bot${TOKEN}`) return void refuse({ status: 401, description: 'Unauthorized' })
    const fields = parse(request, content)
    calls.push({ method, fields })
    const planned = refusals.findIndex((one) => one.method === method)
    if (planned >= 0) return void refuse(refusals.splice(planned, 1)[0]!.refusal)
    const refusal = check(method, fields)
    if (refusal) return void refuse({ status: 400, description: `Bad Request: ${refusal}` })
    if (method === 'getUpdates') return waitForUpdates(fields, request, answer, refuse)
    const result = carryOut(method, fields)
    if (!unanswered.includes(method)) return void answer(result)
    unanswered = unanswered.filter((one) => one !== method)
    request.socket.destroy()
  }

  function waitForUpdates(
    fields: Record<string, unknown>,
    request: IncomingMessage,
    answer: (result: unknown) => void,
    refuse: (refusal: Refusal) => void,
  ): void {
    const offset = Number(fields.offset ?? 0)
    if (waiting) {
      const description =
        'Conflict: terminated by other getUpdates request; make sure that only one bot instance is running'
      return refuse({ status: 409, description })
    }
    // Asking for later ones is what makes Telegram forget. After a quiet week a number of before says nothing.
    if (fields.offset !== undefined) {
      updates = updates.filter(({ update_id: id }) => id >= offset || offset - id > NUMBERS_IN_WEEK)
    }
    const finish = () => {
      clearTimeout(timer)
      waiting = undefined
      answer(updates.slice(0, 100))
    }
    const timer = setTimeout(finish, Number(fields.timeout ?? 0) * 1000)
    waiting = { answer: finish, offset }
    request.socket.once('close', () => {
      clearTimeout(timer)
      if (waiting?.answer === finish) waiting = undefined
    })
    if (updates.length > 0) finish()
  }

  function carryOut(method: string, fields: Record<string, unknown>): unknown {
    if (method === 'getMe') return { id: 123456789, is_bot: true, first_name: 'Home', username: 'home_bot' }
    if (method === 'getFile') return { file_path: String(fields.file_id) }
    if (method === 'editMessageText') {
      const message = shown.find(({ message_id: id }) => id === Number(fields.message_id))!
      return Object.assign(message, { text: fields.text, buttons: buttonsOf(fields) })
    }
    if (!method.startsWith('send') || method === 'sendMessageDraft' || method === 'sendChatAction') return true
    const file = ['photo', 'video', 'voice', 'audio', 'document'].find((name) => name in fields)
    const message: ShownMessage = {
      message_id: nextMessage++,
      text: String(fields.text ?? fields.caption ?? ''),
      buttons: buttonsOf(fields),
      ...(file && { file }),
    }
    shown.push(message)
    return { ...message, date: now(), chat: { id: Number(fields.chat_id), type: 'private' } }
  }

  function check(method: string, fields: Record<string, unknown>): string | undefined {
    const text = String(fields.text ?? '')
    const limit = LIMITS[method]
    if (fields.parse_mode === 'HTML') {
      const unknown = [...text.matchAll(/<\/?([\w-]+)/g)].find(([, tag]) => !TAGS.includes(tag!))
      if (unknown) return `can't parse entities: Unsupported start tag "${unknown[1]}" at byte offset ${unknown.index}`
      const open: string[] = []
      for (const [, end, tag] of text.matchAll(/<(\/?)([\w-]+)[^>]*>/g)) {
        const isMisplaced = open.includes('code') || (tag === 'blockquote' && open.includes('blockquote'))
        if (!end && isMisplaced) return `can't parse entities: Unexpected start tag "${tag}"`
        if (!end) open.push(tag!)
        else if (open.pop() !== tag) return `can't parse entities: Unexpected end tag "${tag}"`
      }
      if (open.length > 0) return `can't parse entities: Can't find end tag corresponding to start tag "${open[0]}"`
    }
    if (limit && readable(text, fields).length > limit) return 'message is too long'
    if (limit && !readable(text, fields).trim()) return 'message text is empty'
    if (String(fields.caption ?? '').length > 1024) return 'message caption is too long'
    if (method !== 'editMessageText') return undefined
    const message = shown.find(({ message_id: id }) => id === Number(fields.message_id))
    if (!message) return 'message to edit not found'
    const isSame = message.text === fields.text && JSON.stringify(message.buttons) === JSON.stringify(buttonsOf(fields))
    return isSame
      ? 'message is not modified: specified new message content and reply markup are exactly the same as a current content and reply markup of the message'
      : undefined
  }

  function tell(update: object): void {
    updates.push({ update_id: nextUpdate++, ...update })
    waiting?.answer()
  }

  const person = (id: number) => ({ from: { id, is_bot: false }, chat: { id, type: 'private' } })

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    token: TOKEN,
    calls,
    shown,
    /** The drafts as they were shown. */
    drafts: () => calls.filter(({ method }) => method === 'sendMessageDraft').map(({ fields }) => String(fields.text)),
    /** A message of the person with this id; more fields as Telegram names them. */
    say(text: string, id = 42, more: object = {}): void {
      tell({ message: { message_id: nextMessage++, date: now(), ...person(id), ...(text && { text }), ...more } })
    },
    /** Taps a button of the newest message that has one with this label. */
    tap(label: string, id = 42): void {
      const call = calls.findLast(({ fields }) => buttonsOf(fields).flat().includes(label))!
      const { message_id } = shown.findLast(({ buttons }) => buttons.flat().includes(label)) ?? { message_id: 1 }
      const { inline_keyboard: rows } = call.fields.reply_markup as Keyboard
      const data = rows.flat().find(({ text }) => text === label)!.callback_data
      tell({ callback_query: { id: 'tap', from: { id }, data, message: { message_id, ...person(id) } } })
    },
    addFile: (id: string, content: string | Buffer) => void files.set(id, Buffer.from(content)),
    /** The next call of the method. */
    refuseNext: (method: string, refusal: Refusal) => void refusals.push({ method, refusal }),
    /** The next call of the method is taken, and the connection breaks before its answer. */
    breakNext: (method: string) => void unanswered.push(method),
    /** After a quiet week. */
    restartUpdateIds: (first: number) => void (nextUpdate = first),
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

export type FakeTelegram = Awaited<ReturnType<typeof startTelegram>>

interface Keyboard {
  inline_keyboard: { text: string; callback_data: string }[][]
}

function buttonsOf(fields: Record<string, unknown>): string[][] {
  const keyboard = fields.reply_markup as Keyboard | undefined
  return keyboard?.inline_keyboard.map((row) => row.map(({ text }) => text)) ?? []
}

/** Tags don't count, and an entity is one sign. */
function readable(text: string, fields: Record<string, unknown>): string {
  return fields.parse_mode === 'HTML' ? text.replace(/<[^>]*>/g, '').replace(/&#?\w+;/g, '.') : text
}

const now = () => Math.floor(Date.now() / 1000)

async function read(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = []
  for await (const piece of request) pieces.push(piece as Buffer)
  return Buffer.concat(pieces)
}

function parse(request: IncomingMessage, content: Buffer): Record<string, unknown> {
  const boundary = /boundary=(.+)$/.exec(request.headers['content-type'] ?? '')?.[1]
  if (!boundary) return content.length > 0 ? JSON.parse(content.toString()) : {}
  const parts = content.toString('latin1').split(`--${boundary}`).slice(1, -1)
  return Object.fromEntries(
    parts.map((part) => {
      const [head = '', ...rest] = part.split('\r\n\r\n')
      const value = rest.join('\r\n\r\n').replace(/\r\n$/, '')
      const text = Buffer.from(value, 'latin1').toString()
      const name = /name="([^"]+)"/.exec(head)![1]
      return [name, name === 'reply_markup' || name === 'reply_parameters' ? JSON.parse(text) : text]
    }),
  )
}
