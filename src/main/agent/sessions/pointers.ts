/**
 * The way back to a conversation after a restart: the runtime appends every message to a session file of its own, and
 * this file says which one belongs to which agent session, and to which folder.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { readTextSync, replaceFileSync, setUnusableFileAside } from '../../kernel/files/atomicFile.ts'
import { LOG_SOURCE, type AgentLog } from '../agentLog.ts'

interface SessionPointer {
  sessionId: string
  /** The real path, without symbolic links. */
  workspaceDir: string
  /** Empty when the runtime named none. */
  sessionFilePath: string
  /** Milliseconds since 1970. */
  updatedAt: number
}

export type SessionPointers = ReturnType<typeof createSessionPointers>

export function createSessionPointers(dataFolder: () => string, log: AgentLog) {
  const fileName = () => join(dataFolder(), 'agent-sessions.json')

  /**
   * Nothing for one that is damaged, or that nobody may read. Fails where it can't be read now: whoever took it for empty
   * would begin every conversation anew.
   */
  function find(): Record<string, SessionPointer> | undefined {
    try {
      const stored: unknown = JSON.parse(readTextSync(fileName()))
      return isRecord(stored) ? (stored as Record<string, SessionPointer>) : undefined
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return {}
      if (error instanceof SyntaxError || hasErrorCode(error, 'EACCES', 'EPERM')) return undefined
      throw error
    }
  }

  const read = () => find() ?? {}

  function change(apply: (pointers: Record<string, SessionPointer>) => void) {
    try {
      const pointers = find()
      // It may still tell somebody which conversations there were.
      if (!pointers) setUnusableFileAside(fileName())
      const changed = pointers ?? {}
      apply(changed)
      replaceFileSync(fileName(), JSON.stringify(changed, null, 2))
    } catch (error) {
      log.warn(`failed to write agent session store: ${extractMessage(error)}`, LOG_SOURCE)
    }
  }

  return {
    read,
    save: (pointer: SessionPointer) =>
      change((pointers) => {
        pointers[pointer.sessionId] = pointer
      }),
    clear(sessionId: string) {
      if (Object.hasOwn(read(), sessionId)) change((pointers) => delete pointers[sessionId])
    },
    /** The file to go on with; nothing when the conversation has to begin anew. */
    sessionFileOf(sessionId: string, workspaceDir: string): string | undefined {
      const pointers = read()
      const pointer = Object.hasOwn(pointers, sessionId) ? pointers[sessionId] : undefined
      if (pointer?.workspaceDir !== workspaceDir) return undefined
      if (pointer.sessionFilePath && existsSync(pointer.sessionFilePath)) return pointer.sessionFilePath
      log.warn(`stored Pi session file missing for ${sessionId}; starting fresh`, LOG_SOURCE)
      return undefined
    },
  }
}
