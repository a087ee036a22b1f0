/** How the components and the two features without a service of their own read as rows of the list. */
import { BACKENDS } from '../../../common/lib/backends.ts'
import { HYBRID_CLOUD_NAME } from '../../../common/lib/chat/openAiApi.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import { say } from '../../lib/codedTexts.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useBackendServices } from '../../store/backendServices.ts'
import type { useCloudMode } from '../../store/cloud/cloudMode.ts'
import { FAILED, type BackendRowViewModel } from '../../store/setup/componentRows.ts'
import type { useSetupWizard } from '../../store/setup/setupWizard.ts'
import { useDemoMode } from '../../store/sharedUse/demoMode.ts'
import type { SetupWizardRowView } from './rows/rowView.ts'

type Wizard = ReturnType<typeof useSetupWizard>

export function backendRowView(row: BackendRowViewModel, { isBusy, pendingProductMode }: Wizard): SetupWizardRowView {
  const { group, projectPage } = BACKENDS[row.serviceName]
  const hasFailed = FAILED.includes(row.status)
  return {
    ...row,
    canStop: row.status === 'installing',
    problem: hasFailed ? whyFailed(row) : undefined,
    infoUrl: projectPage,
    infoTooltip: purposeOf(row.serviceName, pendingProductMode === 'voridu'),
    showRepair: hasFailed && row.availableInCurrentMode,
    repairDisabled: isBusy,
    // Also of a reinstallation that failed and left the component running as it was.
    showError: hasFailed || (row.status === 'running' && row.errorDetails !== null),
    accent: group === 'partner' ? 'trevane' : undefined,
  }
}

/** Advice where there is any, else the last words of the program that failed. */
function whyFailed({ status, errorDetails: details }: BackendRowViewModel): string | undefined {
  if (!details) return undefined
  const what = t(status === 'installationFailed' ? 'SETUP_FAILED' : 'SETUP_START_FAILED')
  if (details.hint) return say(details.codedHint, details.hint)
  const words = lastWords(details)
  return words ? `${what}: ${words}` : what
}

/** What it is for. Speech also names the other engine, on computers that can have it. */
function purposeOf(service: BackendServiceName, isVoridu: boolean): string | undefined {
  const isAlone = !useBackendServices().isOffered('karvex-backend')
  const pick = (alone: MessageKey, voridu: MessageKey, usual: MessageKey) =>
    t(isAlone ? alone : isVoridu ? voridu : usual)
  if (service === 'qwen3-tts-backend') return pick('SETUP_INFO_TTS_ALONE', 'SETUP_INFO_TTS_VORIDU', 'SETUP_INFO_TTS')
  if (service === 'whisper-backend') return pick('SETUP_INFO_STT_ALONE', 'SETUP_INFO_STT_VORIDU', 'SETUP_INFO_STT')
  if (service === 'llamacpp-backend' || service === 'karvex-backend') return t('SETUP_INFO_CHAT')
  if (service === 'home-agent-backend') return t('SETUP_INFO_HOME_AGENT')
  return service === 'comfyui-backend' ? t('SETUP_INFO_MEDIA') : undefined
}

/** The key plays no part: it is read a moment later, and the dot would change after the list has shown. */
export function cloudRowView({
  isFeatureEnabled,
  activeProviderBaseUrl,
}: ReturnType<typeof useCloudMode>): SetupWizardRowView {
  const row = { displayName: HYBRID_CLOUD_NAME, enabled: isFeatureEnabled, infoTooltip: t('SETUP_INFO_CLOUD') }
  if (!isFeatureEnabled) {
    return {
      ...row,
      state: 'absent',
      statusText: t('COM_DISABLED'),
      toggleTooltip: t('SETUP_FEATURE_ON', { name: HYBRID_CLOUD_NAME }),
    }
  }
  const toggleTooltip = t('SETUP_FEATURE_OFF', { name: HYBRID_CLOUD_NAME })
  return activeProviderBaseUrl
    ? { ...row, toggleTooltip, state: 'running', statusText: t('COM_ENABLED') }
    : { ...row, toggleTooltip, state: 'ready', statusText: t('SETUP_CLOUD_NEEDS_PROVIDER') }
}

export function sharedUseRowView({ demoModeView, demoModeChanged }: Wizard): SetupWizardRowView {
  const { enabled } = demoModeView
  const isDecided = useDemoMode().policyPresent && !demoModeChanged
  /** In sight: nobody expects that "Continue" restarts the application. */
  const news = enabled ? t(isDecided ? 'DEMO_MODE_SET_BY_ADMIN' : 'SETUP_WIZARD_DEMO_MODE_PENDING') : undefined
  return {
    displayName: t('SETUP_WIZARD_DEMO_MODE'),
    infoTooltip: t('SETUP_WIZARD_DEMO_MODE_INFO'),
    enabled,
    toggleTooltip: t(enabled ? 'SETUP_WIZARD_DEMO_MODE_TOGGLE_OFF' : 'SETUP_WIZARD_DEMO_MODE_TOGGLE_ON'),
    state: enabled ? 'ready' : 'absent',
    statusText: news ?? t('SETUP_WIZARD_DEMO_MODE_OFF'),
    versionDisplay: news,
  }
}
