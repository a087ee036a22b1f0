/** Runs that make pictures, videos and 3D models. Their progress streams on the kernel event stream. */
import type { MediaRequestPayload, MediaResponsePayload } from '../asks.ts'
import type { ArtifactRunOptions, ArtifactRunRequest, ArtifactRunResult } from '../media.ts'
import { invoke, push, type IpcRow } from '../rows.ts'

export const artifactRows = {
  /** Answers when the run has settled. */
  'artifact:run': invoke<[request: ArtifactRunRequest, options?: ArtifactRunOptions], ArtifactRunResult>(),
  /** Without an id, or with an empty one: the run that executes now. */
  'artifact:cancel': invoke<[runId?: string], void>(),
  'artifact:respond': invoke<[payload: MediaResponsePayload], void>(),
  'artifact:request': push<MediaRequestPayload>(),
} satisfies Record<string, IpcRow>
