/** Reads from a turn's chunks what the model is busy with: reading the prompt or a tool's result, thinking, or writing. */
import { ref } from 'vue'
import type { ZmbxUiMessageChunk } from '../../../../common/types/message.ts'
import { t } from '../../../lib/texts.ts'
import { useActivities } from '../../activities.ts'

/**
 * Boils the chunks of a conversation down to two things: at most one open reading activity, and a
 * reactive thinking flag with its start time. A start or a tool's result opens the activity; the
 * first thought, text or tool call closes it. The state outlives a turn, so a start resets it, and
 * settle clears what a turn without a proper end left open.
 */
export function createChunkObserver(conversationKey: string, onStart: () => void) {
  const activities = useActivities()
  const reasoningInProgress = ref(false)
  /** Milliseconds since 1970. */
  const reasoningStartedAt = ref(0)
  let activityId: string | undefined
  let hasToolResult = false

  function endReading(): void {
    if (activityId !== undefined) activities.end(activityId)
    activityId = undefined
  }

  function beginReading(): void {
    // Several tool results in a row share one activity, because an open one is kept. Its label is
    // fixed here, so hasToolResult has to be right before the call.
    activityId ??= activities.begin({
      category: 'inference',
      label: t(hasToolResult ? 'COM_ACTIVITY_PROCESSING_RESULTS' : 'COM_ACTIVITY_PROCESSING_PROMPT'),
      scope: { kind: 'chat', conversationKey },
    })
  }

  function observe({ type }: ZmbxUiMessageChunk): void {
    switch (type) {
      case 'start':
        endReading()
        hasToolResult = false
        reasoningInProgress.value = false
        onStart()
        return beginReading()
      case 'reasoning-delta':
        endReading()
        // Only the first delta of a thought sets the time. With deltas at 1000 and 1400 it stays
        // 1000; a thought after text or a tool call starts anew.
        if (!reasoningInProgress.value) reasoningStartedAt.value = Date.now()
        reasoningInProgress.value = true
        return
      case 'text-delta':
      case 'tool-input-start':
      case 'tool-input-available':
        endReading()
        reasoningInProgress.value = false
        return
      case 'tool-output-available':
      case 'tool-output-error':
        hasToolResult = true
        beginReading()
        reasoningInProgress.value = false
        return
      case 'finish':
      case 'abort':
      case 'error':
        return endReading()
    }
  }

  return {
    observe,
    reasoningInProgress,
    reasoningStartedAt,
    /** However the turn ended, nothing is being read or thought any more. */
    settle() {
      endReading()
      reasoningInProgress.value = false
    },
  }
}
