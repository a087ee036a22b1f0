/**
 * What the media specialist does for a tool call that is still pending, so that chats and agents can show it step by step.
 * Kept in memory only: after a reload the lines in the tool's output tell what was made.
 */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import type { MediaItem } from '../../../common/types/media.ts'
import { laterStores } from '../../parts/laterStores.ts'

/** One call of a tool by the specialist. */
interface MediaRunStep {
  /** It owns the step's media runs. */
  toolCallId: string
  toolName: string
  workflow?: string
  prompt?: string
  state: 'running' | 'done' | 'failed'
  label: string
  /** From 0 to 1, while it is known. */
  progress?: number
  media: readonly MediaItem[]
  error?: string
  startedAt: number
}

export interface MediaRun {
  /** The tool call that asked the specialist. */
  id: string
  request: string
  /** `planning`: it chooses its next step or talks. */
  phase: 'planning' | 'running-tool'
  /** Its words of the current stretch of planning. */
  narration: string
  narrationStartedAt: number
  steps: readonly MediaRunStep[]
  state: 'running' | 'done' | 'failed'
  startedAt: number
}

type NewStep = Pick<MediaRunStep, 'toolCallId' | 'toolName' | 'workflow' | 'prompt' | 'label'>
type StepResult = Pick<MediaRunStep, 'toolCallId' | 'error'> & { media?: readonly MediaItem[] }

const RUN_LIMIT = 20

export const useMediaAgentRuns = defineStore('mediaAgentRuns', () => {
  /** The oldest first. Runs and steps are replaced, never edited. */
  const runs = shallowRef<readonly MediaRun[]>([])

  function change(id: string, changed: (run: MediaRun) => Partial<MediaRun>): void {
    runs.value = runs.value.map((run) => (run.id === id ? { ...run, ...changed(run) } : run))
  }

  return {
    runs,

    /** With the live progress of its steps. */
    run(id: string | undefined): MediaRun | null {
      const run = runs.value.find((known) => known.id === id)
      return run ? { ...run, steps: run.steps.map(withLiveProgress) } : null
    },

    beginRun(id: string, request: string): void {
      const now = Date.now()
      const run: MediaRun = {
        id,
        request,
        phase: 'planning',
        narration: '',
        narrationStartedAt: now,
        steps: [],
        state: 'running',
        startedAt: now,
      }
      runs.value = [...runs.value.filter((other) => other.id !== id), run].slice(-RUN_LIMIT)
    },

    setPhase(id: string, phase: MediaRun['phase']): void {
      change(id, (run) => {
        if (run.phase === phase) return {}
        return phase === 'planning' ? { phase, narration: '', narrationStartedAt: Date.now() } : { phase }
      })
    },

    appendNarration(id: string, text: string): void {
      change(id, ({ narration }) => ({ narration: narration + text }))
    },

    beginStep(id: string, step: NewStep): void {
      const begun: MediaRunStep = { ...step, state: 'running', media: [], startedAt: Date.now() }
      change(id, ({ steps }) => ({ phase: 'running-tool', steps: [...steps, begun] }))
    },

    endStep(id: string, { toolCallId, media = [], error }: StepResult): void {
      const state = error ? 'failed' : 'done'
      change(id, ({ steps }) => ({
        steps: steps.map((step) =>
          step.toolCallId === toolCallId && step.state === 'running' ? { ...step, state, media, error } : step,
        ),
      }))
    },

    endRun(id: string, state: 'done' | 'failed'): void {
      change(id, ({ steps }) => ({
        state,
        phase: 'planning',
        narration: '',
        steps: steps.map((step) => (step.state === 'running' ? { ...step, state: 'failed' } : step)),
      }))
    },
  }
})

/** A step that has ended keeps what it said; only media that came without it are filled in. */
function withLiveProgress(step: MediaRunStep): MediaRunStep {
  const { artifactRuns } = laterStores
  if (!artifactRuns) return step
  const live = artifactRuns.viewFor(step.toolCallId)
  if (step.state !== 'running') {
    return step.media.length === 0 && live.items.length > 0 ? { ...step, media: live.items } : step
  }
  const { current, max } = live.progress ?? { current: 0, max: 0 }
  return {
    ...step,
    media: live.items,
    label: artifactRuns.labelFor(live) ?? step.label,
    progress: max > 0 ? current / max : undefined,
  }
}
