/**
 * Tries a channel's saved credentials and finds out who writes to its bot, while the user sets the channel up. The messengers
 * are asked from here, so that nothing has to run with credentials that nobody has tested.
 */
import { networkInterfaces, type NetworkInterfaceInfo } from 'node:os'
import type { UsableChannel } from '../../../../common/lib/channels/messengers.ts'
import { told, type CodedText, type TextCode } from '../../../../common/lib/codedTexts.ts'
import type { ChannelIdentity, ChannelKind } from '../../../../common/types/homeAgent.ts'
import type { IpcFail, IpcMutationResult } from '../../../../common/types/rows.ts'
import { ipcErrorText, ipcFail } from '../../../kernel/wire/ipc.ts'
import type { ChannelFiles } from './channelFiles.ts'
import type { ChannelFields, ChannelService } from './channelService.ts'

const INVITATION = 'Send me any message — the AI will decide whether to reply with text or generate an image.'

/** What the service says while nothing is wrong. */
const NOT_YET = ['no identity yet', 'service_not_running']

interface SlackAnswer {
  ok?: boolean
  error?: string
}

interface CredentialTestOptions {
  files: Pick<ChannelFiles, 'loadChannelConfig'>
  service: Pick<ChannelService, 'isRunning' | 'channelSetConfig' | 'channelGetIdentity'>
  /** Where the messengers answer. */
  telegramApi: string
  slackApi: string
}

/**
 * Two jobs share these helpers: channelTest tries what is saved, while channelDetectIdentity works
 * with the fields it is given, saved or not. Nothing is remembered between calls.
 */
export function createCredentialTests({ files, service, telegramApi, slackApi }: CredentialTestOptions) {
  // Slack reports most refusals in the body, with ok false under HTTP 200, so callers must look at
  // ok; the HTTP status isn't passed on.
  async function askSlack(method: string, token: string, message?: object): Promise<SlackAnswer> {
    const type = message ? 'application/json; charset=utf-8' : 'application/x-www-form-urlencoded'
    const answer = await fetch(`${slackApi}/${method}`, {
      method: 'POST',
      headers: { 'Content-Type': type, Authorization: `Bearer ${token}` },
      ...(message && { body: JSON.stringify(message) }),
    })
    return (await answer.json()) as SlackAnswer
  }

  async function testTelegram(): Promise<IpcMutationResult> {
    const config = await files.loadChannelConfig('telegram')
    if (!config) return failed('No config saved')
    // loadChannelConfig leaves out a secret that it couldn't decrypt, so such a token ends here as
    // well.
    if (!config.token || !config.chatId) return failed('Incomplete telegram config')
    const text = `✅ <b>Home Agent is connected!</b>\n\n${INVITATION}\nUse /help to see all explicit command overrides.`
    // Telegram takes the token as part of the path, not in a header, so this address is itself a
    // secret and must not be logged.
    const answer = await fetch(`${telegramApi}/bot${config.token}/sendMessage`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ chat_id: config.chatId, parse_mode: 'HTML', text }),
    })
    // On refusal the user gets Telegram's answer as it came, JSON included.
    return answer.ok ? { success: true } : failed(await answer.text())
  }

  // The steps go from silent to visible: first the bot token, then the app token, and the message
  // only when both were accepted. A failed test therefore leaves no greeting with the user.
  async function testSlack(): Promise<IpcMutationResult> {
    const config = await files.loadChannelConfig('slack')
    if (!config) return failed('No Slack config saved')
    const { botToken, appToken, userId } = config
    if (!botToken) return failed('No bot token saved')
    if (!userId) return failed('No DM partner detected yet — DM the bot, then click Detect.')
    const known = await askSlack('auth.test', botToken)
    if (!known.ok) return failed(`auth.test failed: ${known.error ?? 'unknown'}`)
    // Without it the bot could speak, and would hear nothing.
    const socket = await askSlack('apps.connections.open', appToken ?? '')
    if (!socket.ok) return failed(`apps.connections.open failed: ${socket.error ?? 'unknown'}`)
    const text = `:white_check_mark: *Home Agent is connected to Slack!*\n\n${INVITATION}\nUse \`/help\` to see all explicit command overrides.`
    // A user's id in place of a channel makes Slack deliver this as a direct message.
    const posted = await askSlack('chat.postMessage', botToken, { channel: userId, text })
    return posted.ok ? { success: true } : failed(`chat.postMessage failed: ${posted.error ?? 'unknown'}`)
  }

  /** There is nobody else to ask: a page that is served works. */
  async function testLocalWeb(): Promise<IpcMutationResult> {
    if (!service.isRunning()) return failed('Home Agent backend is not running yet.')
    const config = await files.loadChannelConfig('local-web')
    if (!config?.password) return failed('Choose a password for the LAN chat first.')
    // This starts the page with the saved settings, so the test has a lasting effect. It doesn't
    // reject: failures come back as a status.
    const { status, error } = await service.channelSetConfig('local-web', config)
    // A repeated test finds the page already there, which is just as good.
    const isServed = status === 'started' || status === 'already_running'
    return isServed ? { success: true } : failed(error ?? 'Could not start the LAN chat server.')
  }

  type Test = () => Promise<IpcMutationResult>
  // The first half of the type makes the compiler demand a test for each usable channel; the
  // second lets any other kind be looked up and come out undefined.
  const tests: Record<UsableChannel, Test> & Partial<Record<ChannelKind, Test>> = {
    telegram: testTelegram,
    slack: testSlack,
    'local-web': testLocalWeb,
  }

  async function detectOnTelegram(token: string): Promise<ChannelIdentity> {
    if (!token) return problem('channel/no-token')
    // getMe tries the token without sending anything to anyone.
    const answer = await fetch(`${telegramApi}/bot${token}/getMe`)
    if (!answer.ok) {
      const { description } = (await answer.json().catch(() => ({}))) as { description?: string }
      // Only these two blame the token. After a 429 or a 502, say, isRefused stays unset, since
      // the same token may work later.
      const isRefused = answer.status === 401 || answer.status === 404
      const { length } = token
      // The message carries the length of the token, not the token.
      const answered = description
        ? problem('channel/telegram-refused', { reason: description, length })
        : problem('channel/bad-token', { length })
      return { ...answered, ...(isRefused && { isRefused }) }
    }
    // Who wrote to the bot is known only to the running service, so it is asked once more after
    // the token has proved good.
    const known = await service.channelGetIdentity('telegram')
    if ('identity' in known) return known
    return problem('channel/no-telegram-message')
  }

  async function detectOnSlack(token: string): Promise<ChannelIdentity> {
    if (!token) return problem('channel/no-bot-token')
    const known = await service.channelGetIdentity('slack')
    if ('identity' in known) return known
    const { ok, error = 'unknown' } = await askSlack('auth.test', token)
    // The bot token is tried before the service's complaint is read, so what remains below can be
    // put down to the app token or the connection.
    if (!ok) return { ...problem('channel/slack-refused', { reason: error }), isRefused: true }
    // The other token can only be tried by the running bot.
    if (known.code === 'link_disabled') return { ...problem('channel/slack-socket-off'), isRefused: true }
    if (known.code) return { ...problem('channel/slack-app-refused', { reason: known.code }), isRefused: true }
    // Texts in NOT_YET only mean that nobody has written so far; any other counts as a refusal.
    if (!NOT_YET.includes(known.error)) return { error: known.error, isRefused: true }
    // Without isRefused, as nothing is wrong yet: the user still has to write to the bot.
    return problem('channel/no-slack-message')
  }

  async function channelDetectIdentity(kind: ChannelKind, config: ChannelFields): Promise<ChannelIdentity> {
    // Somebody already known ends the search before any token is looked at or any messenger asked.
    const known = await service.channelGetIdentity(kind)
    if ('identity' in known) return known
    // These fields may come straight from the form, without the cleaning that saving does, so a
    // token copied with a line break is mended here too.
    const cleaned = (token = '') => token.replace(/\s/g, '')
    try {
      // The await matters: a promise returned without it would reject past the catch below.
      if (kind === 'telegram') return await detectOnTelegram(cleaned(config.token))
      if (kind === 'slack') return await detectOnSlack(cleaned(config.botToken))
    } catch (error) {
      return { error: ipcErrorText(error) }
    }
    return { error: `identity detection not implemented for ${kind}` }
  }

  return {
    async channelTest(kind: ChannelKind): Promise<IpcMutationResult> {
      try {
        // A kind without a test gives undefined, which turns into the failure on the right.
        return (await tests[kind]?.()) ?? failed(`verification not implemented for ${kind}`)
      } catch (error) {
        return ipcFail(error)
      }
    },
    channelDetectIdentity,
    async channelDetectIdentityFromSaved(kind: ChannelKind): Promise<ChannelIdentity> {
      const config = await files.loadChannelConfig(kind)
      return config ? channelDetectIdentity(kind, config) : { error: 'Could not read saved config' }
    },
    // The interfaces are read at each call, so a network joined since the last one is included.
    getLocalWebUrls: (port: number, allowLan: boolean) => localWebUrlsFor(port, allowLan, networkInterfaces()),
  }
}

/** Where the chat page can be reached: on this computer, and on the home network when that is allowed. */
export function localWebUrlsFor(
  port: number,
  allowLan: boolean,
  interfaces: Record<string, NetworkInterfaceInfo[] | undefined>,
): string[] {
  const addresses = Object.values(interfaces).flatMap((found) => found ?? [])
  // Leaves out IPv6, and loopback addresses, which the fixed hosts below already cover.
  const onNetwork = addresses.filter(({ family, internal }) => family === 'IPv4' && !internal)
  // The set drops an address that two interfaces share and keeps the order, this computer first.
  // With one network address the result has three entries when the LAN is allowed, and two when it
  // isn't.
  const hosts = new Set(['127.0.0.1', 'localhost', ...(allowLan ? onNetwork.map(({ address }) => address) : [])])
  return [...hosts].map((host) => `http://${host}:${port}/`)
}

function failed(error: string): IpcFail {
  return { success: false, error }
}

/**
 * Gives the same problem twice, as words in error and in coded form beside it. Callers spread it
 * and add isRefused where it applies.
 */
function problem(code: TextCode, values?: CodedText['values']): { error: string; coded: CodedText } {
  const { userMessage: error, coded } = told(code, values)
  return { error, coded }
}
