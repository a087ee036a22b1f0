/** How the failures of chat turns are told. A conversation that isn't on screen keeps its own for whoever asked there. */
import { createAppError, createCancellation } from '../../../../common/lib/appErrors.ts'
import type { AppError, AppErrorSurface, CreateAppErrorInput } from '../../../../common/types/errors.ts'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { mapServiceNameToDisplayName } from '../../../lib/labels.ts'
import { t } from '../../../lib/texts.ts'
import { useBackendServices } from '../../backendServices.ts'
import { useDialogStore } from '../../dialog.ts'
import { useErrors } from '../../errors.ts'
import { usePromptStore } from '../../prompt.ts'
import { openSetup } from '../../setup/openSetup.ts'
import { isSettingsLocked } from '../../sharedUse/lock.ts'
import { useConversations } from '../conversations.ts'

const DEVICE_LOST = /device[ _]?lost/i
const NO_MEMORY = /out of (device )?memory|failed to allocate|cudaMalloc failed/i

/** What the user can do about a failure of the model's server, if anything is known. */
export function inferenceFailureHint(message: string): string | undefined {
  if (DEVICE_LOST.test(message)) return t('CHAT_GPU_RESET_HINT')
  return NO_MEMORY.test(message) ? t('CHAT_GPU_MEMORY_HINT') : undefined
}

/** Why a turn failed, and what can be done about it. */
export function streamFailureReason(failure: unknown): string {
  const message = explain(failure)
  const hint = inferenceFailureHint(message)
  return hint ? `${message.replace(/\.$/, '')}. ${hint}` : message
}

/** What stands in a chat is told in passing only to who looks at something else. */
function isOnScreen(conversationKey: string): boolean {
  return usePromptStore().shownConversation === conversationKey
}

export function reportStreamFailure(failure: unknown, conversationKey: string, isInTranscript = false): AppError {
  const isRead = isInTranscript && isOnScreen(conversationKey)
  return useErrors().report(failure, {
    category: 'inference',
    code: 'inference/stream-failed',
    userMessage: t('CHAT_GENERATION_FAILED', { reason: streamFailureReason(failure) }),
    surface: useConversations().activeKey === conversationKey && !isRead ? 'toast' : 'silent',
    context: { conversationKey },
  })
}

/** It may come after hours of a download, when nobody is there: the prompt bar shows it until the next try. */
export function reportPreparationFailure(
  failure: unknown,
  conversationKey: string,
  surface: AppErrorSurface,
): AppError {
  return useErrors().report(failure, {
    category: 'inference',
    code: 'inference/preparation-failed',
    userMessage: t('CHAT_START_FAILED', { reason: explain(failure) }),
    surface: isOnScreen(conversationKey) ? 'silent' : surface,
    context: { conversationKey },
  })
}

/** Who sits here is offered to install it; that is no failure, and the prompt waits in the field meanwhile. */
export function refuseWithoutBackend(
  service: BackendServiceName,
  conversationKey: string,
  surface: AppErrorSurface,
): AppError {
  const isOnItsWay = useBackendServices().find(service)?.status === 'installing'
  const message = t(isOnItsWay ? 'CHAT_BACKEND_INSTALLING' : 'CHAT_BACKEND_MISSING', {
    name: mapServiceNameToDisplayName(service),
  })
  if (surface === 'toast' && !isSettingsLocked()) {
    useDialogStore().showWarningDialog(`${message} ${t('CHAT_BACKEND_OPEN_SETUP')}`, openSetup)
    return createCancellation({ technicalMessage: message })
  }
  return refuse(conversationKey, {
    category: 'backend',
    code: 'inference/backend-missing',
    userMessage: message,
    surface,
  })
}

/** Document pre-reading holds the model that the question would need. */
export function refuseDuringWarmup(conversationKey: string, surface: AppErrorSurface): AppError {
  const userMessage = t('KM_WARMUP_BLOCKED')
  return refuse(conversationKey, { code: 'inference/km-warmup-in-progress', severity: 'warning', userMessage, surface })
}

export function refuseImages(conversationKey: string): AppError {
  return refuse(conversationKey, { code: 'inference/vision-unsupported', userMessage: t('CHAT_NO_VISION') })
}

function refuse(conversationKey: string, input: CreateAppErrorInput): AppError {
  return useErrors().report(createAppError({ category: 'validation', context: { conversationKey }, ...input }))
}
