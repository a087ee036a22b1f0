/** Somebody with a phone asks this computer: the real application, the real service, and its page in a browser of its own. */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TRADE_SHOW_OPTIONS } from '../../src/common/lib/sharedUse/options.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startSlack, type FakeSlack } from '../fakes/messengers/slack.ts'
import { startTelegram, type FakeTelegram } from '../fakes/messengers/telegram.ts'
import { startApp, type App } from './app.ts'
import { letAgentAsk, openChannelSetup, openPhone, setUpLanChat, signIn, type Phone } from './phone.ts'
import { promptField } from './prompt.ts'
import { leaveTour } from './station.ts'

/**
 * The tests build on one another: the first signs the phone in, later ones count what earlier ones
 * said, and the messengers stay connected once they are set up.
 */
let app: App
let phone: Phone
let telegram: FakeTelegram
let slack: FakeSlack

beforeAll(async () => {
  ;[telegram, slack] = await Promise.all([startTelegram(), startSlack()])
  // The messengers were started first because their addresses go into the environment of the
  // application.
  app = await startApp({
    env: { ZMBX_TELEGRAM_API: telegram.url, ZMBX_SLACK_API: slack.url },
    prepare: ({ resources }) => installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 150 }),
  })
})
afterAll(async () => {
  await phone?.close()
  await app?.stop()
  await Promise.all([telegram?.stop(), slack?.stop()])
})

test('the page on the home network is set up in three steps, and a question there is answered', async () => {
  await app.hostApi.setUpService('home-agent-backend')
  await app.hostApi.startService('home-agent-backend')
  phone = await openPhone(await setUpLanChat(app))
  // The wrong password comes first, which also shows that a refused try doesn't block the right
  // one after it.
  await signIn(phone, 'moss-kettle')
  await phone.page.getByText('That password is wrong.').waitFor()
  await signIn(phone)
  await phone.say('What can I cook with leeks?')
  await phone.hears('You said: What can I cook with leeks?')
})

test('the page speaks the language of the phone', async () => {
  // This page has to log in by itself although the first one is signed in already. The wrong
  // password is used on purpose, to see the error in Polish.
  const page = await phone.newPage({ locale: 'pl-PL' })
  await page.goto(phone.page.url())
  await page.getByLabel('Hasło czatu').fill('moss-kettle')
  await page.getByRole('button', { name: 'Zaloguj się' }).click()
  await page.getByText('To hasło jest nieprawidłowe.').waitFor()
})

test('after a restart of the application the phone goes on where it was, and what it said meanwhile is answered', async () => {
  // The wait of a minute keeps the answer unfinished until the application closes.
  await phone.say('!say Half an answer\n!wait 60000')
  await phone.hears('Half an answer')
  app = await app.restart(async () => {
    await phone.page.getByText('No connection to your computer').waitFor()
  })
  // This is the owner's third message, after the leeks and the half answer, hence the 3 below.
  await phone.say('Are you back?')
  await phone.hears('You said: Are you back?')
  await phone.hears('Stopped — Zembrix closed.')
  // The half answer is left where it was.
  expect(await phone.page.locator('article.mine').count()).toBe(3)
  // The owner's own message contains the same words, so it has to be left out of the count.
  expect(await phone.page.locator('article:not(.mine)', { hasText: 'Half an answer' }).count()).toBe(1)
  // Loaded anew, the page still knows what was said before.
  await phone.page.reload()
  await phone.hears('You said: What can I cook with leeks?')
})

test('whoever waits at the phone when the application is killed hears so after the next start', async () => {
  await phone.say('!say One more half\n!wait 60000')
  await phone.hears('One more half')
  const stopped = phone.page.locator('article', { hasText: 'Stopped — Zembrix closed.' })
  // Earlier tests have left such notices in the chat, so only the difference counts.
  const before = await stopped.count()
  // SIGKILL leaves no time to tell the phone anything; the notice can only come from the next
  // start.
  app.process.kill('SIGKILL')
  await app.exited
  app = await app.restart()
  await expect.poll(() => stopped.count()).toBe(before + 1)
  // The model would go on with what it was asked there.
  await phone.say('/new')
  await phone.hears('Started a new chat thread')
})

test('an answer reaches the phone whole, also when the window is loaded anew in the middle of it', async () => {
  const stopped = phone.page.locator('article', { hasText: 'Stopped — Zembrix closed.' })
  const before = await stopped.count()
  // The seven seconds in the middle leave room for two reloads before the second half is said.
  await phone.say('!say The first half\n!wait 7000\n!say and the second.')
  await phone.hears('The first half')
  await phone.say('Who waits meanwhile?')
  // Counts the entries of the phone in what the window has stored. While there are none this is
  // undefined, and the poll goes on. It reaches 2 with the answer under way and the question that
  // waits, and only then may the window be reloaded, or one of them could be lost for another
  // reason.
  const waiting = () => app.page.evaluate(() => localStorage.getItem('homeAgent')?.match(/"kind":"local-web"/g)?.length)
  await expect.poll(waiting).toBe(2)
  await app.page.reload()
  // Who isn't sure that it helped does so once more.
  await app.page.getByRole('switch', { name: 'Home Agent' }).waitFor()
  await app.page.reload()
  // The s flag lets the dot match line breaks, so both halves have to stand in the same answer, in
  // this order.
  await phone.hears(/The first half.*and the second\./s)
  await phone.hears('You said: Who waits meanwhile?')
  // The reloads must not count as a stop: no new notice may have appeared.
  expect(await stopped.count()).toBe(before)
})

test('a Telegram bot is set up: its token is typed, its owner found, the connection tried', async () => {
  const { page } = app
  await openChannelSetup(app, 'Telegram')
  await page.getByLabel('Bot token').fill(telegram.token)
  // Two people have written to the bot before Detect is clicked, so the owner has to be picked
  // from a list. The id 42 of the one picked becomes the chat ID.
  telegram.say('/start', 42, { from: { id: 42, first_name: 'Anna' } })
  telegram.say('Hello', 66, { from: { id: 66, first_name: 'Mallory' } })
  await page.getByRole('button', { name: 'Detect' }).click()
  await page.getByRole('radio', { name: /^Anna/ }).click()
  await page.getByText('Chat ID: 42 · Anna').waitFor()
  await page.getByRole('button', { name: 'Send Test Message' }).click()
  await page.getByRole('heading', { name: 'Connected & verified' }).waitFor()
  expect(telegram.shown[0]!.text).toContain('Home Agent is connected!')
  await page.getByRole('button', { name: 'Done' }).click()

  telegram.say('Where do trains go?')
  await expect.poll(() => telegram.shown.at(-1)?.text).toBe('You said: Where do trains go?')
  // Drafts were shown on the way to the final answer.
  expect(telegram.drafts().length).toBeGreaterThan(0)
})

test('a Slack app is set up from its manifest, and its answer takes the place of its draft', async () => {
  const { page } = app
  await openChannelSetup(app, 'Slack')
  await page.getByLabel('Bot token').fill(slack.botToken)
  await page.getByLabel('App-level token').fill(slack.appToken)
  // Detect finds the owner by a message, so one is sent before the click.
  slack.say('Hello')
  await page.getByRole('button', { name: 'Detect' }).click()
  await page.getByText(`User ID: ${slack.owner}`).waitFor()
  await page.getByRole('button', { name: 'Send Test Message' }).click()
  await page.getByRole('heading', { name: 'Connected & verified' }).waitFor()
  await page.getByRole('button', { name: 'Done' }).click()

  slack.say('Where do buses go?')
  await expect.poll(() => slack.posts.at(-1)?.text).toBe('You said: Where do buses go?')
  // A draft left standing beside the answer would make this 2.
  expect(slack.posts.filter(({ text }) => text.includes('buses'))).toHaveLength(1)

  // Also when the window is loaded anew in the middle of it.
  slack.say('!say Boats go\n!wait 5000\n!say to the island.')
  // Waits for the first half, so that the reload falls into the five seconds before the second.
  await expect.poll(() => slack.posts.at(-1)?.text).toContain('Boats go')
  await page.reload()
  // Anchored at both ends: the post has to begin with the first half and end with the second, with
  // nothing put before or after them.
  await expect.poll(() => slack.posts.at(-1)?.text).toMatch(/^Boats go.*to the island\.$/s)
  expect(slack.posts.filter(({ text }) => text.includes('Boats'))).toHaveLength(1)
})

test('two messengers, the page and the desk ask at once, three times each, and each reads its own answers', async () => {
  // For 'Slack' this gives 'Slack asks 1' to 'Slack asks 3', and answers puts 'You said: ' before
  // each. The name in each question shows at once when an answer went to the wrong place.
  const questions = (who: string) => [1, 2, 3].map((count) => `${who} asks ${count}`)
  const answers = (who: string) => questions(who).map((question) => `You said: ${question}`)
  const desk = app.page.getByRole('region', { name: 'Assistant reply' })
  for (const question of questions('Telegram')) telegram.say(question)
  for (const question of questions('Slack')) slack.say(question)
  for (const question of questions('The page')) await phone.say(question)
  // The desk waits for each answer before it asks again, while the messengers were given all three
  // questions without a pause.
  for (const question of questions('The desk')) {
    await promptField(app.page).fill(question)
    await app.page.getByRole('button', { name: 'Send', exact: true }).click()
    await desk.filter({ hasText: `You said: ${question}` }).waitFor()
  }
  // The last three have to be these, in the order of the questions; an answer meant for somebody
  // else among them would fail the comparison.
  await expect.poll(() => telegram.shown.slice(-3).map(({ text }) => text)).toEqual(answers('Telegram'))
  await expect.poll(() => slack.posts.slice(-3).map(({ text }) => text)).toEqual(answers('Slack'))
  // Leaves out the owner's messages and the typing sign, so that only answers are compared.
  const page = phone.page.locator('article:not(.mine):not(#typing)')
  await expect.poll(async () => (await page.allInnerTexts()).slice(-3)).toEqual(answers('The page'))
})

test('an agent is answered by a reply in Telegram, and in its thread in Slack', async () => {
  const workspace = join(app.folders.home, 'Scans')
  await mkdir(workspace)
  // The reply is itself a script that writes a file. The file turns up in the workspace only if
  // the words reached the agent that asked.
  const answer = (name: string) => `!call write {"path":"${name}","content":"yes"}\n!then\n!say Thank you.`
  await letAgentAsk(app, workspace, 'North or south?')
  await expect.poll(() => telegram.shown.at(-1)?.text).toContain('North or south?')
  // The message id ties the reply to the question.
  telegram.say(answer('telegram.txt'), 42, { reply_to_message: { message_id: telegram.shown.at(-1)!.message_id } })
  await expect.poll(() => telegram.shown.at(-1)?.text).toContain('Thank you.')

  await openChannelSetup(app, 'Slack')
  // Questions of agents went to Telegram until here; the next one has to arrive in Slack.
  await app.page.getByRole('button', { name: /^Send notifications to/ }).click()
  await app.page.getByRole('menuitemradio', { name: 'Slack' }).click()
  await app.page.getByRole('button', { name: 'Done' }).click()
  await letAgentAsk(app, workspace, 'East or west?')
  await expect.poll(() => slack.posts.at(-1)?.text).toContain('East or west?')
  // The ts of the question names its thread. The reply is sent into it, and the answer to that has
  // to carry the same thread_ts.
  const thread = slack.posts.at(-1)!.ts
  slack.say(answer('slack.txt'), slack.owner, { thread_ts: thread })
  await expect
    .poll(() => slack.posts.at(-1))
    .toMatchObject({ text: expect.stringContaining('Thank you.'), thread_ts: thread })
  expect(await readdir(workspace)).toEqual(expect.arrayContaining(['telegram.txt', 'slack.txt']))
})

test('visitors of a station see nothing of what the owner says from the phone, who hears why', async () => {
  // The settings are changed while the application is down, so that the next start reads them. The
  // station options are spread last and win over what was there.
  app = await app.restart(async () => {
    const file = join(app.folders.resources, 'settings.json')
    const settings = JSON.parse(await readFile(file, 'utf8'))
    const station = { ...TRADE_SHOW_OPTIONS, isDemoModeEnabled: true, demoModePasscode: 'open sesame' }
    await writeFile(file, JSON.stringify({ ...settings, ...station }))
  })
  await phone.say('The PIN is 4711')
  await phone.hears('Visitors are using this computer')
  await leaveTour(app.page)
  // count doesn't wait for anything. It can be trusted here because the phone has already been
  // told the reason, so the message has been dealt with.
  expect(await app.page.getByText('4711').count()).toBe(0)
})
