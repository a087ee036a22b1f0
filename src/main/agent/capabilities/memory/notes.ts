/**
 * What an agent remembers: one short line for each fact, in text files that a user can read and correct. There are notes
 * in general, about the user, and for each project folder.
 */
import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { readTextSync, replaceFileSync } from '../../../kernel/files/atomicFile.ts'

export const noteSubjects = ['general', 'user', 'project'] as const
export type NoteSubject = (typeof noteSubjects)[number]

export type MemoryNotes = ReturnType<typeof createMemoryNotes>

/** More would fill the context of every conversation. */
const MOST_NOTES = 60
const LONGEST_NOTE = 300
const MARK = '- '

export function createMemoryNotes(agentDir: string, workspaceDir: string) {
  const memoryDir = join(agentDir, 'memory')
  const projectDir = join(agentDir, 'projects-memory', projectNameOf(workspaceDir))
  const files: Record<NoteSubject, string> = {
    general: join(memoryDir, 'MEMORY.md'),
    user: join(memoryDir, 'USER.md'),
    project: join(projectDir, 'MEMORY.md'),
  }

  /** Fails for a file that can't be read now: whoever took it for empty would write over it. */
  function linesOf(subject: NoteSubject): string[] {
    try {
      const text = readTextSync(files[subject]).trimEnd()
      return text ? text.split(/\r?\n/) : []
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  }

  function read(subject: NoteSubject): string[] {
    return linesOf(subject).flatMap((line) => noteIn(line) ?? [])
  }

  /** Whatever else a person has written there stays, in its place. */
  function write(subject: NoteSubject, notes: string[]) {
    const left = new Set([...new Set(notes.map(toNote).filter(Boolean))].slice(-MOST_NOTES))
    const kept = linesOf(subject).filter((line) => {
      const note = noteIn(line)
      return note === undefined || left.delete(note)
    })
    mkdirSync(subject === 'project' ? projectDir : memoryDir, { recursive: true })
    const lines = [...kept, ...[...left].map((note) => MARK + note)]
    replaceFileSync(files[subject], lines.map((line) => `${line}\n`).join(''))
  }

  return {
    memoryDir,
    projectDir,
    read,
    write,
    add: (subject: NoteSubject, text: string) => write(subject, [...read(subject), text]),
    /** Whether there was such a note. */
    remove(subject: NoteSubject, text: string): boolean {
      const notes = read(subject)
      const left = notes.filter((note) => note !== toNote(text))
      if (left.length < notes.length) write(subject, left)
      return left.length < notes.length
    },
  }
}

function noteIn(line: string): string | undefined {
  return line.startsWith(MARK) ? toNote(line.slice(MARK.length)) : undefined
}

function toNote(text: string): string {
  return text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_NOTE)
}

/** Folders of one name are told apart. */
function projectNameOf(workspaceDir: string): string {
  const name =
    basename(workspaceDir)
      .replace(/[^\w.-]+/g, '_')
      .replace(/^\.+/, '') || 'project'
  return `${name}-${createHash('sha256').update(workspaceDir).digest('hex').slice(0, 8)}`
}
