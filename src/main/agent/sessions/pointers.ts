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

  function read(): Record<string, SessionPointer> {
    try {
      const stored: unknown = JSON.parse(readTextSync(fileName()))
      return isRecord(stored) ? (stored as Record<string, SessionPointer>) : {}
    } catch {
      return {}
    }
  }

  function change(apply: (pointers: Record<string, SessionPointer>) => void) {
    try {
      keepDamagedFile()
      const pointers = read()
      apply(pointers)
      replaceFileSync(fileName(), JSON.stringify(pointers, null, 2))
    } catch (error) {
      log.warn(`failed to write agent session store: ${extractMessage(error)}`, LOG_SOURCE)
    }
  }

  /** It may still tell somebody which conversations there were. */
  function keepDamagedFile() {
    try {
      if (!isRecord(JSON.parse(readTextSync(fileName())))) setUnusableFileAside(fileName())
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) setUnusableFileAside(fileName())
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
