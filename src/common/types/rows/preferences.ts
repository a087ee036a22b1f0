/** The window's preferences, section by section, of which the main process is the one writer. */
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export const preferencesRows = {
  /**
   * A section that was never written is absent; a missing or unreadable file has no sections. With `unread` the file
   * can't be read, and the user knows: it is damaged, or the disk doesn't give it now.
   */
  'preferences:read': invoke<[], IpcOkWith<{ sections: Record<string, unknown>; unread?: 'damaged' | 'refused' }>>(),
  /** Writes only when the file doesn't hold the section yet. */
  'preferences:migrate': invoke<[section: string, payload: unknown], IpcMutationResult>(),
  'preferences:write': invoke<[section: string, value: unknown], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
