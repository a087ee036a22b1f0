/**
 * Files for the next prompt. They are copied when it is sent, since the folder that they go to may only be made then; the
 * prompt names them by their place there, so that any model can work with them.
 */
import { shallowRef } from 'vue'
import { createAppError, extractMessage } from '../../../common/lib/appErrors.ts'
import { answerOf } from '../../lib/answers.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'

export interface WorkspaceAttachment {
  name: string
  /** Its path. Only what lies nowhere on this computer is kept in memory: a file may be larger than that. */
  source: string | Uint8Array
}

export function setUpAttachments() {
  const attachments = shallowRef<readonly WorkspaceAttachment[]>([])

  async function attachFiles(files: readonly File[]): Promise<void> {
    const reads = await Promise.allSettled(files.map(readFile))
    const read = reads.flatMap((file) => (file.status === 'fulfilled' ? file.value : []))
    attachments.value = [...attachments.value, ...read]
    // A prompt that is on its way stays here then.
    const failed = reads.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined
    if (failed) throw failed.reason
  }

  /** They belong to one prompt, wherever the user goes while it is sent. */
  function takeAttachments(): readonly WorkspaceAttachment[] {
    const taken = attachments.value
    attachments.value = []
    return taken
  }

  return {
    takeAttachments,
    giveBackAttachments: (taken: readonly WorkspaceAttachment[]) =>
      void (attachments.value = [...taken, ...attachments.value]),
    members: {
      attachments,
      attachFiles,
      removeAttachment: (position: number) => void (attachments.value = attachments.value.toSpliced(position, 1)),
      clearAttachments: () => void takeAttachments(),
    },
  }
}

/** A folder that is dropped on the prompt looks like a file, but can't be read. */
async function readFile(file: File): Promise<WorkspaceAttachment> {
  try {
    await file.slice(0, 1).arrayBuffer()
    const path = await hostApi.getFilePath(file)
    return { name: file.name, source: path || new Uint8Array(await file.arrayBuffer()) }
  } catch (failure) {
    throw notAttached(file.name, extractMessage(failure))
  }
}

function notAttached(name: string, reason: string) {
  return createAppError({
    code: 'agent/attachment-failed',
    userMessage: t('AGENT_ATTACHMENT_FAILED', { name }),
    technicalMessage: reason || `Failed to attach ${name}.`,
  })
}

/** What the prompt says of them; nothing when none could be saved. */
export async function importAttachments(
  workspaceDir: string,
  attachments: readonly WorkspaceAttachment[],
): Promise<string> {
  const references: string[] = []
  for (const { name, source } of attachments) {
    const answer = await answerOf(hostApi.agentMode.importAttachment(workspaceDir, name, source))
    if (answer.success) references.push(/\s/.test(answer.path) ? `@"${answer.path}"` : `@${answer.path}`)
    else useErrors().report(notAttached(name, answer.error))
  }
  return references.length > 0 ? `\n\nAttached files, saved in the workspace: ${references.join(' ')}` : ''
}
