/**
 * Telegram's web interface for one bot, as far as the Home Agent uses it, as strict as its documentation: updates that come
 * again until the next ones are asked for, limits of length, size and pace, refusals in its own words. Tests speak as the
 * person at the phone.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import sharp from 'sharp'
import { readMarkup } from './telegramMarkup.ts'

interface TelegramCall {
  method: string
  fields: Record<string, unknown>
}

interface ShownMessage {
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
const NUMBERS_IN_WEEK = 100_000
const FILE_METHODS = ['sendPhoto', 'sendVideo', 'sendVoice', 'sendAudio', 'sendDocument']
const TEXT_METHODS = ['sendMessage', 'editMessageText', 'sendMessageDraft']
const CHAT_METHODS = [...TEXT_METHODS, ...FILE_METHODS, 'sendChatAction']
const METHODS = [
  'getMe',
  'deleteWebhook',
  'setMyCommands',
  'getUpdates',
  'getFile',
  'answerCallbackQuery',
  ...CHAT_METHODS,
]
const VOICE_FILE = /\.(ogg|mp3|m4a)$/
const MEGABYTE = 1024 ** 2
/** Messages to one chat: so many at once, and then one a second. */
const BURST = 20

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
  let waiting: { answer: () => void; giveWay: () => void } | undefined
  const persons = new Set([42])
  const taps = new Set<string>()
  let sentAhead = 0
  let lastSent = 0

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
    const { fields, file } = parse(request, content)
    calls.push({ method, fields })
    const planned = refusals.findIndex((one) => one.method === method)
    if (planned >= 0) return void refuse(refusals.splice(planned, 1)[0]!.refusal)
    const refusal = (await check(method, fields, file)) ?? checkPace(method)
    if (refusal) return void refuse(refusal)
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
    waiting?.giveWay()
    // Asking for later ones is what makes Telegram forget. After a quiet week a number of before says nothing.
    if (fields.offset !== undefined) {
      updates = updates.filter(({ update_id: id }) => id >= offset || offset - id > NUMBERS_IN_WEEK)
    }
    const end = () => {
      clearTimeout(timer)
      if (waiting === mine) waiting = undefined
    }
    const mine = {
      answer() {
        end()
        answer(updates.slice(0, 100))
      },
      giveWay() {
        end()
        refuse({
          status: 409,
          description:
            'Conflict: terminated by other getUpdates request; make sure that only one bot instance is running',
        })
      },
    }
    const timer = setTimeout(mine.answer, Number(fields.timeout ?? 0) * 1000)
    waiting = mine
    request.socket.once('close', end)
    if (updates.length > 0) mine.answer()
  }

  function carryOut(method: string, fields: Record<string, unknown>): unknown {
    if (method === 'getMe') return { id: 123456789, is_bot: true, first_name: 'Home', username: 'home_bot' }
    if (method === 'getFile') return { file_path: String(fields.file_id) }
    if (method === 'editMessageText') {
      const message = shown.find(({ message_id: id }) => id === Number(fields.message_id))!
      return Object.assign(message, { text: fields.text, buttons: buttonsOf(fields) })
    }
    if (!method.startsWith('send') || method === 'sendMessageDraft' || method === 'sendChatAction') return true
    const kind = ['photo', 'video', 'voice', 'audio', 'document'].find((name) => name in fields)
    const file = kind === 'voice' && !VOICE_FILE.test(String(fields.voice)) ? 'document' : kind
    const message: ShownMessage = {
      message_id: nextMessage++,
      text: String(fields.text ?? fields.caption ?? ''),
      buttons: buttonsOf(fields),
      ...(file && { file }),
    }
    shown.push(message)
    return { ...message, date: now(), chat: { id: Number(fields.chat_id), type: 'private' } }
  }

  async function check(method: string, fields: Record<string, unknown>, file?: Buffer): Promise<Refusal | undefined> {
    if (!METHODS.includes(method)) return { status: 404, description: 'Not Found' }
    if (file && file.length > 50 * MEGABYTE) return { status: 413, description: 'Request Entity Too Large' }
    const reason =
      checkTarget(method, fields) ??
      checkText(method, fields) ??
      checkButtons(fields) ??
      (FILE_METHODS.includes(method) ? await checkFile(method, file) : undefined) ??
      (method === 'editMessageText' ? checkEdit(fields) : undefined)
    return reason ? { status: 400, description: `Bad Request: ${reason}` } : undefined
  }

  function checkTarget(method: string, fields: Record<string, unknown>): string | undefined {
    if (CHAT_METHODS.includes(method) && !persons.has(Number(fields.chat_id))) return 'chat not found'
    if (method === 'sendMessageDraft' && !(Number.isInteger(fields.draft_id) && fields.draft_id)) {
      return 'draft_id must be a number other than 0'
    }
    if (method === 'answerCallbackQuery' && !taps.delete(String(fields.callback_query_id))) {
      return 'query is too old and response timeout expired or query ID is invalid'
    }
    if (method !== 'getFile') return undefined
    const file = files.get(String(fields.file_id))
    if (!file) return 'invalid file_id'
    return file.length > 20 * MEGABYTE ? 'file is too big' : undefined
  }

  function checkEdit(fields: Record<string, unknown>): string | undefined {
    const message = shown.find(({ message_id: id }) => id === Number(fields.message_id))
    if (!message) return 'message to edit not found'
    const isSame = message.text === fields.text && JSON.stringify(message.buttons) === JSON.stringify(buttonsOf(fields))
    return isSame
      ? 'message is not modified: specified new message content and reply markup are exactly the same as a current content and reply markup of the message'
      : undefined
  }

  function checkPace(method: string): Refusal | undefined {
    if (method !== 'sendMessage' && !FILE_METHODS.includes(method)) return undefined
    sentAhead = Math.max(0, sentAhead - (performance.now() - lastSent) / 1000) + 1
    lastSent = performance.now()
    if (sentAhead <= BURST) return undefined
    sentAhead -= 1
    return { status: 429, description: 'Too Many Requests: retry after 1', parameters: { retry_after: 1 } }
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
      persons.add(id)
      tell({ message: { message_id: nextMessage++, date: now(), ...person(id), ...(text && { text }), ...more } })
    },
    /** Taps a button of the newest message that has one with this label. */
    tap(label: string, id = 42): void {
      const call = calls.findLast(({ fields }) => buttonsOf(fields).flat().includes(label))!
      const { message_id } = shown.findLast(({ buttons }) => buttons.flat().includes(label)) ?? { message_id: 1 }
      const { inline_keyboard: rows } = call.fields.reply_markup as Keyboard
      const data = rows.flat().find(({ text }) => text === label)!.callback_data
      const tap = `tap ${nextUpdate}`
      taps.add(tap)
      tell({ callback_query: { id: tap, from: { id }, data, message: { message_id, ...person(id) } } })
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

/** As the person reads it, in the units that Telegram counts. */
function checkText(method: string, fields: Record<string, unknown>): string | undefined {
  const isCaption = !TEXT_METHODS.includes(method)
  const written = String((isCaption ? fields.caption : fields.text) ?? '')
  try {
    const text = (fields.parse_mode === 'HTML' ? readMarkup(written) : written).trim()
    if (text.length > (isCaption ? 1024 : 4096))
      return isCaption ? 'message caption is too long' : 'message is too long'
    return text || isCaption ? undefined : 'message text is empty'
  } catch (error) {
    return (error as Error).message
  }
}

function checkButtons(fields: Record<string, unknown>): string | undefined {
  const buttons = (fields.reply_markup as Keyboard | undefined)?.inline_keyboard.flat() ?? []
  if (buttons.some(({ text }) => !text.trim())) return "can't parse inline keyboard button: Text buttons are unallowed"
  const lengths = buttons.map(({ callback_data: data }) => Buffer.byteLength(data))
  return lengths.some((length) => length < 1 || length > 64) ? 'BUTTON_DATA_INVALID' : undefined
}

async function checkFile(method: string, file: Buffer | undefined): Promise<string | undefined> {
  if (!file) return 'there is no file in the request'
  if (file.length === 0) return 'file must be non-empty'
  if (method !== 'sendPhoto') return undefined
  if (file.length > 10 * MEGABYTE) return 'file is too big'
  const picture = await sharp(file)
    .metadata()
    .catch(() => undefined)
  if (!picture) return 'IMAGE_PROCESS_FAILED'
  const { width, height } = picture
  const isOdd = width + height > 10_000 || Math.max(width, height) > 20 * Math.min(width, height)
  return isOdd ? 'PHOTO_INVALID_DIMENSIONS' : undefined
}

const now = () => Math.floor(Date.now() / 1000)

async function read(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = []
  for await (const piece of request) pieces.push(piece as Buffer)
  return Buffer.concat(pieces)
}

/** A file stands among the fields by its name. */
function parse(request: IncomingMessage, content: Buffer): { fields: Record<string, unknown>; file?: Buffer } {
  const boundary = /boundary=(.+)$/.exec(request.headers['content-type'] ?? '')?.[1]
  if (!boundary) return { fields: content.length > 0 ? JSON.parse(content.toString()) : {} }
  const fields: Record<string, unknown> = {}
  let file: Buffer | undefined
  for (const part of content.toString('latin1').split(`--${boundary}`).slice(1, -1)) {
    const [head = '', ...rest] = part.split('\r\n\r\n')
    const value = Buffer.from(rest.join('\r\n\r\n').replace(/\r\n$/, ''), 'latin1')
    const [, name = ''] = /name="([^"]+)"/.exec(head)!
    const fileName = /filename="([^"]*)"/.exec(head)?.[1]
    if (fileName !== undefined) file = value
    const isObject = name === 'reply_markup' || name === 'reply_parameters'
    fields[name] = fileName ?? (isObject ? JSON.parse(value.toString()) : value.toString())
  }
  return { fields, ...(file && { file }) }
}
