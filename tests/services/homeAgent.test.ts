/*
 * Runs the Python service of the home-agent backend as a real process and drives it over its HTTP
 * calls, with fake Telegram and Slack servers in place of the messengers. A test lets somebody say
 * something at a fake and collects it through the channel's poll call, or sends through the
 * service and looks at what the fake then shows. Fakes and state folder are made anew before each
 * test, and start() passes their addresses and path on. The folder outlives a service, so a test
 * can stop one, start the next and see what was kept. A few tests run short Python programs
 * against the backend's modules instead.
 */
import { execFile } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { startSlack, type FakeSlack } from '../fakes/messengers/slack.ts'
import { startTelegram, type FakeTelegram } from '../fakes/messengers/telegram.ts'
import { startModelEndpoint } from '../fakes/modelEndpoint.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { loopbackToken, startService, withShared, type Service } from './startService.ts'

type Message = Record<string, unknown>

const folder = join(import.meta.dirname, '..', '..', 'backends', 'home-agent-backend')

let telegram: FakeTelegram
let slack: FakeSlack
/**
 * Services that are started one after another in a test share this folder, which is how the later
 * one finds what the earlier one kept. Only listenAsAnother() swaps it during a test.
 */
let state: string

beforeEach(async () => {
  ;[telegram, slack] = await Promise.all([startTelegram(), startSlack()])
  state = temporaryFolder()
})
// Vitest runs these hooks before the onTestFinished callbacks, so a service that is still running
// loses its messengers first and is stopped afterwards.
afterEach(async () => {
  await Promise.all([telegram.stop(), slack.stop()])
})

async function start() {
  const service = await startService({
    folder,
    env: { ZMBX_STATE_DIR: state, ZMBX_TELEGRAM_API: telegram.url, ZMBX_SLACK_API: slack.url },
  })
  // Bound to the test, so the process also ends when an expectation fails. A service that the test
  // has stopped itself gets a second stop() here.
  onTestFinished(() => service.stop())
  return service
}

/**
 * Takes the answer before it is awaited, so a call can be wrapped in place. The status isn't
 * looked at: a refusal shows only as a body that doesn't match.
 */
const json = async (answer: Promise<Response>) => (await (await answer).json()) as Record<string, unknown>
/**
 * A poll takes the messages out: what it has returned isn't returned again. Whoever calls it must
 * keep the result.
 */
const poll = async (service: Service, kind: string) =>
  (await (await service.call(`/channel/${kind}/poll`)).json()) as Message[]
/** Everything that comes until there are so many. */
async function collect(service: Service, kind: string, count: number): Promise<Message[]> {
  // push() returns the new length, so the value that is polled is the number gathered so far, over
  // all rounds. A round may bring more than was asked for; the surplus stays in the list, where an
  // exact comparison by the caller notices it.
  const messages: Message[] = []
  await expect
    .poll(async () => messages.push(...(await poll(service, kind))), { interval: 30 })
    .toBeGreaterThanOrEqual(count)
  return messages
}
/**
 * Falls back to the callback where there is no text, so taps and messages can be compared in one
 * list.
 */
const texts = (messages: Message[]) => messages.map(({ text, callback }) => text ?? callback)

/**
 * Starts and configures a service; the fields come after the token and with {} nobody is paired
 * yet. The answer must be exactly 'started', so a state folder that makes the service report
 * something lost fails here. Such tests call start() and configure by themselves.
 */
async function withTelegram(fields: object = { chatId: '42' }) {
  const service = await start()
  expect(await json(service.call('/channel/telegram/config', { token: telegram.token, ...fields }))).toEqual({
    status: 'started',
  })
  const send = (action: string, payload: object) => json(service.call(`/channel/telegram/send/${action}`, payload))
  return { service, send }
}

async function withSlack(fields: object = { userId: slack.owner }) {
  const service = await start()
  const tokens = { botToken: slack.botToken, appToken: slack.appToken }
  expect(await json(service.call('/channel/slack/config', { ...tokens, ...fields }))).toEqual({ status: 'started' })
  // What a test says next needs a connection to travel over. After a restart within a test this
  // also waits until the socket of the earlier service is gone, as two would not be 1.
  await expect.poll(slack.connections).toBe(1)
  const send = (action: string, payload: object) => json(service.call(`/channel/slack/send/${action}`, payload))
  return { service, send }
}

test('answers only who has the token, and only calls that exist', async () => {
  const service = await start()
  const status = async (path: string, init?: RequestInit) => (await fetch(service.baseUrl + path, init)).status
  // The first three go out by plain fetch, with no token or a wrong one, and only the health check
  // is open to them. The other four carry the token, so their 404 is about the call and not about
  // the caller.
  expect([
    await status('/healthy'),
    await status('/channel/telegram/poll'),
    await status('/v1/models', { headers: { 'X-ZMBX-Auth': 'b'.repeat(64) } }),
    (await service.call('/channel/telegram/poll')).status,
    (await service.call('/channel/discord/poll')).status,
    (await service.call('/channel/telegram/send/delete', {})).status,
    (await service.call('/channel/../telegram/poll')).status,
  ]).toEqual([200, 401, 401, 200, 404, 404, 404])
})

test('Telegram: nothing is lost or comes twice when the service ends before or after a message was collected', async () => {
  const { service } = await withTelegram()
  telegram.say('first')
  expect(texts(await collect(service, 'telegram', 1))).toEqual(['first'])
  await service.stop()
  telegram.say('second')
  const next = await withTelegram()
  await expect.poll(() => telegram.calls.filter(({ method }) => method === 'getUpdates').length).toBeGreaterThan(1)
  // Nobody has polled this service, so 'second' is still uncollected when it ends. Whether it was
  // already fetched from Telegram or not, the third service must hand it over, and without
  // 'first', which was collected long ago.
  await next.service.stop()
  const last = await withTelegram()
  expect(texts(await collect(last.service, 'telegram', 1))).toEqual(['second'])
  // The numbering of updates starts over. A service that took only numbers above the highest it
  // had seen would drop whatever comes with a smaller one. The second message then shows that it
  // counts on from the new number.
  telegram.restartUpdateIds(5)
  telegram.say('after a quiet week')
  expect(texts(await collect(last.service, 'telegram', 1))).toEqual(['after a quiet week'])
  telegram.say('and one more')
  expect(texts(await collect(last.service, 'telegram', 1))).toEqual(['and one more'])
})

test('whoever waits for a message gets it the moment it comes, and keeps nobody from ending the service', async () => {
  const { service } = await withTelegram()
  // With this preference the poll may stay open for up to ten seconds instead of returning an
  // empty list at once.
  const wait = () => service.call('/channel/telegram/poll', undefined, { Prefer: 'wait=10' })
  // Not awaited, because the question has to be on its way before there is anything to answer it
  // with.
  const asked = wait()
  telegram.say('now')
  expect(texts((await (await asked).json()) as Message[])).toEqual(['now'])
  // A message isn't for a page that has gone while it waited.
  const page = new AbortController()
  // Uses fetch directly, since the test needs a signal with which it can break off the request
  // while it waits.
  const gone = fetch(`${service.baseUrl}/channel/telegram/poll`, {
    headers: { 'X-ZMBX-Auth': loopbackToken, Prefer: 'wait=10' },
    signal: page.signal,
  })
  // The service has taken the page's question by the time that it answers a later one.
  await service.call('/healthy')
  page.abort()
  // The abort rejects this promise, which is expected here. Uncaught, it would fail the test.
  await gone.catch(() => {})
  // If the abandoned poll still counted as a reader, it would swallow this message and the next
  // wait() would come back without it.
  telegram.say('again')
  expect(texts((await (await wait()).json()) as Message[])).toEqual(['again'])
  // This poll is still open when the input closes, which is the sign for the service to end.
  // Whether it gets an answer or breaks doesn't matter, hence the catch; what counts is that the
  // process exits without sitting out the ten seconds.
  const left = wait()
  service.closeInput()
  await Promise.all([service.exited, left.catch(() => {})])
  // Python prints this word for an exception that nobody handles, so both the abandoned page and
  // the interrupted poll have to end quietly.
  expect(service.output()).not.toContain('Traceback')
})

test('Telegram: only the paired person is heard; before that the user learns who has written', async () => {
  const { service } = await withTelegram({})
  telegram.say('/start', 42, { from: { id: 42, first_name: 'Anna', last_name: 'Berg', username: 'anna' } })
  telegram.say('Hello\nthere', 66, { from: { id: 66, first_name: 'Mallory' } })
  const known = {
    identity: '66',
    people: [
      { id: '66', name: 'Mallory', text: 'Hello there' },
      { id: '42', name: 'Anna Berg @anna', text: '/start' },
    ],
  }
  await expect.poll(async () => json(service.call('/channel/telegram/identity'))).toEqual(known)
  // Before the pairing, texts serve only to show who is there. None of them may reach the inbox,
  // not even that of the person who is paired later.
  expect(await poll(service, 'telegram')).toEqual([])
  // Who looks again finds them, too.
  await service.call('/channel/telegram/config', { token: telegram.token })
  expect(await json(service.call('/channel/telegram/identity'))).toEqual(known)
  const config = { token: telegram.token, chatId: '42' }
  // The service already listens with this token, so it isn't started again, but from here on it
  // knows whom to hear.
  expect(await json(service.call('/channel/telegram/config', config))).toEqual({ status: 'already_running' })
  telegram.addFile('stolen', 'picture')
  telegram.say('', 66, { photo: [{ file_id: 'stolen' }] })
  // The right person in a group is no more heard than a stranger in private: both the sender and
  // the chat have to fit.
  telegram.say('in a group', 42, { chat: { id: -5, type: 'group' } })
  telegram.say('mine')
  // 'mine' was said last, so anything that had slipped through before it would stand in this list
  // as well.
  expect(texts(await collect(service, 'telegram', 1))).toEqual(['mine'])
  // The stranger's picture must not even be asked for; dropping it after the download would leave
  // a getFile call here.
  expect(telegram.calls.filter(({ method }) => method === 'getFile')).toEqual([])
})

test('Telegram: pictures, recordings, documents, replies and taps arrive; what can’t be read is told', async () => {
  const { service, send } = await withTelegram()
  // The content of each file is its own name, so the expected base64 text tells which file was
  // fetched.
  for (const name of ['small', 'large', 'voice', 'plan']) telegram.addFile(name, name)
  // Telegram lists one photo in several sizes, the smallest first. The expected message has just
  // 'large', the last of them.
  telegram.say('', 42, { photo: [{ file_id: 'small' }, { file_id: 'large' }] })
  telegram.say('', 42, { voice: { file_id: 'voice', mime_type: 'audio/ogg' } })
  // A voice message of another messenger, handed on.
  telegram.say('', 42, { document: { file_id: 'voice', file_name: 'PTT-1.opus', mime_type: 'audio/ogg' } })
  const document = { file_id: 'plan', file_name: 'plan.pdf', mime_type: 'application/pdf' }
  telegram.say('', 42, { document, caption: 'Read this', reply_to_message: { message_id: 7 } })
  // Telegram describes a GIF twice, as a document and as an animation. It has to arrive as a
  // picture with its own type.
  const moving = { file_id: 'small', mime_type: 'image/gif' }
  telegram.say('', 42, { document: moving, animation: moving, caption: 'What moves?' })
  // A film is beyond what the service passes on. It still yields a message, with a 'refused' text,
  // so the user learns why nothing happened.
  telegram.say('', 42, { video: { file_id: 'film' } })
  await send('keyboard', { text: 'Sure?', buttons: [[{ text: 'Yes', callback_data: 'confirm:a:yes' }]] })
  telegram.tap('Yes')
  const base64 = (text: string) => Buffer.from(text).toString('base64')
  const recording = { audio: [{ mime: 'audio/ogg', data_base64: base64('voice') }] }
  // The seven come in the order in which they were said, the tap last. toMatchObject lets messages
  // have further fields, but the list must have exactly this length.
  expect(await collect(service, 'telegram', 7)).toMatchObject([
    { chat_id: '42', text: '[image]', images: [{ mime: 'image/jpeg', data_base64: base64('large') }] },
    recording,
    recording,
    { text: 'Read this', reply_to: '7', documents: [{ filename: 'plan.pdf', data_base64: base64('plan') }] },
    { text: 'What moves?', images: [{ mime: 'image/gif', data_base64: base64('small') }] },
    { refused: expect.stringContaining('voice message') as string },
    { callback: 'confirm:a:yes' },
  ])
  // Telegram shows a tapped button as busy until this call answers it. It may come after the tap
  // was collected, so it is waited for.
  await expect.poll(() => telegram.calls.map(({ method }) => method)).toContain('answerCallbackQuery')
})

test('Telegram: its menu of commands is in the language of the application', async () => {
  const menu = [{ command: 'new', description: 'einen neuen Chat beginnen' }]
  // The menu travels as JSON text within the fields and must reach Telegram as a list again.
  await withTelegram({ chatId: '42', menu: JSON.stringify(menu) })
  await expect
    .poll(() => telegram.calls.filter(({ method }) => method === 'setMyCommands'))
    .toEqual([{ method: 'setMyCommands', fields: { commands: menu } }])
})

test('Telegram: what is said arrives, even when the menu is refused for an hour', async () => {
  const parameters = { retry_after: 3600 }
  // The service is asked to pause for an hour. If it kept that pause before it began to listen,
  // the message below would not come before the test times out.
  telegram.refuseNext('setMyCommands', { status: 429, description: 'Too Many Requests', parameters })
  const { service } = await withTelegram({ chatId: '42', menu: '[{"command":"new","description":"Start a new chat"}]' })
  telegram.say('hello')
  expect(texts(await collect(service, 'telegram', 1))).toEqual(['hello'])
})

test('Telegram: an album and a long paste are one question each, though they come in pieces', async () => {
  const { service } = await withTelegram()
  for (const name of ['first', 'second']) telegram.addFile(name, name)
  const base64 = (text: string) => Buffer.from(text).toString('base64')
  // The pictures of an album are separate messages that only share this group id, and just one has
  // the caption. Put together, they give one text with both pictures in their order.
  const album = (name: string, more = {}) =>
    telegram.say('', 42, { photo: [{ file_id: name }], media_group_id: '9', ...more })
  album('first', { caption: 'Which is best?' })
  album('second')
  expect(await collect(service, 'telegram', 1)).toMatchObject([
    { text: 'Which is best?', images: [{ data_base64: base64('first') }, { data_base64: base64('second') }] },
  ])
  // 10,000 characters, sent as a Telegram client would cut them: pieces of 4096, 4096 and 1808.
  const paste = 'word '.repeat(2000)
  for (let start = 0; start < paste.length; start += 4096) telegram.say(paste.slice(start, start + 4096))
  telegram.say('/new')
  // The pieces are joined without anything between them, as a cut can fall within a word. The
  // command that follows at once must stay a message of its own and not become the end of the
  // paste.
  expect(texts(await collect(service, 'telegram', 2))).toEqual([paste, '/new'])
  // No piece may come a second time by itself.
  expect(await poll(service, 'telegram')).toEqual([])
})

test('Telegram: no message has more markup than it shows', async () => {
  const { send } = await withTelegram()
  // With its markup the text has 18 × 150 = 2700 characters, well below the 4096 that Telegram
  // allows, so length is no reason to split it. The 150 bold spans are: Telegram reads at most 100
  // in a message, hence two messages whose spans add up to 150.
  await send('reply', { text: '<b>bold</b> plain\n'.repeat(150), parse_mode: 'HTML' })
  const marks = telegram.shown.map(({ text }) => text.split('<b>').length - 1)
  expect([marks.length, Math.max(...marks) <= 100, marks.reduce((sum, count) => sum + count)]).toEqual([2, true, 150])
})

test('Telegram: that its owner has blocked the bot is told until they write again', async () => {
  const { service, send } = await withTelegram()
  const identity = () => json(service.call('/channel/telegram/identity'))
  telegram.refuseNext('sendMessage', { status: 403, description: 'Forbidden: bot was blocked by the user' })
  // The refusal isn't thrown at the test. It becomes a state of the channel, beside an identity
  // that stays paired.
  await send('reply', { text: 'The answer' })
  expect(await identity()).toEqual({ identity: '42', trouble: 'blocked' })
  // A message from the owner proves that the block is lifted, so it clears the trouble without an
  // answer having to succeed first.
  telegram.say('/start')
  await collect(service, 'telegram', 1)
  expect(await identity()).toEqual({ identity: '42' })
})

test('Telegram: long answers come whole, in parts with markup of their own', async () => {
  const { send } = await withTelegram()
  // Every line has an entity that must not be cut in two and an emoji that is one character to
  // Python but two UTF-16 units. Without markup the whole answer has 12,495 such units, more than
  // three messages of 4096 hold (12,288). Counted as Python does it has 11,595 and would seem to
  // fit into three.
  const code = Array.from({ length: 900 }, (_, line) => `line ${line} &amp; 🎨`).join('\n')
  // The number of shown messages is read after the send is done, so the id that comes back must be
  // that of the last part.
  expect(await send('reply', { text: `<b>Here:</b>\n<pre><code>${code}</code></pre>`, parse_mode: 'HTML' })).toEqual({
    message_id: telegram.shown.length,
  })
  expect(telegram.shown.length).toBeGreaterThan(3)
  // Without tags, and with each run of white space as one space, the parts must give the whole
  // text again. A cut may replace a line break, so white space can't be compared exactly.
  const words = telegram.shown.map(({ text }) => text.replace(/<[^>]*>/g, '')).join('\n')
  expect(words.replace(/\s+/g, ' ')).toBe(`Here: ${code}`.replace(/\s+/g, ' '))
  // This text is longer than one message, and a draft isn't spread over several. It shows the end,
  // where the answer grows, and the markup there is still closed.
  await send('update', { draft_id: 5, text: `<i>${'x '.repeat(3000)}end</i>`, parse_mode: 'HTML' })
  expect(telegram.drafts()[0]).toMatch(/end<\/i>$/)
  await send('photo', { photo: Buffer.from('png').toString('base64'), caption: 'word '.repeat(300) })
  // A caption holds 1024 characters: 205 words with the 204 spaces between them are exactly that
  // many. The other 95 of the 300 words follow in a message of their own.
  expect(telegram.shown.slice(-2).map(({ text }) => text.split(' ').filter(Boolean).length)).toEqual([205, 95])
})

// Each row gives a title, the call that is refused once, the refusal, what is sent, and what must
// be shown in the end. In the second row the tags are dropped and '&lt;' becomes '<' again, since
// plain text would show both as they stand.
test.each<
  [string, string, { status: number; description: string; parameters?: { retry_after: number } }, object, object]
>([
  [
    'a pause that Telegram asks for is kept',
    'sendMessage',
    { status: 429, description: 'Too Many Requests: retry after 1', parameters: { retry_after: 1 } },
    { text: 'hello' },
    { text: 'hello' },
  ],
  [
    'refused markup is sent as plain text',
    'sendMessage',
    { status: 400, description: "Bad Request: can't parse entities: Unsupported start tag" },
    { text: '<b>a &lt; b</b>', parse_mode: 'HTML' },
    { text: 'a < b' },
  ],
  [
    'a picture that is no photo is sent as a file',
    'sendPhoto',
    { status: 400, description: 'Bad Request: PHOTO_INVALID_DIMENSIONS' },
    { photo: 'AAAA', caption: 'wide' },
    { text: 'wide', file: 'document' },
  ],
])('Telegram: %s', async (_, method, refusal, payload, shown) => {
  const { send } = await withTelegram()
  telegram.refuseNext(method, refusal)
  // The refused attempt takes no id, so the one that succeeds is number 1.
  expect(await send('photo' in payload ? 'photo' : 'reply', payload)).toEqual({ message_id: 1 })
  expect(telegram.shown).toMatchObject([shown])
})

test('Telegram: an answer whose connection breaks on the way comes again, and rather twice than never', async () => {
  const { send } = await withTelegram()
  telegram.breakNext('sendMessage')
  // The first attempt arrived, but its confirmation was lost. The service can't tell that from a
  // message that never arrived, so it sends again and reports the id of the second copy.
  expect(await send('reply', { text: 'The answer' })).toEqual({ message_id: 2 })
  expect(telegram.shown.map(({ text }) => text)).toEqual(['The answer', 'The answer'])
})

/** Gives what it tells of the channel. */
async function listenAsAnother(kind: string, fields: Record<string, string>) {
  // A folder of its own makes this service another computer. The change stays for the rest of the
  // test, and the returned function goes on asking this very service, whichever is started later.
  state = temporaryFolder()
  const service = await start()
  await service.call(`/channel/${kind}/config`, fields)
  return () => json(service.call(`/channel/${kind}/identity`))
}

test('Telegram: two computers that listen with the same credentials both say so', async () => {
  const bot = { token: telegram.token, chatId: '42' }
  const both = [await listenAsAnother('telegram', bot), await listenAsAnother('telegram', bot)]
  // Telegram lets only one of them wait for updates at a time, so each learns of the other by
  // being refused, not necessarily at the same moment. Hence both are asked again until both say
  // so.
  await expect
    .poll(() => Promise.all(both.map((identity) => identity())))
    .toEqual(both.map(() => ({ identity: '42', trouble: 'shared' })))
})

test('Slack: two computers that listen with the same credentials both say so', async () => {
  const app = { botToken: slack.botToken, appToken: slack.appToken, userId: slack.owner }
  const first = await listenAsAnother('slack', app)
  // The first must be connected before the second starts, or it would be open which of them meets
  // the other.
  await expect.poll(slack.connections).toBe(1)
  const second = await listenAsAnother('slack', app)
  await expect.poll(second).toEqual({ identity: slack.owner, trouble: 'shared' })
  // Slack counts for whoever connects, which each does now and then.
  expect(await first()).toEqual({ identity: slack.owner })
  // Asked to renew its connection, the first service connects again, and this time it is told that
  // there are two.
  slack.renew('refresh_requested')
  await expect.poll(first).toEqual({ identity: slack.owner, trouble: 'shared' })
})

test('Telegram: an edit without a change succeeds, a wrong token is reported', async () => {
  const { service, send } = await withTelegram()
  const { message_id } = await send('keyboard', { text: 'Sure?', buttons: [[{ text: 'Yes', callbackData: 'y' }]] })
  const edit = { message_id, text: 'Done' }
  // Telegram refuses an edit that changes nothing. The wish of the caller is fulfilled all the
  // same, so the second edit gives the same result as the first. The two are awaited one after the
  // other.
  expect([await send('editMessage', edit), await send('editMessage', edit)]).toEqual([{ message_id }, { message_id }])
  // An edit that names no buttons takes those of the message away.
  expect(telegram.shown).toMatchObject([{ text: 'Done', buttons: [] }])
  // Other credentials on a running service take effect, and the refusal is found in the identity,
  // as a sentence meant for the user.
  await service.call('/channel/telegram/config', { token: '1:wrong', chatId: '42' })
  await expect
    .poll(async () => (await json(service.call('/channel/telegram/identity'))).error)
    .toBe('Telegram refuses the bot token. Copy it again from BotFather.')
  // Not even a token that is refused may get into the output.
  expect(service.output()).not.toContain('1:wrong')
})

test('an answer outlives a connection that is away for longer than the application waits, a question doesn’t', async () => {
  // While the connection is away, a delivery with a second argument returns that argument and
  // keeps waiting, and one without it raises NotSent and is given up. After flush() both waiting
  // texts go out in their order, ahead of 'next', and 'question' never does. The list at the end
  // holds what the box reported of itself: it owed something three times, then nothing any more.
  const program = `
import outbox
from internet import NotSent
outbox.PATIENCE = 0.2
owing = []
box, sent, is_up = outbox.Outbox(owing.append), [], False
def say(text):
    def send():
        if not is_up:
            raise NotSent('away')
        sent.append(text)
        return text
    return lambda: box.patiently(send)
print(box.deliver(say('answer'), 'later'), box.deliver(say('picture'), 'later'))
try:
    box.deliver(say('question'))
except NotSent:
    is_up = True
box.flush()
print(box.deliver(say('next')), sent, owing)
`
  // The folder must be the working directory, because Python looks there for the modules that a
  // program given by -c imports. -B keeps it from writing bytecode files into the backend.
  const { stdout } = await promisify(execFile)('python3', ['-B', '-c', program], { cwd: folder, env: withShared })
  expect(stdout.split(/\r?\n/)).toEqual([
    'later later',
    "next ['answer', 'picture', 'next'] [True, True, True, False]",
    '',
  ])
})

test('what still waited for its connection when the service ended is told by the next one, once', async () => {
  // Stands for a service that ended while something was still waiting. It is written before
  // start(), so the service finds it from the beginning.
  writeFileSync(join(state, 'telegram.json'), '{"owing": true}')
  const service = await start()
  const configure = () => json(service.call('/channel/telegram/config', { token: telegram.token, chatId: '42' }))
  // The entries are awaited in turn: the first call reports the loss and thereby settles it, the
  // second has nothing left to tell.
  expect([await configure(), await configure()]).toEqual([
    { status: 'started', hasLost: true },
    { status: 'already_running' },
  ])
})

test('a message that comes while a full inbox is collected is there for the next time', async () => {
  // The box is full, and another message is put in while its content is being handed over. Leaving
  // the block may remove just what was collected: emptying the box would lose 'one more', and
  // keeping too much would give old messages twice.
  const program = `
from inbox import MOST_WAITING, Inbox
from store import Store
box = Inbox(Store(None))
box.put([{'text': str(number)} for number in range(MOST_WAITING)])
with box.hand_over() as collected:
    box.put([{'text': 'one more'}])
with box.hand_over() as rest:
    print(len(collected) == MOST_WAITING, rest)
`
  const { stdout } = await promisify(execFile)('python3', ['-B', '-c', program], { cwd: folder, env: withShared })
  expect(stdout.trim()).toBe("True [{'text': 'one more'}]")
})

test('a virus scanner that holds the file of what waits takes nothing out of it', async () => {
  const program = `
import sys
from pathlib import Path
from store import Store
path = Path(sys.argv[1], 'kept.json')
Store(path).set(waiting=['one', 'two'])
def held(method):
    refusals = [PermissionError(), PermissionError()]
    def work(*given):
        if refusals:
            raise refusals.pop()
        return method(*given)
    return work
Path.read_text, Path.replace = held(Path.read_text), held(Path.replace)
Store(path).change(lambda kept: {'waiting': kept['waiting'][1:]})
print(path.read_text())
`
  const { stdout } = await promisify(execFile)('python3', ['-B', '-c', program, state], {
    cwd: folder,
    env: withShared,
  })
  expect(JSON.parse(stdout)).toEqual({ waiting: ['two'] })
})

test('Slack: what was said comes once, also over renewed and broken connections and an end of the service', async () => {
  const { service } = await withSlack()
  // The text arrives as a person would read it: the entity decoded, the link as its label, the
  // emoji as a sign without its skin tone.
  slack.say('first &amp; <https://a.example|a.example> :+1::skin-tone-3:')
  expect(await collect(service, 'slack', 1)).toMatchObject([
    { text: 'first & a.example 👍', chat_id: slack.owner, channel: 'D0OWNER', ts: expect.any(String) as string },
  ])
  slack.renew()
  // The new connection is opened first, then the old one has to go. Only with both behind it is it
  // certain that 'second' travels over the new one.
  await expect.poll(slack.openings).toBe(2)
  await expect.poll(slack.connections).toBe(1)
  slack.say('second')
  expect(texts(await collect(service, 'slack', 1))).toEqual(['second'])
  // The next connection ends before its greeting.
  slack.refuseNext('socket', 'service_unavailable')
  slack.dropSockets()
  // No socket carries this message, so after connecting again the service has to ask Slack for
  // what it missed.
  slack.sayUnheard('third')
  expect(texts(await collect(service, 'slack', 1))).toEqual(['third'])
  // Connections that end belong to everyday life with Slack and aren't logged as errors.
  expect(service.output()).not.toContain('ERROR')
  await service.stop()
  // Slack's history lists the newest first and in pages, while these 130 must come in the order in
  // which they were said, and none may be missing.
  const missed = Array.from({ length: 130 }, (_, number) => `missed ${number}`)
  // forEach also passes the index, so sayUnheard can't get a second parameter without a change
  // here.
  missed.forEach(slack.sayUnheard)
  const next = await withSlack()
  expect(texts(await collect(next.service, 'slack', 130))).toEqual(missed)
})

test('Slack: what nobody heard comes later when Slack doesn’t tell at once, also behind what was said since', async () => {
  const { service } = await withSlack()
  slack.say('first')
  await collect(service, 'slack', 1)
  // The question for what was missed fails once after the connection is back. 'third' must not
  // wait for it, so it comes live and 'second' follows when the question is asked again.
  slack.refuseNext('conversations.history', 'internal_error')
  slack.sayUnheard('second')
  slack.dropSockets()
  await expect.poll(slack.openings).toBe(2)
  slack.say('third')
  expect(texts(await collect(service, 'slack', 2))).toEqual(['third', 'second'])

  // The service ends before Slack tells.
  const openings = slack.openings()
  slack.refuseNext('conversations.history', 'internal_error')
  slack.sayUnheard('fourth')
  slack.dropSockets()
  // Counted from the value above, as the number of connections so far doesn't matter.
  await expect.poll(slack.openings).toBe(openings + 1)
  slack.say('fifth')
  expect(texts(await collect(service, 'slack', 1))).toEqual(['fifth'])
  await service.stop()
  const next = await withSlack()
  // 'fifth' was heard after the gap. A service that kept only the time of the newest message would
  // begin behind it and never find 'fourth', so the gap itself has to be remembered over the
  // restart. 'fifth' was collected and doesn't come again.
  expect(texts(await collect(next.service, 'slack', 1))).toEqual(['fourth'])
})

test('Slack: what was acknowledged and not collected survives the service', async () => {
  const first = await withSlack()
  slack.say('answer in a thread', slack.owner, { thread_ts: '1.5' })
  // Slack doesn't send again what was acknowledged, so from then on the file is the only copy. The
  // service is stopped only when the message is in it.
  await expect.poll(() => readFileSync(join(state, 'slack.json'), 'utf8')).toContain('thread')
  await first.service.stop()
  const { service } = await withSlack()
  expect(await collect(service, 'slack', 1)).toMatchObject([
    { text: 'answer in a thread', reply_to: '1.5', reply_target: '1.5' },
  ])
  expect(await poll(service, 'slack')).toEqual([])
})

test('Slack: commands, taps and files; strangers and the bot itself aren’t heard', async () => {
  const { service } = await withSlack()
  // A stranger, the bot's own words and the notice of an edit: all three are dropped, though the
  // latter two come under the owner's id.
  slack.say('hello', 'U0STRANGER')
  slack.say('own words', slack.owner, { bot_id: 'B1' })
  slack.say('edited', slack.owner, { subtype: 'message_changed' })
  // An answer below a message, with "Also send to …" ticked.
  slack.say('to all', slack.owner, { subtype: 'thread_broadcast', thread_ts: '1.5' })
  slack.command('/imggen', 'a fox')
  slack.tap('imgGen:cancel')
  for (const mimetype of ['image/png', 'image/heic']) {
    slack.say('', slack.owner, { subtype: 'file_share', files: [{ ...slack.addFile('fox', 'fox'), mimetype }] })
  }
  // The sizes are only claimed; the content of each file is just its number as text. The limit of
  // 100 MB holds for the message as a whole: the first 60 MB fit, the second would make 120 and
  // are refused, and the last 3 bytes still fit. Hence two recordings and one refusal.
  const files = [60e6, 60e6, 3].map((size) => ({ ...slack.addFile(`${size}`, `${size}`), mimetype: 'audio/wav', size }))
  slack.say('', slack.owner, { subtype: 'file_share', files })
  expect(await collect(service, 'slack', 6)).toMatchObject([
    { text: 'to all', reply_to: '1.5' },
    { text: '/imggen a fox', channel: 'D0OWNER' },
    { callback: 'imgGen:cancel' },
    ...['image/png', 'image/heic'].map((mime) => ({
      text: '[image]',
      images: [{ mime, data_base64: Buffer.from('fox').toString('base64') }],
    })),
    { refused: expect.stringContaining('up to 100 MB') as string, audio: [{}, {}] },
  ])
})

test('Slack: a growing answer is edited at Slack’s pace, and a long one ends in further messages', async () => {
  const { send } = await withSlack()
  const handle = await send('reply', { text: 'Once', channel: 'D0OWNER' })
  const began = Date.now()
  // Eight edits at once are more than Slack's pace allows. Newer text replaces what still waits,
  // so with the final edit at most three reach the message, and every call still gets its answer.
  const edits = Array.from({ length: 8 }, (_, step) => send('update', { ...handle, text: `Once upon ${step}` }))
  await Promise.all(edits)
  // 8500 characters don't fit into one message. The first part replaces the growing answer, the
  // rest follows in new ones, and the count of 1700 shows that no word is lost or doubled.
  await send('update', { ...handle, text: `<b> & ${'word '.repeat(1700)}`, final: true })
  expect([slack.posts[0]!.edits <= 3, Date.now() - began >= 1400]).toEqual([true, true])
  expect(
    slack.posts
      .map(({ text }) => text)
      .join(' ')
      .match(/word/g),
  ).toHaveLength(1700)
  // Slack needs '<' and '&' written as entities. A '>' may stay as it is.
  expect(slack.posts[0]!.text).toMatch(/^&lt;b> &amp; word/)
  const notice = { text: 'Done?', buttons: [[{ text: 'Yes', callback_data: 'y' }]], thread_ts: '1.5' }
  expect(await send('keyboard', notice)).toEqual({ ts: slack.posts.at(-1)!.ts, channel: 'D0OWNER' })
  expect(slack.posts.at(-1)).toMatchObject({ text: 'Done?', buttons: ['Yes'], thread_ts: '1.5' })
  // The picture is there, though Slack doesn't say at once where.
  slack.refuseNext('files.info', 'internal_error')
  // The post is looked up after the send is done. Its ts must be returned even though the first
  // question about the file failed.
  expect(await send('photo', { photo: 'AAAA', caption: 'A fox' })).toEqual({
    ts: slack.posts.at(-1)!.ts,
    channel: 'D0OWNER',
  })
})

test.each(['conversations.open', 'chat.postMessage'])('Slack: trouble of its own at %s passes', async (method) => {
  const { send } = await withSlack()
  // One failure on Slack's side is tried again, and the answer must still be posted just once.
  slack.refuseNext(method, 'internal_error')
  expect(await send('reply', { text: 'The answer' })).toMatchObject({ channel: 'D0OWNER' })
  expect(slack.posts.map(({ text }) => text)).toEqual(['The answer'])
})

test('Slack: without its Socket Mode nothing is heard, which is told, and answers still go out', async () => {
  const { service, send } = await withSlack()
  // Slack gives this reason when Socket Mode is off. Only listening depends on the socket, as
  // answers go out over ordinary calls.
  slack.renew('link_disabled')
  await expect
    .poll(async () => (await json(service.call('/channel/slack/identity'))).error)
    .toBe("Slack's Socket Mode is switched off for this app.")
  expect(await send('reply', { text: 'The answer' })).toMatchObject({ channel: 'D0OWNER' })
})

test('Slack: each part of a long answer has whole links, signs and markup', async () => {
  const { send } = await withSlack()
  const piece = '*a bold word* `x && y` <https://a.example/path|a link to it> 1 &lt; 2 &amp; 3 '
  await send('reply', { text: piece.repeat(150).trim() })
  expect(slack.posts.length).toBeGreaterThan(2)
  // The parts are cut at spaces only, so joined by one they are the text again. A bare '&&' is
  // escaped, while '&lt;' and '&amp;' were escaped before and must not be escaped twice.
  expect(slack.posts.map(({ text }) => text).join(' ')).toBe(piece.replace('&&', '&amp;&amp;').repeat(150).trim())
  // Takes away each unit that has to stay whole. If a cut went through one, such as '*a bold' at
  // the end of a post, its rest would remain and the comparison with empty texts would fail.
  const spans = /\*a bold word\*|`x &amp;&amp; y`|<https:\/\/a.example\/path\|a link to it>|[123]|&(lt|amp);/g
  expect(slack.posts.map(({ text }) => text.replace(spans, '').trim())).toEqual(slack.posts.map(() => ''))

  // The draft is already longer than the final text. What ends the answer must therefore be
  // measured anew and not by the draft.
  const handle = await send('reply', { text: `${'a < b '.repeat(900)}`, draft: true })
  // Shorter than a message, until its signs are written as Slack wants them.
  await send('update', { ...handle, text: `${'a < b '.repeat(600)}the end`, final: true })
  // The final text has 3607 characters, but 5407 once each of its 600 '<' is written as '&lt;'. If
  // the length were measured before that, the end would be missing.
  expect(slack.posts.at(-1)!.text).toMatch(/the end$/)
})

test('Slack: a line of code that is longer than a message comes in several', async () => {
  const { send } = await withSlack()
  // Without a space in it there is no good place for a cut, so the line has to be split in the
  // middle.
  const line = `{"_id":${'0'.repeat(6000)},"last_"}`
  await send('reply', { text: `\`\`\`\n${line}\n\`\`\`` })
  // Each post must be a complete block with one line in it. A post without its fences gives
  // nothing to the joined text, which then differs from the line.
  expect(slack.posts.map(({ text }) => /^```\n(.*)\n```$/.exec(text)?.[1]).join('')).toBe(line)
})

test('model requests go on to the chosen server, and end with their caller', async () => {
  let wasCut: Promise<unknown> | undefined
  const model = await startModelEndpoint((response, { path }) => {
    if (path === '/v1/models') return response.end('{"data":[]}')
    // Any other path gets one piece and no end, so only the other side can close this connection.
    response.write('data: one\n\n')
    wasCut = new Promise((resolve) => response.once('close', resolve))
  })
  onTestFinished(() => model.stop())
  const service = await start()
  await service.call('/set-upstream', { url: model.url })
  expect(await (await service.call('/v1/models')).text()).toBe('{"data":[]}')
  // This request names its server in a header, while the one before relied on the address that was
  // set.
  const answer = await service.call('/v1/chat/completions', { stream: true }, { 'X-Upstream-Url': `${model.url}/v1` })
  const reader = answer.body!.getReader()
  // The piece arrives while the answer is still open, so the service passes on what it has and
  // doesn't wait for the end.
  expect(new TextDecoder().decode((await reader.read()).value)).toBe('data: one\n\n')
  await reader.cancel()
  // Resolves only if the service drops its own connection to the model once the caller has gone.
  // Otherwise the test runs into its time limit.
  await wasCut
  // Both requests arrived, and neither carried the token of the service on to a server that has no
  // use for it.
  expect(model.requests.map(({ headers }) => headers['x-zmbx-auth'])).toEqual([undefined, undefined])
})
