/** Fills the runs of the media specialist with what the main process tells of them. */
import { defineStore } from 'pinia'
import { mediaEntriesOf } from '../../../common/lib/chat/tools/mediaToolOutput.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { MediaAgentEvent } from '../../../common/types/kernel.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import { connectKernelEventStream } from '../../lib/kernel/kernelEventStream.ts'
import { t } from '../../lib/texts.ts'
import { useMediaAgentRuns } from '../chat/mediaAgentRuns.ts'

/** Listens from its first use on, once. */
export const useMediaAgentEvents = defineStore('mediaAgentEvents', () => {
  const runs = useMediaAgentRuns()

  // The steps below need a run under this key, so an event for an unknown one begins it first.
  function apply(runKey: string, event: MediaAgentEvent): void {
    if (!runs.run(runKey)) runs.beginRun(runKey, '')
    switch (event.type) {
      case 'phase':
        return runs.setPhase(runKey, event.phase)
      case 'narration-delta':
        return runs.appendNarration(runKey, event.text)
      case 'tool-start': {
        // The input can have any shape: if it is no record, both fields are undefined and the step
        // is begun without them.
        const { workflow, prompt } = isRecord(event.input) ? event.input : {}
        return runs.beginStep(runKey, {
          toolCallId: event.toolCallId,
          toolName: event.toolName,
          ...(typeof workflow === 'string' && { workflow }),
          ...(typeof prompt === 'string' && { prompt }),
          label: t('MEDIA_AGENT_STARTING'),
        })
      }
      case 'tool-finish': {
        // `state` stands last, so it replaces one that the entry may bring along.
        const media = mediaEntriesOf(event.output).map((entry) => ({ ...entry, state: 'done' }) as MediaItem)
        return runs.endStep(runKey, {
          toolCallId: event.toolCallId,
          media,
          error: event.error ?? failureIn(event.output),
        })
      }
    }
  }

  // The stream brings other kinds of events too; they are passed over here.
  const { ready } = connectKernelEventStream((event) => {
    if (event.type === 'media-agent-event') apply(event.runKey, event.event)
  })
  // No snapshot holds anything of it.
  ready.catch(() => {})
  // Nothing to hand out: what arrives is kept in the store of the runs. Using this store once is
  // enough to begin listening.
  return {}
})

/**
 * A tool can finish without an `error` of its own and still report failure in its output. `{
 * success: false, message: 'No model' }` gives 'No model'; without `success: false`, or with a
 * message that is no string, the answer is undefined.
 */
function failureIn(output: unknown): string | undefined {
  if (!isRecord(output) || output.success !== false) return undefined
  return typeof output.message === 'string' ? output.message : undefined
}
