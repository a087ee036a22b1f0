/** Setting up the chat page on the home network: where it is, who may reach it, and its password. */
import { computed, reactive, ref, watch } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import {
  DEFAULT_LOCAL_WEB_PORT,
  MAX_LOCAL_WEB_PORT,
  MIN_LOCAL_WEB_PORT,
  parseLocalWebPort,
} from '../../../common/lib/channels/vocabulary.ts'
import { t } from '../../lib/texts.ts'
import { ensureSecretStorageReady } from '../cloud/secretStorage.ts'
import { useErrors } from '../errors.ts'
import type { Progress } from './botSetup.ts'
import { useHomeAgent } from './homeAgent.ts'

const MIN_PASSWORD_LENGTH = 4
const KIND = 'local-web'

export function useLanSetup() {
  const homeAgent = useHomeAgent()
  const saved = computed(() => homeAgent.channels[KIND].config)
  const port = ref(saved.value.port || String(DEFAULT_LOCAL_WEB_PORT))
  const allowLan = ref(saved.value.allowLan === 'true')
  const password = ref('')
  const shown = ref(false)
  const verification = reactive<Progress>({ state: 'idle', text: '' })

  /** Only what has been read: a channel that is known to be tested may still be without its password here. */
  const savedPassword = computed(() => saved.value.password?.trim() ?? '')
  const portNumber = computed(() => parseLocalWebPort(port.value))
  const portError = computed(() =>
    portNumber.value === null
      ? t('CHANNEL_SETUP_PORT_ERROR', { min: MIN_LOCAL_WEB_PORT, max: MAX_LOCAL_WEB_PORT })
      : '',
  )
  const urls = useLanUrls(portNumber, allowLan)

  function complaint(): string {
    const chosen = password.value.trim() || savedPassword.value
    if (portError.value) return portError.value
    if (!chosen) return t('CHANNEL_SETUP_PASSWORD_MISSING')
    return chosen.length < MIN_PASSWORD_LENGTH ? t('CHANNEL_SETUP_PASSWORD_SHORT', { count: MIN_PASSWORD_LENGTH }) : ''
  }

  /** Answers whether the page is there now. */
  async function verify(): Promise<boolean> {
    const fail = (text: string) => {
      Object.assign(verification, { state: 'error', text })
      return false
    }
    const wrong = complaint()
    if (wrong) return fail(wrong)
    try {
      const storage = await ensureSecretStorageReady(t('HOME_AGENT_LAN_INSECURE_STORAGE'))
      if (storage === 'cancelled') {
        Object.assign(verification, { state: 'idle', text: '' })
        return false
      }
      if (storage === 'failed') return fail(t('CHANNEL_SETUP_STORAGE_FAILED'))
      Object.assign(verification, { state: 'loading', text: '' })
      const config = {
        kind: KIND,
        port: String(portNumber.value),
        allowLan: String(allowLan.value),
        sessionId: 'local',
        password: password.value.trim() || savedPassword.value,
      }
      const answer = await homeAgent.saveChannelConfig(KIND, config)
      if (!answer.success) return fail(answer.error || t('CHANNEL_SETUP_LAN_SAVE_FAILED'))
      const tested = await hostApi.homeAgent.channel.test(KIND)
      if (!tested.success) return fail(tested.error || t('CHANNEL_SETUP_LAN_START_FAILED'))
      homeAgent.setVerified(KIND)
      Object.assign(verification, { state: 'success', text: '' })
      password.value = ''
      return true
    } catch (error) {
      const { userMessage } = useErrors().report(error, {
        code: 'channel/local-web-verify-failed',
        category: 'channel',
        surface: 'silent',
        userMessage: t('CHANNEL_SETUP_LAN_START_FAILED'),
        technicalMessage: extractMessage(error),
      })
      return fail(userMessage)
    }
  }

  return {
    port,
    allowLan,
    password,
    shown,
    urls,
    verification,
    portError,
    hasSavedPassword: computed(() => savedPassword.value !== ''),
    canVerify: computed(() => complaint() === ''),
    verify,
  }
}

/** Where the page answers; nothing while the port can't be one. */
export function useLanUrls(port: { value: number | null }, allowLan: { value: boolean }) {
  const urls = ref<string[]>([])
  watch(
    () => [port.value, allowLan.value] as const,
    async ([number, isOpen]) => {
      const found = number === null ? [] : await hostApi.homeAgent.localWeb.getUrls(number, isOpen).catch(report)
      if (port.value === number && allowLan.value === isOpen) urls.value = found
    },
    { immediate: true },
  )
  return urls
}

function report(error: unknown): string[] {
  useErrors().report(error, {
    code: 'channel/local-web-url-discovery-failed',
    category: 'channel',
    surface: 'silent',
    userMessage: 'Could not determine the addresses the LAN chat is reachable at.',
  })
  return []
}
