/**
 * Shows the panel's run as one line among the window's activities. A run that a chat's tool has started goes below that tool's
 * line, so the chat's status speaks of it, too.
 */
import { watch } from 'vue'
import type { GenerateState } from '../../../common/types/media.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useActivities } from '../activities.ts'
import type { setUpPanelRuns } from './panelRuns.ts'

/** What is said while a run isn't generating yet. */
export const LOADING_TEXTS: Partial<Record<GenerateState, MessageKey>> = {
  start_backend: 'COM_STARTING_BACKEND',
  load_model: 'COM_LOADING_MODEL',
  install_workflow_components: 'COM_INSTALL_WORKFLOW_COMPONENTS',
  wait_for_comfyui: 'COM_WAITING_FOR_COMFYUI',
  load_workflow_components: 'COM_LOADING_WORKFLOW_COMPONENTS',
}

export function showGenerationActivity({ members: run }: ReturnType<typeof setUpPanelRuns>): void {
  const activities = useActivities()
  let open: string | null = null

  function label(): string {
    if (run.queuedLabel.value) return run.queuedLabel.value
    const loading = LOADING_TEXTS[run.currentState.value]
    if (loading) return t(loading)
    return (run.currentState.value === 'generating' && run.stepText.value) || t('COM_GENERATING')
  }

  watch([run.currentState, run.stepText, run.processing, run.queuedLabel], ([state]) => {
    const isActive = run.processing.value || state === 'generating' || LOADING_TEXTS[state] !== undefined
    if (!isActive) {
      if (open) activities.end(open, state === 'error' ? 'failed' : state === 'image_out' ? 'done' : 'cancelled')
      open = null
    } else if (open) activities.update(open, { label: label() })
    else {
      const parentId = run.generationParentActivityId.value
      open = activities.begin({
        category: 'generation',
        label: label(),
        scope: { kind: 'imageGen' },
        ...(parentId && { parentId }),
      })
    }
  })
}
