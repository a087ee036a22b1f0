/**
 * What an agent remembers: one short line for each fact, in text files that a user can read and correct. There are notes
 * in general, about the user, and for each project folder.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { replaceFileSync } from '../../../kernel/files/atomicFile.ts'

export const noteSubjects = ['general', 'user', 'project'] as const
export type NoteSubject = (typeof noteSubjects)[number]

export type MemoryNotes = ReturnType<typeof createMemoryNotes>

/** More would fill the context of every conversation. */
const MOST_NOTES = 60
const LONGEST_NOTE = 300

export function createMemoryNotes(agentDir: string, workspaceDir: string) {
  const memoryDir = join(agentDir, 'memory')
  const projectDir = join(agentDir, 'projects-memory', projectNameOf(workspaceDir))
  const files: Record<NoteSubject, string> = {
    general: join(memoryDir, 'MEMORY.md'),
    user: join(memoryDir, 'USER.md'),
    project: join(projectDir, 'MEMORY.md'),
  }

  function read(subject: NoteSubject): string[] {
    try {
      const lines = readFileSync(files[subject], 'utf8').split('\n')
      return lines.flatMap((line) => (line.startsWith('- ') ? [line.slice(2).trim()] : []))
    } catch {
      return []
    }
  }

  function write(subject: NoteSubject, notes: string[]) {
    const kept = [...new Set(notes.map(toNote).filter(Boolean))].slice(-MOST_NOTES)
    mkdirSync(subject === 'project' ? projectDir : memoryDir, { recursive: true })
    replaceFileSync(files[subject], kept.map((note) => `- ${note}\n`).join(''))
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
