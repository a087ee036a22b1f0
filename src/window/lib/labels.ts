/** What the window calls modes, backends and their states. Texts are looked up at each call, so they follow the language. */
import { BACKENDS } from '../../common/lib/backends.ts'
import { HYBRID_CLOUD_NAME } from '../../common/lib/chat/openAiApi.ts'
import type { ModeType } from '../../common/types/preset.ts'
import type { BackendServiceName, BackendStatus } from '../../common/types/services.ts'
import { findText, t, type MessageKey } from './texts.ts'

/** The states of a backend that have a colour of their own. */
export type ServiceState = 'running' | 'failed' | 'absent' | 'ready' | 'busy' | 'other'

const MODE_KEYS: Partial<Record<ModeType, MessageKey>> = {
  chat: 'MODE_CHAT',
  audio: 'MODE_AUDIO',
  imageGen: 'MODE_IMAGE_GEN',
  imageEdit: 'MODE_IMAGE_EDIT',
  video: 'MODE_VIDEO',
}

const STATUS: Partial<Record<BackendStatus, { state: ServiceState; key: MessageKey }>> = {
  running: { state: 'running', key: 'BACKEND_STATUS_RUNNING' },
  failed: { state: 'failed', key: 'BACKEND_STATUS_FAILED' },
  installationFailed: { state: 'failed', key: 'BACKEND_STATUS_FAILED' },
  notInstalled: { state: 'absent', key: 'BACKEND_STATUS_NOT_INSTALLED' },
  notYetStarted: { state: 'ready', key: 'BACKEND_STATUS_INSTALLED' },
  stopped: { state: 'ready', key: 'BACKEND_STATUS_INSTALLED' },
  starting: { state: 'busy', key: 'BACKEND_STATUS_STARTING' },
  stopping: { state: 'busy', key: 'BACKEND_STATUS_STOPPING' },
  installing: { state: 'busy', key: 'BACKEND_STATUS_INSTALLING' },
}

export function mapModeToLabel(mode: ModeType): string {
  const key = MODE_KEYS[mode]
  return key ? t(key) : 'Agent'
}

export function mapServiceNameToDisplayName(service: BackendServiceName | 'cloud-mode'): string {
  // It stands among the backends in some lists.
  if (service === 'cloud-mode') return HYBRID_CLOUD_NAME
  const { name } = BACKENDS[service]
  if (service === 'qwen3-tts-backend') return `${t('SETTINGS_TOOLS_TTS')} (${name})`
  return service === 'whisper-backend' ? `${t('SETTINGS_TOOLS_STT')} (${name})` : name
}

export function mapToDisplayStatus(status: BackendStatus): string {
  const key = STATUS[status]?.key
  return key ? t(key) : status
}

/** For the shared widgets that draw a state. */
export function serviceStateOf(status: BackendStatus): ServiceState {
  return STATUS[status]?.state ?? 'other'
}

/** A style value; the colours stand with the others of the look. */
export function mapStatusToColor(status: BackendStatus): string {
  return `var(--state-${serviceStateOf(status)})`
}

/** The message key of a label that a preset file gives: "Canny - High Threshold" ends in CANNY_HIGH_THRESHOLD. */
export function getTranslationLabel(prefix: string, label: string): string {
  return prefix + label.replace(/ - |-| /g, '_').toUpperCase()
}

/** What the user reads in place of the label that a preset file gives a setting of its workflow. */
export function workflowLabel(label: string): string {
  return findText(getTranslationLabel('SETTINGS_IMAGE_COMFY_', label)) ?? label
}
