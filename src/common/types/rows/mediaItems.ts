/** The gallery's records, of which the main process is the one writer. */
import type { MediaItemsBootstrap } from '../media.ts'
import { invoke, type IpcMutationResult, type IpcRow, type IpcStatusError } from '../rows.ts'

export const mediaItemsRows = {
  'mediaItems:bootstrap': invoke<[], MediaItemsBootstrap | IpcStatusError>(),
  'mediaItems:migrate': invoke<[items: unknown[]], MediaItemsBootstrap | IpcStatusError>(),
  /** Only finished items that carry their media are kept; the others are skipped. */
  'mediaItems:save': invoke<[items: unknown[]], IpcMutationResult>(),
  'mediaItems:delete': invoke<[ids: string[]], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
