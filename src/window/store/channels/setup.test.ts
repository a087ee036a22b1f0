/*
 * Takes the set-up of a bot and of the page on the home network from typed fields to a saved,
 * verified channel, against a host whose answers each test can replace. For a bot, `detect` hands
 * the typed token to the host and asks who has written to it, and `verify` tries the credentials
 * and saves them. The tests then read which calls reached the host, in what order, and what the
 * preferences say. Failing, declining or leaving halfway must not leave a channel marked as
 * verified or the wrong bot running.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { Answers } from '../../testing/hostApi.ts'
import '../../testing/partTexts.ts'
import { service } from '../../testing/services.ts'
import { openChatWindow } from '../chat/testing.ts'
import { useDialogStore } from '../dialog.ts'
import { looksLikeSlackAppToken, looksLikeSlackBotToken, looksLikeTelegramToken, useBotSetup } from './botSetup.ts'
import { useHomeAgent } from './homeAgent.ts'
import { useLanSetup } from './lanSetup.ts'

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
// Some tests switch to a fake clock and don't switch back; the next one would otherwise inherit
// it.
afterEach(() => void vi.useRealTimers())

/**
 * By default the host agrees to whatever is saved or tested, and `answers` come last, so they win.
 * `config` is what was saved for Telegram before; the other channels have nothing.
 * `channel:detectIdentity` has no default, so a test that calls `detect` brings its own.
 */
async function open(answers: Answers = {}, config: Record<string, string> | null = null) {
  const { host } = await openChatWindow({
    services: [service('home-agent-backend')],
    answers: {
      'channel:loadConfig': (kind) => (kind === 'telegram' ? config : null),
      'channel:loadPrefs': () => null,
      'channel:savePrefs': () => ({ success: true }),
      'channel:saveConfig': () => ({ success: true }),
      'channel:clearConfig': () => undefined,
      'channel:inject': () => ({ status: 'ok' }),
      'channel:test': () => ({ success: true }),
      'channel:flushPending': () => undefined,
      'channel:poll': () => [],
      'homeAgent:localWeb:getUrls': (port, allowLan) => [`http://${allowLan ? '192.168.1.2' : '127.0.0.1'}:${port}`],
      'safeStorage:isEncryptionAvailable': () => true,
      ...answers,
    },
  })
  const homeAgent = useHomeAgent()
  // Lets pending promises settle first, so that what the store starts on its own doesn't mix with
  // the steps of the test.
  await flushPromises()
  return { host, homeAgent }
}

/**
 * The 6000 ms are what the fake clocks below are measured against: 4100 ms stay within them,
 * 10,000 ms don't. The texts are interchangeable here, since no test compares them word for word.
 */
const openBot = () =>
  useBotSetup({
    kind: 'telegram',
    detectTimeoutMs: 6000,
    detectBy: 'token',
    waiting: 'CHANNEL_SETUP_UNKNOWN_ERROR',
    timedOut: 'CHANNEL_SETUP_VERIFICATION_FAILED',
    noIdentity: 'CHANNEL_SETUP_NO_SERVICE',
    saveFailed: 'CHANNEL_SETUP_STORAGE_FAILED',
  })

test('a bot is connected once somebody has written to it and a test message arrived', async () => {
  let count = 0
  // The first two questions find nobody and the third finds 77, so detection has to keep asking.
  const { host, homeAgent } = await open({
    'channel:detectIdentity': () => (++count < 3 ? { error: 'Nobody yet' } : { identity: '77' }),
  })
  vi.useFakeTimers()
  const setup = openBot()
  setup.typed.token = ' 123:abc '
  const detection = setup.detect()
  await vi.advanceTimersByTimeAsync(100)
  expect(setup.detection).toMatchObject({ state: 'loading', text: expect.stringMatching(/./) })
  await vi.advanceTimersByTimeAsync(4000)
  await detection
  // Knowing who wrote isn't enough: the channel counts as verified only after `verify`.
  expect([setup.detection.state, setup.detected.value, setup.wasVerified.value]).toEqual(['idle', '77', false])
  expect(await setup.verify()).toBe(true)
  // The spaces typed around the token are gone.
  expect(host.callsOf('channel:saveConfig')).toEqual([
    ['telegram', { kind: 'telegram', token: '123:abc', chatId: '77' }],
  ])
  expect(homeAgent.channelPrefs.telegram).toEqual({ verified: true, enabled: true, identity: '77' })
})

test('who of several people owns the bot is for the user to say', async () => {
  const people = [
    { id: '66', name: 'Mallory', text: 'Hi' },
    { id: '42', name: 'Anna', text: '/start' },
  ]
  const { host } = await open({ 'channel:detectIdentity': () => ({ identity: '66', people }) })
  const setup = openBot()
  setup.typed.token = '123:abc'
  await setup.detect()
  // The host names 66 as the identity, but with two people to choose from nobody is taken: the
  // token goes out without a `chatId`, and `verify` stays locked until `connect` names one.
  expect([setup.detected.value, setup.canVerify.value, host.callsOf('channel:inject')]).toEqual([
    '',
    false,
    [['telegram', { token: '123:abc' }]],
  ])
  await setup.connect('42')
  expect([setup.canVerify.value, host.callsOf('channel:inject').at(-1)]).toEqual([
    true,
    ['telegram', { token: '123:abc', chatId: '42' }],
  ])
})

test.each([
  ['the test message failed', { 'channel:test': () => ({ success: false, error: 'Forbidden' }) }, 'Forbidden'],
  [
    'the credentials could not be kept',
    { 'channel:saveConfig': () => ({ success: false, error: 'Disk full' }) },
    'Disk full',
  ],
  ['the service is gone', { 'channel:test': () => Promise.reject(new Error('No service')) }, 'No service'],
] as [string, Answers, string][])('never connected when %s', async (_name, answers, message) => {
  const { homeAgent } = await open(answers)
  const setup = openBot()
  Object.assign(setup.typed, { token: '123:abc' })
  // No identity is known yet, typed or saved, so this fails whatever the host would answer.
  expect(await setup.verify()).toBe(false)
  setup.detected.value = '77'
  expect(await setup.verify()).toBe(false)
  // The host's own words are shown, whether it answered with a failure or the call itself was
  // rejected.
  expect([setup.verification.text, homeAgent.channelPrefs.telegram.verified]).toEqual([message, false])
})

test('a wrong token is told at once, not as a message that nobody wrote', async () => {
  // `isRefused` is what ends the detection. An error without it only means that nobody has written
  // yet, and the asking goes on until the time is up.
  await open({ 'channel:detectIdentity': () => ({ error: 'Unauthorized', isRefused: true }) })
  const setup = openBot()
  setup.typed.token = '123:abc'
  await setup.detect()
  expect(setup.detection).toEqual({ state: 'error', text: 'Unauthorized' })
})

test('nobody wrote in time', async () => {
  await open({ 'channel:detectIdentity': () => ({ error: 'Nobody yet' }) })
  vi.useFakeTimers()
  const setup = openBot()
  setup.typed.token = '123:abc'
  const detection = setup.detect()
  await vi.advanceTimersByTimeAsync(10_000)
  await detection
  expect(setup.detection.state).toBe('error')
})

const menu = expect.any(String) as string
test.each([
  [
    'the saved bot runs again',
    { token: 'old:1', chatId: '7' },
    { kind: 'telegram', token: 'old:1', chatId: '7', menu },
  ],
  ['none runs', null, {}],
])('whoever leaves a token without a test leaves the channel as it was: %s', async (_name, saved, injected) => {
  const { host } = await open({ 'channel:detectIdentity': () => ({ identity: '99' }) }, saved)
  // Stands in for the component that shows the set-up: stopping the scope does what unmounting
  // would do to its effects.
  const screen = effectScope()
  const setup = screen.run(openBot)!
  setup.typed.token = 'new:2'
  await setup.detect()
  // The new bot has already replaced the saved one in the host, so leaving has something to undo.
  expect(host.callsOf('channel:inject').at(-1)).toEqual(['telegram', { token: 'new:2', chatId: '99' }])
  screen.stop()
  // With a saved bot its whole configuration goes back; with none, an empty one takes the new
  // token out again.
  expect(host.callsOf('channel:inject').at(-1)).toEqual(['telegram', injected])
})

test('whoever leaves while nobody has written to the new bot yet keeps the saved one', async () => {
  let owner: string | undefined
  const { host } = await open(
    {
      'channel:inject'(_kind, { chatId }) {
        // The host remembers the owner it was last given. Once the saved bot is back with its
        // `chatId` 7, `channel:detectIdentity` answers 7, which a detection still running would
        // take for the new bot's owner.
        owner = chatId
        return { status: 'ok' }
      },
      'channel:detectIdentity': () => (owner ? { identity: owner } : { error: 'Nobody yet' }),
    },
    { token: 'old:1', chatId: '7' },
  )
  vi.useFakeTimers()
  const screen = effectScope()
  const setup = screen.run(openBot)!
  setup.typed.token = 'new:2'
  const detection = setup.detect()
  await vi.advanceTimersByTimeAsync(100)
  screen.stop()
  // Time enough for a detection that wasn't ended to ask again and put the new token back over the
  // old one.
  await vi.advanceTimersByTimeAsync(4000)
  await detection
  expect(host.callsOf('channel:inject').at(-1)).toMatchObject(['telegram', { token: 'old:1' }])
})

test('a new token is kept with the identity that is saved, and cleared with everything typed', async () => {
  const { host } = await open({}, { token: 'old:1', chatId: '7' })
  const setup = openBot()
  setup.typed.token = 'new:2'
  // Works without `detect`, since the saved `chatId` 7 stands in for a detected one.
  expect(await setup.verify()).toBe(true)
  expect(host.callsOf('channel:saveConfig')).toEqual([['telegram', { kind: 'telegram', token: 'new:2', chatId: '7' }]])
  await setup.clear()
  expect([setup.typed.token, setup.detected.value, setup.isConfigured.value]).toEqual(['', '', false])
})

test.each([
  ['80', 'secret'],
  ['8080x', 'secret'],
  ['50900', 'abc'],
  ['50900', ''],
])('the page on the home network needs a port and a password: %j %j', async (port, password) => {
  const { host } = await open()
  const setup = useLanSetup()
  setup.port.value = port
  setup.password.value = password
  // `verify` checks for itself and doesn't rely on a disabled button: nothing is saved even when
  // it is called anyway.
  expect([setup.canVerify.value, await setup.verify(), host.callsOf('channel:saveConfig')]).toEqual([false, false, []])
})

test('the page is off the network until that is switched on, and its password is not kept in the open unasked', async () => {
  const { host, homeAgent } = await open({
    'safeStorage:isEncryptionAvailable': () => false,
    'safeStorage:enablePlainTextEncryption': () => ({ success: true }),
  })
  const setup = useLanSetup()
  await flushPromises()
  expect(setup.urls.value).toEqual([expect.stringContaining('127.0.0.1')])
  setup.allowLan.value = true
  setup.password.value = 'secret'
  // The user declines the first time and agrees the second, so both ways are tried on the same
  // set-up.
  const ask = vi.spyOn(useDialogStore(), 'requestConfirmation').mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  expect(await setup.verify()).toBe(false)
  // Declining is no error: the state goes back to idle, nothing is saved, and the next attempt
  // asks again.
  expect([setup.verification.state, host.callsOf('channel:saveConfig')]).toEqual(['idle', []])
  expect(await setup.verify()).toBe(true)
  expect(ask).toHaveBeenCalledTimes(2)
  expect(host.callsOf('channel:saveConfig')).toMatchObject([['local-web', { allowLan: 'true', password: 'secret' }]])
  // Once saved, the password is emptied from the field.
  expect([homeAgent.channelPrefs['local-web'].verified, setup.password.value]).toEqual([true, ''])
})

test('tokens by their shape', () => {
  expect(looksLikeTelegramToken(` 123456789:${'a'.repeat(35)}`)).toBe(true)
  // As long as the token above, 9 digits, a colon and 35 letters making 45, so length alone must
  // not be enough.
  expect(looksLikeTelegramToken('a'.repeat(45))).toBe(false)
  expect([looksLikeSlackBotToken('xoxb-1-2-a'), looksLikeSlackBotToken('xapp-1-A-b')]).toEqual([true, false])
  expect([looksLikeSlackAppToken('xapp-1-A1-b2'), looksLikeSlackAppToken('xoxb-1-2-a')]).toEqual([true, false])
})
