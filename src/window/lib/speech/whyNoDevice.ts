import { t, type MessageKey } from '../texts.ts'

const REASONS: Record<string, MessageKey> = {
  NotFoundError: 'SPEECH_DEVICE_MISSING',
  OverconstrainedError: 'SPEECH_DEVICE_MISSING',
  NotReadableError: 'SPEECH_DEVICE_BUSY',
  NotAllowedError: 'SPEECH_DEVICE_BLOCKED',
}

/** Why a microphone or a camera doesn't open. The browser says it in English. */
export function whyNoDevice(failure: unknown): string | undefined {
  const reason = failure instanceof Error ? REASONS[failure.name] : undefined
  return reason && t(reason)
}
