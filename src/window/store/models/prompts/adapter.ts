/**
 * Answers the main process when it needs the user: for a download, for a preset that takes a lot of memory. Any number
 * of prompts is handled at once.
 */
import { isRecord } from '../../../../common/lib/isRecord.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { PermissionsPromptPayload, VramWarningAnswer } from '../../../../common/types/permissions.ts'
import { t } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useDialogStore } from '../../dialog.ts'
import { downloadForPanel } from './panelDownload.ts'
import {
  answerDownloadSession,
  isAgentSessionTurn,
  remoteTurnPort,
  sessionLabel,
  whenPortsAreThere,
  whenSessionInView,
} from './ports.ts'
import { declined, downloadForTurn, type PromptProgress } from './turnDownload.ts'

type OpenPrompt = Exclude<PermissionsPromptPayload, { kind: 'drop' }>
type Prompt<Kind> = Extract<PermissionsPromptPayload, { kind: Kind }>

export async function answerPrompt(prompt: OpenPrompt, dropped: AbortController): Promise<unknown> {
  await whenPortsAreThere()
  if (dropped.signal.aborted) throw declined('The prompt was dropped')
  switch (prompt.kind) {
    case 'is-remote': {
      const key = prompt.conversationKey
      return answerDownloadSession(key) !== undefined || isOfRemoteTurn(key)
    }
    case 'vram-warning':
      await whenSessionInView(prompt.conversationKey)
      return askAboutMemory(prompt)
    case 'download':
      await download(prompt, dropped)
      return true
  }
}

/** While a phone is answered, chats are asked about there, too: whoever holds it is the one who is there. */
function isOfRemoteTurn(key: string | undefined): boolean {
  return remoteTurnPort()?.isActive() === true && !isAgentSessionTurn(key)
}

/** The first rule that applies: a remote turn must not take the questions of a session that works on this computer. */
async function download(
  { requestId, conversationKey: key, models: wanted, skipConfirmation }: Prompt<'download'>,
  dropped: AbortController,
): Promise<void> {
  const progress: PromptProgress = {
    signal: dropped.signal,
    answered: () => void hostApi.permissions.respond({ requestId, answered: true }),
  }
  const models = wanted.map(demandModel)
  const answeredSession = answerDownloadSession(key)
  if (key && answeredSession !== undefined) {
    return downloadForTurn({ models, key, label: sessionLabel(answeredSession), skipConfirmation, ...progress })
  }
  if (isAgentSessionTurn(key)) {
    void laterStores.sessionPrompts?.whenTurnEnds(key).then(() => dropped.abort())
    return downloadForTurn({ models, key, label: sessionLabel(key), ...progress })
  }
  const remote = isOfRemoteTurn(key) ? remoteTurnPort() : undefined
  if (remote) {
    return remote.downloadModels(models, { conversationKey: key, skipConfirmation, signal: progress.signal })
  }
  if (key) return downloadForTurn({ models, key, label: t('MODEL_DOWNLOAD_FOR_CHAT'), ...progress })
  return downloadForPanel({ models, requestId, ...progress })
}

/** The main process passes on what it was given. */
function demandModel(model: unknown): DownloadModelParam {
  if (isModel(model)) return model
  throw new Error('A model to download lacks its repository, type or backend')
}

function isModel(value: unknown): value is DownloadModelParam {
  return (
    isRecord(value) && ['repo_id', 'type', 'backend', 'model_path'].every((field) => typeof value[field] === 'string')
  )
}

let lastWarning: Promise<unknown> = Promise.resolve()

/** One after another: the dialog holds a single warning, and whatever replaces it counts as a no. */
function askAboutMemory({ presetName, message }: Prompt<'vram-warning'>): Promise<VramWarningAnswer> {
  const answer = lastWarning.then(
    () =>
      new Promise<VramWarningAnswer>((resolve) => {
        useDialogStore().showWarningDialog(message, (remember = false) => resolve({ confirmed: true, remember }), {
          dontShowAgainKey: presetName,
          onCancel: () => resolve({ confirmed: false, remember: false }),
        })
      }),
  )
  lastWarning = answer
  return answer
}
