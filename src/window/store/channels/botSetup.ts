/**
 * Setting up a channel that has a bot: credentials, who writes to it, a test message. The form lives as long as its screen;
 * what was saved lives in the Home Agent store. Nothing here rejects: what goes wrong is told beside the button that began it.
 */
import { computed, onScopeDispose, reactive, ref } from 'vue'
import { CHANNEL_FIELD_SPEC } from '../../../common/lib/channels/vocabulary.ts'
import type { ChannelIdentity, ChannelPerson } from '../../../common/types/homeAgent.ts'
import { explain } from '../../lib/codedTexts.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { ensureSecretStorageReady } from '../cloud/secretStorage.ts'
import { useHomeAgent } from './homeAgent.ts'
import { reportSilently } from './place.ts'

const DETECT_POLL_INTERVAL_MS = 2000

export interface Progress {
  state: 'idle' | 'loading' | 'success' | 'error'
  /** Why it failed, or what it waits for. */
  text: string
}

interface BotSetupOptions {
  kind: 'telegram' | 'slack'
  /** How long somebody has to write to the bot. */
  detectTimeoutMs: number
  /** The secret that proves whose bot it is. */
  detectBy: string
  waiting: MessageKey
  timedOut: MessageKey
  noIdentity: MessageKey
  saveFailed: MessageKey
}

export function useBotSetup(options: BotSetupOptions) {
  const { kind } = options
  const homeAgent = useHomeAgent()
  const { channel } = hostApi.homeAgent
  const { requiredSecrets, identityField } = CHANNEL_FIELD_SPEC[kind]
  const typed = reactive(Object.fromEntries(requiredSecrets.map((name) => [name, ''])))
  const shown = ref(false)
  const detected = ref(homeAgent.channelPrefs[kind].identity ?? '')
  /** Everybody who has written to the bot: it can be found by strangers. */
  const people = ref<ChannelPerson[]>([])
  const detection = reactive<Progress>({ state: 'idle', text: '' })
  const verification = reactive<Progress>({ state: 'idle', text: '' })

  const saved = computed(() => homeAgent.channels[kind].config)
  const isConfigured = computed(() => requiredSecrets.every((name) => saved.value[name]))
  const isTyped = computed(() => requiredSecrets.every((name) => typed[name]?.trim()))
  const hasTyped = computed(() => requiredSecrets.some((name) => typed[name]))
  const hasSecrets = computed(() => requiredSecrets.every((name) => typed[name] || saved.value[name]))

  /** What was typed, with what is saved in its gaps. */
  function credentials(): Record<string, string> {
    return Object.fromEntries(requiredSecrets.map((name) => [name, typed[name]?.trim() || saved.value[name] || '']))
  }

  const inject = (fields: Record<string, string>) =>
    channel.inject(kind, fields).catch((error) => reportSilently(`homeAgent: starting ${kind} failed`, error))

  /** The bot runs with credentials that aren't saved. Whoever leaves them leaves the channel as it was. */
  let isOnTrial = false
  let isOpen = true
  onScopeDispose(() => {
    isOpen = false
    if (isOnTrial) void (isConfigured.value ? homeAgent.startSavedChannel(kind) : inject({}))
  }, true)

  /** Mostly an answer without an identity only means that nobody has written yet. */
  async function waitForSomebody(): Promise<ChannelIdentity> {
    const fields = { [options.detectBy]: typed[options.detectBy]!.trim() }
    const ask = () => channel.detectIdentity(kind, fields)
    try {
      let answer = await ask()
      if ('error' in answer) detection.text = t(options.waiting)
      const end = Date.now() + options.detectTimeoutMs
      while (isOpen && 'error' in answer && !answer.isRefused && Date.now() < end) {
        await new Promise((resolve) => setTimeout(resolve, DETECT_POLL_INTERVAL_MS))
        answer = await ask()
      }
      return 'identity' in answer || answer.isRefused ? answer : { error: t(options.timedOut) }
    } catch {
      return { error: t('CHANNEL_SETUP_NO_SERVICE') }
    }
  }

  async function detect(): Promise<void> {
    Object.assign(detection, { state: 'loading', text: '' })
    try {
      // The bot has to run to see who writes to it.
      if (isTyped.value) {
        isOnTrial = true
        await inject(credentials())
      }
      const found = isTyped.value ? await waitForSomebody() : await channel.detectIdentityFromSaved(kind)
      // The saved bot runs again by then, and its owner isn't the new one's.
      if (!isOpen) return
      if ('error' in found) return void Object.assign(detection, { state: 'error', text: explain(found) })
      Object.assign(detection, { state: 'idle', text: '' })
      people.value = found.people ?? []
      if (people.value.length > 1) detected.value = ''
      else await connect(found.identity)
    } catch (error) {
      Object.assign(detection, { state: 'error', text: explain(error) })
    }
  }

  async function connect(identity: string): Promise<void> {
    detected.value = identity
    if (hasSecrets.value) await inject({ ...credentials(), [identityField]: identity })
    await channel.flushPending(kind).catch(() => {})
  }

  /** Answers whether the channel works now. */
  async function verify(): Promise<boolean> {
    const fail = (text: string) => {
      Object.assign(verification, { state: 'error', text })
      return false
    }
    const identity = detected.value || homeAgent.channelPrefs[kind].identity || ''
    const fields = { ...credentials(), [identityField]: identity }
    if (!identity) return fail(t(options.noIdentity))
    Object.assign(verification, { state: 'loading', text: '' })
    try {
      // What is tested is what is kept: else the next start would bring back the old credentials.
      if (Object.entries(fields).some(([name, value]) => saved.value[name] !== value)) {
        const storage = await ensureSecretStorageReady(t('CHANNEL_SETUP_INSECURE_STORAGE'))
        if (storage === 'failed') return fail(t('CHANNEL_SETUP_STORAGE_FAILED'))
        if (storage === 'cancelled') {
          verification.state = 'idle'
          return false
        }
        const answer = await homeAgent.saveChannelConfig(kind, { kind, ...fields })
        if (!answer.success) return fail(answer.error || t(options.saveFailed))
      }
      const tested = await channel.test(kind)
      if (!tested.success) return fail(tested.error || t('CHANNEL_SETUP_UNKNOWN_ERROR'))
      isOnTrial = false
      homeAgent.setVerified(kind)
      Object.assign(verification, { state: 'success', text: '' })
      await inject(fields)
      return true
    } catch (error) {
      return fail(explain(error) || t('CHANNEL_SETUP_VERIFICATION_FAILED'))
    }
  }

  async function clear(): Promise<void> {
    await homeAgent.clearChannelConfig(kind)
    for (const name of requiredSecrets) typed[name] = ''
    detected.value = ''
    people.value = []
    for (const progress of [detection, verification]) Object.assign(progress, { state: 'idle', text: '' })
  }

  return {
    typed,
    shown,
    detected,
    people,
    connect,
    detection,
    verification,
    isConfigured,
    hasTyped,
    hasSecrets,
    canVerify: computed(
      () => hasSecrets.value && Boolean(detected.value || (isConfigured.value && people.value.length === 0)),
    ),
    wasVerified: computed(() => homeAgent.channelPrefs[kind].verified),
    detect,
    verify,
    clear,
  }
}

/* Only shapes: they decide which buttons can be pressed, and never refuse a token of a new form. */

const TELEGRAM_TOKEN_LENGTH = 40
const SLACK_TOKEN_LENGTH = 30

export function looksLikeTelegramToken(text = ''): boolean {
  const token = text.trim()
  return token.indexOf(':') > 0 && token.length >= TELEGRAM_TOKEN_LENGTH
}

export function looksLikeSlackBotToken(text = ''): boolean {
  const token = text.trim()
  return /^xox[bp]-\d+-\d+-[a-z\d-]+$/i.test(token) || (token.startsWith('xoxb-') && token.length >= SLACK_TOKEN_LENGTH)
}

export function looksLikeSlackAppToken(text = ''): boolean {
  const token = text.trim()
  return (
    /^xapp-\d+-[A-Z\d]+-[a-z\d]+$/i.test(token) || (token.startsWith('xapp-') && token.length >= SLACK_TOKEN_LENGTH)
  )
}
