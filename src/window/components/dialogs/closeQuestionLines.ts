/*
 * Words the list in the question that appears when the app is to close while work is running. Each
 * item becomes one line made of two independent halves, what it is and how it stands, which a
 * shared message puts together. Both halves are chosen by switches over closed unions, so every
 * kind can be paired with every state its type allows.
 */
import type { CloseQuestion, InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import { mapServiceNameToDisplayName } from '../../lib/labels.ts'
import { t } from '../../lib/texts.ts'

/** One line for each piece of work, and one for how many more there are. */
export function closeQuestionLines({ items, more }: CloseQuestion): string[] {
  const lines = items.map((item) => t('CLOSE_ITEM_LINE', { item: workLabel(item), state: stateLabel(item.state) }))
  return more > 0 ? [...lines, t('CLOSE_MORE', { count: more })] : lines
}

function workLabel(item: InFlightWorkItem): string {
  // There is no default on purpose of the types: under strict checks, a kind added to the union
  // without a case here fails to compile.
  switch (item.kind) {
    case 'agent-turn':
    case 'prompt-run':
      return item.name ? t('CLOSE_ITEM_AGENT', { name: item.name }) : t('CLOSE_ITEM_AGENT_UNNAMED')
    case 'task-run':
      // A task without a name borrows the wording of an unnamed agent session.
      return item.name ? t('CLOSE_ITEM_TASK', { name: item.name }) : t('CLOSE_ITEM_AGENT_UNNAMED')
    case 'chat-turn':
      return item.name ? t('CLOSE_ITEM_CHAT', { name: item.name }) : t('CLOSE_ITEM_CHAT_UNNAMED')
    case 'home-agent-turn':
      return t('CLOSE_ITEM_HOME_AGENT')
    case 'recording':
      return t('SPEECH_RECORDING')
    case 'file-transcription':
      return t('SETTINGS_TOOLS_STT')
    case 'spoken-text':
      return t('SETTINGS_TOOLS_TTS')
    case 'installation':
      return mapServiceNameToDisplayName(item.service)
    case 'media-run':
      // `as const` keeps the values as literal keys, which `t` needs to accept them.
      return t(
        ({ video: 'CLOSE_ITEM_VIDEO', imageEdit: 'CLOSE_ITEM_IMAGE_EDIT', imageGen: 'CLOSE_ITEM_IMAGE_GEN' } as const)[
          item.mode
        ],
      )
  }
}

function stateLabel(state: InFlightWorkItem['state']): string {
  switch (state.status) {
    case 'running':
      return t('CLOSE_STATE_RUNNING')
    case 'starting':
      return t('CLOSE_STATE_STARTING')
    case 'installing':
      return t('BACKEND_STATUS_INSTALLING')
    case 'paused':
      return t('CLOSE_STATE_PAUSED')
    case 'queued':
      // Compared with undefined, so a count of 0 would still be spoken as a count.
      return state.count === undefined ? t('CLOSE_STATE_QUEUED') : t('CLOSE_STATE_QUEUED_COUNT', { count: state.count })
    case 'step':
      return t('CLOSE_STATE_STEP', { index: state.index, count: state.count })
  }
}
