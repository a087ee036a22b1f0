import { cp, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSlack } from '../../../../../tests/fakes/messengers/slack.ts'
import { startTelegram } from '../../../../../tests/fakes/messengers/telegram.ts'
import { readTree, temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { findFreePort } from '../../install/freePort.ts'
import type { ApiService } from '../apiService.ts'
import { createTestHost } from '../testHost.ts'
import { localWebUrlsFor } from './credentialTests.ts'
import { createHomeAgentChannels } from './homeAgentChannels.ts'
import { HomeAgentService } from './homeAgentService.ts'

vi.mock(import('node:fs/promises'), { spy: true })

const lines: string[] = []
const log = { info: (line: string) => void lines.push(line), warn: (line: string) => void lines.push(line) }
/** Turned round, so that a secret in the clear would be seen. */
const turned = (text: string) => [...text].toReversed().join('')
const secrets = {
  encrypt: async (text: string) => Buffer.from(turned(text)),
  decrypt: async (bytes: Uint8Array) => turned(Buffer.from(bytes).toString()),
}

function open(
  folder = temporaryFolder(),
  service?: ApiService,
  apis: { telegramApi?: string; slackApi?: string } = {},
) {
  return { folder, ...createHomeAgentChannels({ folder, secrets, service: () => service, log, ...apis }) }
}

test('credentials are kept encrypted, an empty secret keeps the stored one, and flags survive both', async () => {
  const channels = open()
  await channels.saveChannelPrefs('local-web', { enabled: true })
  expect([await channels.loadChannelConfig('local-web'), await channels.loadChannelPrefs('local-web')]).toEqual([
    {},
    { verified: false, enabled: true },
  ])
  const config = { kind: 'local-web', password: '  two words ', port: '9000', allowLan: 'false', sessionId: 'local' }
  await channels.saveChannelConfig('local-web', config)
  await channels.saveChannelConfig('local-web', { port: '9001', password: '' })
  expect(await channels.loadChannelConfig('local-web')).toEqual({
    password: 'two words',
    port: '9001',
    allowLan: '',
    sessionId: '',
  })
  expect(await channels.loadChannelPrefs('local-web')).toEqual({ verified: false, enabled: true })
  await channels.saveChannelConfig('telegram', { token: ' 12:\n34 ', chatId: '42' })
  expect(await channels.loadChannelConfig('telegram')).toEqual({ token: '12:34', chatId: '42' })
  expect(Object.values(readTree(channels.folder)).join()).not.toContain('12:34')
})

test('a file that a virus scanner holds for a moment keeps its token', async () => {
  const channels = open()
  await channels.saveChannelConfig('telegram', { token: '12:34', chatId: '42' })
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY' }))
  await channels.saveChannelPrefs('telegram', { enabled: true })
  expect(await channels.loadChannelConfig('telegram')).toEqual({ token: '12:34', chatId: '42' })
})

test('what an older version left is taken over once, and is gone with its channel', async () => {
  const [token, botToken] = [await secrets.encrypt('12:34'), await secrets.encrypt('xoxb')]
  const folder = writeTree(temporaryFolder(), {
    'home-agent-config.json': JSON.stringify({ encryptedToken: token, chatId: '42' }),
    'home-agent-slack-config.json': JSON.stringify({ encryptedBotToken: botToken, userId: 'U1' }),
  })
  const channels = open(folder)
  expect([
    await channels.loadChannelConfig('telegram'),
    await channels.loadChannelPrefs('telegram'),
    await channels.loadChannelConfig('slack'),
  ]).toEqual([{ token: '12:34', chatId: '42' }, { verified: true, enabled: true }, null])
  await channels.clearChannelConfig('telegram')
  expect(await open(folder).loadChannelConfig('telegram')).toBeNull()
})

test('without the running service every call answers at once', async () => {
  const channels = open()
  expect([
    await channels.channelPoll('telegram'),
    await channels.channelSend('telegram', 'reply', {}),
    await channels.channelSetConfig('telegram', {}),
    await channels.channelDetectIdentity('telegram', {}),
    await channels.channelDetectIdentity('slack', {}),
    await channels.channelTest('local-web'),
    await channels.channelTest('discord'),
  ]).toEqual([
    [],
    { success: false, error: 'Home Agent not running' },
    { status: 'not_running' },
    expect.objectContaining({ error: 'No saved token' }),
    expect.objectContaining({ error: 'No saved bot token' }),
    { success: false, error: 'Home Agent backend is not running yet.' },
    { success: false, error: 'verification not implemented for discord' },
  ])
})

test('saved credentials are tried at the messengers themselves', async () => {
  const [telegram, slack] = await Promise.all([startTelegram(), startSlack()])
  onTestFinished(async () => void (await Promise.all([telegram.stop(), slack.stop()])))
  const channels = open(undefined, undefined, { telegramApi: telegram.url, slackApi: slack.url })
  const told: unknown[] = [await channels.channelTest('telegram')]
  await channels.saveChannelConfig('telegram', { token: telegram.token })
  told.push(await channels.channelTest('telegram'))
  await channels.saveChannelConfig('telegram', { chatId: '42' })
  told.push(await channels.channelTest('telegram'), telegram.shown.length)
  told.push(await channels.channelDetectIdentity('telegram', { token: ' 1:2 3' }))
  await channels.saveChannelConfig('slack', { botToken: slack.botToken, appToken: slack.appToken, userId: slack.owner })
  told.push(await channels.channelTest('slack'), slack.posts.length)
  await channels.saveChannelConfig('slack', { appToken: 'xapp-wrong', userId: slack.owner })
  told.push(await channels.channelTest('slack'))
  await channels.saveChannelConfig('slack', { botToken: 'xoxb-wrong', userId: slack.owner })
  told.push(await channels.channelTest('slack'), await channels.channelDetectIdentityFromSaved('slack'))
  expect(told).toEqual([
    { success: false, error: 'No config saved' },
    { success: false, error: 'Incomplete telegram config' },
    { success: true },
    1,
    expect.objectContaining({ error: 'Telegram error: Unauthorized (token length: 4)', isRefused: true }),
    { success: true },
    1,
    { success: false, error: 'apps.connections.open failed: invalid_auth' },
    { success: false, error: 'auth.test failed: invalid_auth' },
    expect.objectContaining({ error: 'Slack auth.test failed: invalid_auth', isRefused: true }),
  ])
})

test('the LAN chat is tried by serving it: by the installed service, with the token of its start', async () => {
  const config = temporaryFolder()
  vi.stubEnv(process.platform === 'win32' ? 'APPDATA' : 'XDG_CONFIG_HOME', config)
  onTestFinished(() => void vi.unstubAllEnvs())
  const host = await createTestHost()
  for (const [folder, project] of [
    ['home-agent-backend', 'home-agent'],
    ['shared', 'shared'],
  ] as const) {
    const source = join(import.meta.dirname, '../../../../../backends', folder)
    await cp(source, join(host.installRoot, project), { recursive: true })
  }
  const service = new HomeAgentService(await findFreePort(58000, 58999), host)
  onTestFinished(async () => void (await service.stop()))
  for await (const { status, debugMessage } of service.set_up()) expect([status, debugMessage]).not.toContain('failed')
  expect(await service.start()).toBe('running')
  const channels = open(undefined, service)
  const port = String(await findFreePort(40000, 41000))
  await channels.saveChannelConfig('local-web', { password: 'kettle-moss', port, allowLan: 'false' })
  expect([await channels.channelTest('local-web'), await channels.channelDetectIdentity('local-web', {})]).toEqual([
    { success: true },
    { identity: 'local' },
  ])
  expect(await channels.channelSend('local-web', 'post', { text: 'Hello' })).toEqual({
    success: true,
    messageId: expect.any(Number) as number,
  })
  const page = () => fetch(`http://127.0.0.1:${port}/`).then(({ status }) => status)
  expect(await page()).toBe(200)
  await channels.clearChannelConfig('local-web')
  await expect(page()).rejects.toThrow()
  // Nobody at the phone could start it again.
  for (const after of ['running', 'running', 'running', 'failed']) {
    const [running] = service.ownedPids()
    process.kill(running!, 'SIGKILL')
    await expect.poll(() => [service.currentStatus, service.ownedPids().includes(running!)]).toEqual([after, false])
  }
  // What it has to remember lies with the user's data, not with the program.
  expect(Object.keys(readTree(config)).map((path) => basename(path))).toEqual(['local-web.json'])
})

test('the addresses of the LAN chat leave the computer only when that is allowed', () => {
  const at = (address: string, family: 'IPv4' | 'IPv6', internal = false) =>
    ({ address, family, internal, netmask: '', mac: '', cidr: null, scopeid: 0 }) as never
  const interfaces = {
    lo: [at('127.0.0.1', 'IPv4', true)],
    wifi: [at('192.168.1.5', 'IPv4'), at('fe80::1', 'IPv6')],
    lan: [at('10.0.0.2', 'IPv4')],
  }
  const here = ['http://127.0.0.1:8765/', 'http://localhost:8765/']
  expect([localWebUrlsFor(8765, false, interfaces), localWebUrlsFor(8765, true, interfaces)]).toEqual([
    here,
    [...here, 'http://192.168.1.5:8765/', 'http://10.0.0.2:8765/'],
  ])
})
