/** The page for phones on a bad network, with the real service and nobody behind it but the test. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { copyShippedResources } from '../../scripts/shippedResources.ts'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { startService, type Service } from '../services/startService.ts'
import { readAccessTree } from './accessTree.ts'
import { findFaults } from './axe.ts'
import { openPhone, PASSWORD, signIn, type Phone } from './phone.ts'

/**
 * Each test gets its own three. A test that stops and starts the service has `service` replaced,
 * so helpers look it up when they run and don't keep a copy.
 */
let service: Service
let phone: Phone
let start: () => Promise<void>

beforeEach(async () => {
  const [resources, state] = [temporaryFolder(), temporaryFolder()]
  await copyShippedResources(join(import.meta.dirname, '../..'), resources)
  const port = await findFreePort(44000, 45000)
  // May be called again after `service.stop()`. State folder and port are the same in each run, so
  // the page that is open on the phone finds the service at the address it knows.
  start = async () => {
    service = await startService({ folder: join(resources, 'home-agent'), env: { ZMBX_STATE_DIR: state } })
    await service.call('/channel/local-web/config', { password: PASSWORD, port: String(port) })
  }
  await start()
  phone = await openPhone(`http://127.0.0.1:${port}/`)
  // `service` is read only when the test has ended, so what is stopped here is the one started
  // last, also after a restart within the test.
  onTestFinished(async () => {
    await phone.close()
    await service.stop()
  })
  await signIn(phone)
  // `signIn` returns right after its click. The message field is the sign that the password was
  // taken, and the tests may type from here on.
  await phone.page.getByLabel('Message').waitFor()
})

/**
 * Stands in for the computer's side. A poll takes the messages away: the next one answers with an
 * empty list unless something new was said. Whoever needs a message later has to keep it.
 */
const collect = async () => (await service.call('/channel/local-web/poll')).json()

test('what nobody heard arrives once, also when the phone has ended the page meanwhile', async () => {
  const { page } = phone
  await service.stop()
  // The service is down already, so picture and text can exist only on the phone when the page is
  // reloaded below. That they arrive shows that the page had stored both.
  await page.locator('#files').setInputFiles(join(import.meta.dirname, '../../modes/base/demo/house.jpg'))
  await phone.say('What house is this?')
  await page.getByText('Not sent').waitFor()
  await start()
  await page.reload()
  // The message loses `sending` once the service has it. Only then is there something to collect,
  // and a single look would come too early.
  await expect.poll(() => page.locator('article.mine:not(.sending) img').count()).toBe(1)
  expect(await collect()).toMatchObject([{ text: 'What house is this?', images: [{ mime: 'image/jpeg' }] }])
  await page.reload()
  await page.getByText('What house is this?').waitFor()
  // The second reload must neither show the message twice nor send it again: one article, and
  // nothing left to poll.
  expect([await page.locator('article.mine').count(), await collect()]).toEqual([1, []])
})

test('what was said while the computer was away arrives in the order in which it was said', async () => {
  const { page } = phone
  // The service keeps running here; only the posting of messages fails. Each of the five is thus
  // refused on its own, the first with a picture that takes longer to send than the bare texts.
  await page.route('**/messages', (route) => route.abort())
  await page.locator('#files').setInputFiles(join(import.meta.dirname, '../../modes/base/demo/house.jpg'))
  const said = ['What house is this?', 'Who lives there?', 'Since when?', 'And before?', 'Why?']
  for (const text of said) await phone.say(text)
  await expect.poll(() => page.getByText('Not sent').count()).toBe(said.length)
  await page.unroute('**/messages')
  // One click, on the last message, has to bring all five, and the older ones before it.
  await page.getByRole('button', { name: 'Send again' }).last().click()
  const heard: string[] = []
  // `push` answers with the new length, so the poll below sees how many have come so far. If three
  // polls bring 2, 0 and 3 messages, it reads 2, 2 and 5, and `heard` has them in the order of
  // arrival.
  const listen = async () => heard.push(...((await collect()) as { text: string }[]).map(({ text }) => text))
  await expect.poll(listen).toBe(said.length)
  expect(heard).toEqual(said)
})

test('an answer that is half written when the phone ends the page still goes to who has asked', async () => {
  const { page } = phone
  const buttons = [[{ text: 'Answer', callbackData: 'answer' }]]
  await service.call('/channel/local-web/send/keyboard', { text: 'Which house?', buttons, answer_title: 'Holidays' })
  // The tap sends nothing yet: it makes the next message an answer to this one. Both that link and
  // the half-written text must outlive the reload.
  await page.getByRole('button', { name: 'Answer', exact: true }).click()
  await page.getByLabel('Message').fill('The one')
  await page.reload()
  await page.getByText('Answer to Holidays').waitFor()
  expect(await page.getByLabel('Message').inputValue()).toBe('The one')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(collect).toMatchObject([{ text: 'The one', reply_to: expect.any(String) as string }])
  await page.reload()
  await page.locator('article.mine').waitFor()
  // A sent draft must be forgotten in the store too, else the reload would bring back the text and
  // the answer's heading.
  expect(await page.getByLabel('Message').inputValue()).toBe('')
  expect(await page.getByText('Answer to Holidays').isVisible()).toBe(false)
})

test('a picture that the phone can’t read is one all the same: the computer may know it, or says why not', async () => {
  const { page } = phone
  // Eight bytes that no browser can draw. The page therefore shows a link with the file's name
  // instead of an image, yet still sends the file among the images with its own type.
  const buffer = Buffer.from('ftypheic')
  await page.locator('#files').setInputFiles({ name: 'house.heic', mimeType: 'image/heic', buffer })
  await phone.say('What house is this?')
  await page.locator('article.mine:not(.sending)').getByRole('link', { name: 'house.heic' }).waitFor()
  expect(await collect()).toMatchObject([{ text: 'What house is this?', images: [{ mime: 'image/heic' }] }])
})

test('a file that the phone doesn’t hand out is told as such, and holds up nothing else', async () => {
  const { page } = phone
  // Lets each read of a file in this page end with an error event, as when the phone withholds the
  // file.
  await page.evaluate(() => {
    FileReader.prototype.readAsDataURL = function () {
      this.dispatchEvent(new Event('error'))
    }
  })
  await page
    .locator('#files')
    .setInputFiles({ name: 'far.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') })
  await phone.say('What does it say?')
  await page.getByText('That file could not be read').waitFor()
  await phone.say('And who are you?')
  await expect.poll(collect).toMatchObject([{ text: 'And who are you?' }])
  // Sending again could not help with a file that can't be read, so the page must not offer it.
  expect(await page.getByText('Send again').count()).toBe(0)
})

test('a picture that comes into view while the computer is away is there as soon as that is back', async () => {
  const { page } = phone
  await page.route('**/media/*', (route) => route.abort())
  const base64 = await readFile(join(import.meta.dirname, '../../modes/base/demo/house.jpg'), 'base64')
  await service.call('/channel/local-web/send/photo', { base64, caption: 'A house' })
  const picture = page.getByRole('img', { name: 'A house' })
  // `complete` is true for an image that failed to load as well; only a width above zero tells
  // that there is a picture.
  const isShown = () => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth > 0)
  await phone.hears('A house')
  await expect.poll(isShown).toBe(false)
  await page.unroute('**/media/*')
  // The route is open again, but nothing has asked for the picture since. This event, which a
  // browser sends when a page comes back into view, is the page's cue to try once more.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await expect.poll(isShown).toBe(true)
})

test('the computer tells two phones from each other, and knows one again whose page was loaded anew', async () => {
  // `openPhone` launches a browser of its own, so the two phones share no cookies or storage.
  const other = await openPhone(phone.page.url())
  onTestFinished(() => other.close())
  await signIn(other)
  async function nameOf({ page, say }: Phone): Promise<string> {
    await page.reload()
    await say('Hello')
    let messages: { chat_id: string }[] = []
    // The assignment keeps what the successful poll brought, as a second poll would come back
    // empty. It also leaves nothing behind for the next call of `nameOf`.
    await expect.poll(async () => (messages = await collect()).length).toBe(1)
    return messages[0]!.chat_id
  }
  const first = await nameOf(phone)
  expect([(await nameOf(other)) === first, (await nameOf(phone)) === first]).toEqual([false, true])
})

test('a tap that nobody heard goes again, unless its owner has changed their mind', async () => {
  const { page } = phone
  const buttons = [
    [
      { text: 'Yes', callbackData: 'yes' },
      { text: 'No', callbackData: 'no' },
    ],
  ]
  await service.call('/channel/local-web/send/keyboard', { text: 'Sure?', buttons })
  await phone.hears('Sure?')
  await service.stop()
  await page.getByRole('button', { name: 'Yes' }).click()
  await page.getByText('Not sent').waitFor()
  // The second tap replaces the first one that is still waiting. After the restart a single
  // callback may arrive, "no", and the mark on the unsent tap has to go.
  await page.getByRole('button', { name: 'No', exact: true }).click()
  await start()
  await expect.poll(collect).toMatchObject([{ callback: 'no' }])
  await expect.poll(() => page.getByText('Not sent').count()).toBe(0)
})

test('the field grows with what is written, as far as the keyboard leaves room for the chat', async () => {
  const { page } = phone
  await page.setViewportSize({ width: 360, height: 420 })
  const field = page.getByLabel('Message')
  const height = async () => (await field.boundingBox())!.height
  // The height of the empty field is the measure for the rest: 132 characters must make it nearly
  // twice as high, 1320 must stop below 210 pixels, half the window, and sending must bring it
  // back to exactly this.
  const line = await height()
  await field.fill('As people write when they have much to say. '.repeat(3))
  expect(await height()).toBeGreaterThan(1.8 * line)
  await field.fill('As people write when they have much to say. '.repeat(30))
  expect(await height()).toBeLessThan(420 / 2)
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(height).toBe(line)
})

test('a screen reader hears each message once it is finished, and finds who said it', async () => {
  const send = (action: string, text: string) => service.call(`/channel/local-web/send/${action}`, { text })
  const answer = phone.page.getByRole('article', { name: 'Zembrix' })
  await phone.page.locator('[role=log][aria-live=polite]').waitFor()
  await phone.say('Why?')
  await expect.poll(async () => (await collect()).at(-1)).toMatchObject({ text: 'Why?' })
  await send('update', 'Because it')
  await phone.hears('Because it')
  // The log around it is polite, so each change of a growing answer would be read out. "off" on
  // the article silences it until the final reply takes the attribute away, and the log's setting
  // applies again.
  expect(await answer.getAttribute('aria-live')).toBe('off')
  await send('reply', 'Because it is so.')
  await phone.hears('it is so.')
  expect(await answer.getAttribute('aria-live')).toBe(null)
  const log = (await readAccessTree(phone.page)).filter(({ role }) => ['log', 'article'].includes(role))
  expect(log.map(({ role, name, live }) => [role, name, live])).toEqual([
    ['log', '', 'polite'],
    ['article', 'You', undefined],
    ['article', 'Zembrix', undefined],
  ])
  expect(await findFaults(phone.page)).toEqual([])
})

test('signs that are no markup stay, and bold words, links and cells end where they do on the computer', async () => {
  // Each line holds something that common Markdown rules get wrong here: pairs of tildes and
  // asterisks between digits, an address-like version, bold that ends in punctuation right before
  // a letter or digit, a link followed by Chinese punctuation, and a bar within code in a table
  // cell.
  const text = `Take 1~2, 2~3 times: 3*4=12, 5*6=30, react@18.2.0

**价格：**100元，见https://a.b/c。谢谢

| a |
| - |
| x<br>y |
| \`x|y\` |`
  await service.call('/channel/local-web/send/reply', { text })
  const cell = phone.page.locator('article td')
  await cell.last().waitFor()
  const shown = await phone.page
    .locator('article p:not(.dots)')
    .or(cell)
    .evaluateAll((all) => all.map((one) => one.innerHTML))
  // Attributes that concern only how a link opens are cut out, so that the comparison is about
  // where the markup begins and ends. The table's head is not in the list, since only `td` cells
  // are collected.
  expect(shown.map((part) => part.replace(/ (target|rel)="[^"]*"/g, ''))).toEqual([
    'Take 1~2, 2~3 times: 3*4=12, 5*6=30, react@18.2.0',
    '<strong>价格：</strong>100元，见<a href="https://a.b/c">https://a.b/c</a>。谢谢',
    'x<br>y',
    '<code>x|y</code>',
  ])
})
