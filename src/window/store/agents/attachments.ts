/**
 * Files for the next prompt. They are kept in memory until it is sent, since the folder that they go to may only be made then;
 * the prompt names them by their place there, so that any model can work with them.
 */
import { shallowRef } from 'vue'
import { createAppError } from '../../../common/lib/appErrors.ts'
import { answerOf } from '../../lib/answers.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'

export interface WorkspaceAttachment {
  name: string
  bytes: Uint8Array
}

export function setUpAttachments() {
  const attachments = shallowRef<readonly WorkspaceAttachment[]>([])

  async function attachFiles(files: readonly File[]): Promise<void> {
    const read = await Promise.all(
      files.map(async (file) => ({ name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) })),
    )
    attachments.value = [...attachments.value, ...read]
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

/** What the prompt says of them; nothing when none could be saved. */
export async function importAttachments(
  workspaceDir: string,
  attachments: readonly WorkspaceAttachment[],
): Promise<string> {
  const references: string[] = []
  for (const { name, bytes } of attachments) {
    const answer = await answerOf(hostApi.agentMode.importAttachment(workspaceDir, name, bytes))
    if (answer.success) references.push(/\s/.test(answer.path) ? `@"${answer.path}"` : `@${answer.path}`)
    else
      useErrors().report(
        createAppError({
          code: 'agent/attachment-failed',
          userMessage: t('AGENT_ATTACHMENT_FAILED', { name }),
          technicalMessage: answer.error || `Failed to attach ${name}.`,
        }),
      )
  }
  return references.length > 0 ? `\n\nAttached files, saved in the workspace: ${references.join(' ')}` : ''
}
