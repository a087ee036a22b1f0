/** The page on the home network, as browsers and strangers meet it. */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { startService, withShared, type Service } from './startService.ts'

type Event = Record<string, unknown> & { type: string }

let state: string
/**
 * Stays the same for a whole test, so a page that was open meets the next service at the same
 * address.
 */
let port: number
beforeEach(async () => {
  state = temporaryFolder()
  port = await findFreePort(43000, 44000)
})

/**
 * A second call within a test starts a service on the same folder and port, as a restart would.
 */
async function start(password = 'moss') {
  const service = await startService({
    folder: join(import.meta.dirname, '..', '..', 'backends', 'home-agent-backend'),
    env: { ZMBX_STATE_DIR: state },
  })
  onTestFinished(() => service.stop())
  await configure(service, password)
  // The type suits most answers, though a poll gives a list; where its length matters, the caller
  // casts it.
  const channel = async (path: string, body?: object) =>
    (await (await service.call(`/channel/local-web${path}`, body)).json()) as Record<string, unknown>
  return { service, send: (action: string, payload: object) => channel(`/send/${action}`, payload), channel }
}
/**
 * Also called for a service that is already running, to change its password.
 */
const configure = (service: Service, password: string) =>
  service.call('/channel/local-web/config', { password, port: String(port) })

const address = (path: string) => `http://127.0.0.1:${port}${path}`
const post = (path: string, body: object, headers = {}) =>
  fetch(address(path), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })

async function signIn(password = 'moss') {
  const answer = await post('/sign-in', { password })
  expect(answer.status).toBe(204)
  // fetch keeps no cookies, so the pair of name and value is taken from the answer and sent along
  // by hand. What follows the first semicolon is meant for browsers.
  const headers = { Cookie: answer.headers.get('Set-Cookie')!.split(';')[0]! }
  return {
    headers,
    say: (body: object) => post('/messages', body, headers),
    get: (path: string, more = {}) => fetch(address(path), { headers: { ...headers, ...more } }),
    /** What has happened behind the last event, until one of this type. */
    async follow(until: string, after = '') {
      const stream = await fetch(address(`/events?after=${after}`), { headers })
      const events: Event[] = []
      // A chunk can end anywhere, even within an event, so the text is gathered until the blank
      // line that ends one. The decoder stream likewise holds back half a character.
      let [text, last] = ['', after]
      for await (const chunk of stream.body!.pipeThrough(new TextDecoderStream())) {
        text += chunk
        for (let end; (end = text.indexOf('\n\n')) >= 0; text = text.slice(end + 2)) {
          // The id is optional, and anything without a data line gives null and is passed over.
          // Events of type 'run' are left out of the list, but their id still counts as the last
          // one.
          const [, id, data] = /^(?:id: (.+)\n)?data: (.+)$/.exec(text.slice(0, end)) ?? []
          if (id) last = id
          const event = JSON.parse(data ?? 'null') as Event | null
          if (event && event.type !== 'run') events.push(event)
        }
        // Looked at after the whole chunk, so events right behind the wanted one are in the list,
        // too. Leaving the loop cancels the stream. If the service closes it first, the function
        // returns what it has.
        if (events.some(({ type }) => type === until)) break
      }
      return { events, last }
    },
  }
}

test('nothing but the page itself is for whoever has not signed in', async () => {
  const { send, service, channel } = await start()
  // There must be a picture first, so that its address can be tried without having signed in.
  await send('photo', { base64: 'iVBORw0=' })
  const phone = await signIn()
  const { events } = await phone.follow('media')
  const picture = String(events[0]!.url)
  const status = async (path: string, headers = {}) => (await fetch(address(path), { headers })).status
  // Differs from the valid cookie in a single digit, so the service has to check the value and not
  // just its form.
  const forged = { Cookie: phone.headers.Cookie.replace(/=\d/, '=9') }
  for (const headers of [{}, forged]) {
    expect([
      await status('/', headers),
      await status('/session', headers),
      await status('/events', headers),
      await status(picture, headers),
      await status('/../web_api.py', headers),
      (await post('/messages', { key: 'a', text: 'Hello' }, headers)).status,
    ]).toEqual([200, 401, 401, 401, 401, 401])
  }
  // Cookies of other programs on this computer come along.
  expect(await status('/session', { Cookie: `theme={"a":1}; x/y=2; ${phone.headers.Cookie}` })).toBe(204)

  // A form on another page can send this, with the cookie.
  const form = await fetch(address('/messages'), {
    method: 'POST',
    headers: { ...phone.headers, 'Content-Type': 'text/plain' },
    body: '{"key":"b","text":"Hello"}',
  })
  // The picture is given out for the same cookie, so the refusal is due to the content type. The
  // empty poll shows that the message wasn't taken in spite of it.
  expect([form.status, await channel('/poll'), await status(picture, phone.headers)]).toEqual([401, [], 200])

  // With the password goes everybody who knew it, and who listens at that moment.
  const listening = phone.follow('never').catch(() => {})
  await configure(service, 'fern')
  // No event has the type 'never', so this ends only when the service closes the stream.
  await listening
  expect(await status('/session', phone.headers)).toBe(401)
})

test('a stranger can take neither the memory of the service nor the connections of others', async () => {
  await start()
  const strangers: Socket[] = []
  onTestFinished(() => strangers.forEach((socket) => socket.destroy()))
  // The local address decides as whom the service sees the caller. Errors are ignored because
  // being thrown out is expected, and resume() discards what comes, without which the socket would
  // not notice its end.
  const reach = (localAddress = '127.0.0.1') => {
    const socket = connect({ port, host: '127.0.0.1', localAddress })
      .on('error', () => {})
      .resume()
    strangers.push(socket)
    return socket
  }
  const answerTo = async (request: string, localAddress?: string) => {
    const socket = reach(localAddress)
    socket.write(request)
    // Behind the nine characters of 'HTTP/1.1 ' come the three digits of the status.
    return String((await once(socket, 'data'))[0]).slice(9, 12)
  }
  const signIn = 'POST /sign-in HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\n'
  // A length below zero would be read for ever, and a body in pieces has none.
  expect(await answerTo(`${signIn}Content-Length: -1\r\n\r\n`)).toBe('400')
  // One piece of 0x4000 = 16,384 spaces. It is refused for its missing length, without waiting for
  // a last piece.
  expect(await answerTo(`${signIn}Transfer-Encoding: chunked\r\n\r\n4000\r\n${' '.repeat(0x4000)}\r\n`)).toBe('413')

  // One after another: the system drops what a busy service can't take at once, and tries it again a second later.
  const silent: Socket[] = []
  while (silent.length < 220) {
    const socket = reach()
    await once(socket, 'connect')
    silent.push(socket)
  }
  // A socket that has closed already doesn't report it again, so waiting for the event alone could
  // last for ever.
  const closed = (socket: Socket) => socket.closed || once(socket, 'close')
  // The last of the 220 is turned away, as one address gets only so many places. Another address
  // is still served, although the silent ones are there.
  await closed(silent.at(-1)!)
  expect(await answerTo('GET / HTTP/1.1\r\nHost: a\r\n\r\n', '127.0.0.2')).toBe('200')
  // Whoever says nothing doesn't keep a place for long.
  await Promise.all(silent.map(closed))
  expect(await answerTo('GET / HTTP/1.1\r\nHost: a\r\n\r\n')).toBe('200')
})

test('connections that break off at once end the page for nobody', async () => {
  await start()
  for (let count = 0; count < 20; count++) {
    const socket = connect({ port, host: '127.0.0.1' }).on('error', () => {})
    await once(socket, 'connect')
    // Sends a reset instead of an orderly end, so the service meets the error while it takes up
    // the connection.
    socket.resetAndDestroy()
  }
  expect((await fetch(address('/'))).status).toBe(200)
})

test('guessing becomes slow, for right passwords too', async () => {
  await start()
  const signInWith = (password: string) => post('/sign-in', { password })
  const statuses = []
  // One after another, so each wrong guess is counted before the next. The first five get a plain
  // refusal.
  for (let count = 0; count < 5; count++) statuses.push((await signInWith(`guess ${count}`)).status)
  // Both within the first pause, which is a second long.
  const [guess, right] = await Promise.all([signInWith('guess 5'), signInWith('moss')])
  expect([...statuses, guess.status, right.status]).toEqual([403, 403, 403, 403, 403, 429, 429])
  expect(right.headers.get('Retry-After')).toBe('1')
  // The question is repeated during the pause, so an attempt that is turned away must not start
  // the pause anew, or the right password would never get through.
  await expect.poll(async () => (await signInWith('moss')).status).toBe(204)
})

test('a growing answer travels in pieces, and a phone that was away gets what it missed, once', async () => {
  const { send } = await start()
  const phone = await signIn()
  const first = phone.follow('reply')
  // One round trip gives the stream time to be opened before the first update is sent.
  await expect.poll(async () => (await phone.get('/session')).status).toBe(204)
  for (const text of ['Leeks 🥬', 'Leeks 🥬 want butter', 'Leeks 🥬 want salt']) {
    await send('update', { text })
    await new Promise((resolve) => setTimeout(resolve, 60))
  }
  await send('reply', { text: 'Leeks 🥬 want salt.' })
  const { events, last } = await first
  let shown = ''
  // Each update says how much of the shown text stays and what follows it. From 'want butter' to
  // 'want salt' up to 14 units can stay: slice() counts the emoji as two, so the service has to
  // count that way, too. 'Leeks' occurs only twice, in the first update and in the whole reply, so
  // the updates between carried only what was new.
  for (const { type, keep, text } of events) if (type === 'update') shown = shown.slice(0, Number(keep)) + String(text)
  expect([shown, JSON.stringify(events).match(/Leeks/g)]).toEqual(['Leeks 🥬 want salt', ['Leeks', 'Leeks']])

  const { message_id: id } = await send('keyboard', {
    text: 'Load it?',
    buttons: [[{ text: 'Yes', callbackData: 'y' }]],
  })
  await send('editMessage', { message_id: id, text: 'Loading' })
  await send('editMessage', { message_id: id, text: 'Loaded' })
  // For whoever was away, the edit to 'Loading' is outdated and left out. The post itself still
  // comes as it was, since the edit refers to its id.
  const missed = (await phone.follow('edit', last)).events
  expect(missed).toEqual([
    { type: 'post', id, text: 'Load it?', buttons: [[{ text: 'Yes', data: 'y' }]] },
    { type: 'edit', id, text: 'Loaded' },
  ])
})

test('a page that opens after a new start begins with what was said before, and one that was open goes on', async () => {
  const first = await start()
  const phone = await signIn()
  await first.send('reply', { text: 'Leeks.' })
  const { last } = await phone.follow('reply')
  await first.service.stop()
  const { send } = await start()
  await send('post', { text: 'May I?' })
  // Sent after the first post, but it tells of the time before it, so a new page has to show it
  // first.
  await send('history', { is_earlier: true, messages: [{ role: 'assistant', text: 'Leeks.' }] })
  await send('reply', { text: 'Butter.' })
  const news = [
    { type: 'post', text: 'May I?' },
    { type: 'reply', text: 'Butter.' },
  ]
  // This page saw the earlier talk, so it gets just the news. The position that it got from the
  // first service must still mean something to the second.
  expect((await phone.follow('reply', last)).events).toMatchObject(news)
  const before = { type: 'history', messages: [{ role: 'assistant', text: 'Leeks.', media: [] }] }
  expect((await phone.follow('reply')).events).toMatchObject([before, ...news])
})

test('what was said waits for the application, also over an end of the service, and comes once', async () => {
  const { service } = await start()
  const phone = await signIn()
  const said = { key: 'one', text: 'Hello', images: [{ mime: 'image/png', data_base64: 'iVBORw0=' }] }
  // The key identifies a message: saying it again is confirmed but changes nothing. A list is no
  // message and gets 400.
  expect([(await phone.say(said)).status, (await phone.say(said)).status, (await phone.say([])).status]).toEqual([
    204, 204, 400,
  ])
  await service.stop()
  const next = await start()
  // The phone got no answer, and is still signed in.
  expect((await phone.say(said)).status).toBe(204)
  // One message for three attempts, the last of them at another service, so the keys that were
  // seen are kept over a restart as well.
  expect(await next.channel('/poll')).toMatchObject([{ text: 'Hello', images: [{ mime: 'image/png' }] }])
  expect(await next.channel('/poll')).toEqual([])
})

test('what comes all at once, as from a phone that was away, is handed over once', async () => {
  const { service, channel } = await start()
  const phone = await signIn()
  for (let burst = 0; burst < 25; burst++) {
    const keys = Array.from({ length: 6 }, (_, number) => `${burst}.${number}`)
    // Six messages arrive while two polls collect. If a late write of the list brought back what a
    // poll had just taken out, it would be in the file again.
    await Promise.all([...keys.map((key) => phone.say({ key, text: key })), channel('/poll'), channel('/poll')])
  }
  while (((await channel('/poll')) as unknown as object[]).length > 0);
  await service.stop()
  // What the polls returned isn't looked at. The proof is that the next service finds nothing left
  // in the folder.
  expect(await (await start()).channel('/poll')).toEqual([])
})

test('a message to a Home Agent that is switched off is refused, not swallowed', async () => {
  // A new box counts as having a collector, and so does one whose content is being handed over,
  // even for 0.2 seconds when the longest gap is 0.1. Right after that it has none, so the gap
  // isn't counted from the end of a collection.
  const program = `
import inbox, store, time
inbox.LONGEST_GAP = 0.1
box = inbox.Inbox(store.Store(None))
listening = [box.has_collector()]
with box.hand_over():
    time.sleep(0.2)
    listening.append(box.has_collector())
listening.append(box.has_collector())
print(listening)
`
  const cwd = join(import.meta.dirname, '..', '..', 'backends', 'home-agent-backend')
  const { stdout } = await promisify(execFile)('python3', ['-B', '-c', program], { cwd, env: withShared })
  expect(stdout.trim()).toBe('[True, True, False]')
})

test('recordings can be fetched in pieces, and a file that a browser would run is only saved', async () => {
  const { send } = await start()
  // Ten bytes, each the digit of its own position, so a piece shows by its content where it was
  // taken.
  await send('voice', { base64: Buffer.from('0123456789').toString('base64'), mime: 'audio/wav' })
  await send('document', { base64: Buffer.from('<script>').toString('base64'), filename: 'page.html' })
  await send('reply', { text: 'There.' })
  const phone = await signIn()
  const [voice, page] = (await phone.follow('reply')).events.map(({ url }) => String(url))
  const piece = async (range: string) => {
    const answer = await phone.get(voice!, { Range: range })
    return [answer.status, answer.headers.get('Content-Range'), await answer.text()]
  }
  // Both ends of a range belong to it, so 2-4 gives three bytes. '-3' means the last three, and a
  // start behind the end is refused with the full length, so the browser can ask again.
  expect([await piece('bytes=2-4'), await piece('bytes=-3'), await piece('bytes=20-')]).toEqual([
    [206, 'bytes 2-4/10', '234'],
    [206, 'bytes 7-9/10', '789'],
    [416, 'bytes */10', ''],
  ])
  const { headers } = await phone.get(page!)
  // Shown as HTML, the script in it would run with the rights of the page. As an attachment
  // without a telling type it is only saved.
  expect([headers.get('Content-Type'), headers.get('Content-Disposition')]).toEqual([
    'application/octet-stream',
    'attachment',
  ])
})
