/** Media runs from the window's panels. The window names no owner: what it submits belongs to the panel. */
import { z } from 'zod'
import { ArtifactRunRequestSchema, type ArtifactRunResult } from '../../common/types/media.ts'
import type { artifactRows } from '../../common/types/rows/artifact.ts'
import type { Artifact } from '../artifact/artifact.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'
import type { Questions } from '../kernel/window/questions.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

export interface ArtifactDeps
  extends
    Pick<Orchestrator, 'submitArtifactRun' | 'cancelArtifactRun'>,
    Pick<Artifact, 'cancelActiveArtifactRun'>,
    Pick<Questions, 'answer'> {
  warn: Log['warn']
}

export function buildArtifactRegistry(deps: ArtifactDeps): InvokeHandlers<typeof artifactRows> {
  /** By run id. A page that was loaded anew asks again for what it waits for, which may have ended meanwhile. */
  const results = new Map<string, Promise<ArtifactRunResult>>()
  let lastEnded = ''

  return {
    'artifact:run': async (_context, request, options) => {
      const run = ArtifactRunRequestSchema.safeParse(request)
      if (!run.success) {
        deps.warn(`artifact:run rejected a malformed request: ${z.prettifyError(run.error)}`, 'host-backend')
        return { state: 'failed', items: [], error: 'Malformed artifact run request' }
      }
      const queue = options?.queue === 'queue' ? 'queue' : 'turn'
      const { runId } = run.data
      const known = results.get(runId)
      if (known) return known
      const result = deps.submitArtifactRun({ ...run.data, owner: { kind: 'panel' } }, { queue })
      results.set(runId, result)
      await result
      results.delete(lastEnded)
      lastEnded = runId
      return result
    },
    'artifact:cancel': (_context, runId) =>
      typeof runId === 'string' && runId !== '' ? deps.cancelArtifactRun(runId) : deps.cancelActiveArtifactRun(),
    'artifact:respond': (_context, payload) => deps.answer(payload),
  }
}
