/** Every media run of the main process, for the cards of the tool calls that have set them off. */
import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { connectKernelEventStream } from '../../lib/kernel/kernelEventStream.ts'
import {
  applyArtifactEvent,
  applyArtifactSnapshot,
  artifactPhaseLabel,
  emptyArtifactRuns,
  isTerminalPhase,
  runsOwnedBy,
  toolMediaView,
  type ArtifactRunView,
  type ToolMediaView,
} from '../../lib/media/artifactRuns.ts'

/**
 * Joins the kernel event stream when the store is first used and folds the opening snapshot, then
 * each artifact event, into one value that the getters read. That value sits in a shallow ref, so
 * cards are redrawn only when state.value gets a new object; a change made inside it would go
 * unnoticed.
 */
export const useArtifactRuns = defineStore('artifactRuns', () => {
  const state = shallowRef(emptyArtifactRuns())

  connectKernelEventStream(
    (event) => {
      if (event.type === 'artifact-phase' || event.type === 'artifact-item' || event.type === 'artifact-done') {
        state.value = applyArtifactEvent(state.value, event)
      }
    },
    (snapshot) => (state.value = applyArtifactSnapshot(state.value, snapshot.state.activeArtifactRun)),
  ).ready.catch((error: unknown) =>
    console.warn('artifact run snapshot unavailable; waiting on stream events instead', error),
  )

  // A card whose tool call has no id yet gets an empty list, and viewFor() builds its view from
  // that.
  const ownedBy = (toolCallId?: string): ArtifactRunView[] => (toolCallId ? runsOwnedBy(state.value, toolCallId) : [])

  return {
    state,
    isAtWork: computed(() => [...state.value.runs.values()].some(({ phase }) => !isTerminalPhase(phase))),
    ownedBy,
    viewFor: (toolCallId?: string): ToolMediaView => toolMediaView(ownedBy(toolCallId)),
    labelFor: ({ phase, progress }: Pick<ToolMediaView, 'phase' | 'progress'>) => artifactPhaseLabel(phase, progress),
  }
})
