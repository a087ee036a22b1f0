/** Finds what was said in earlier sessions: their texts in a database with an index of words. */
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { isRecord } from '../../../../common/lib/isRecord.ts'

export interface SessionHit {
  /** When it was said, as a date. */
  date: string
  role: string
  excerpt: string
}

export type SessionIndex = Awaited<ReturnType<typeof openSessionIndex>>

const MOST_HITS = 10

export async function openSessionIndex(file: string, sessionsDir: string) {
  const { DatabaseSync: Database } = await import('node:sqlite')
  const database: DatabaseSync = new Database(file)
  database.exec(`
    PRAGMA journal_mode = WAL;
    CREATE TABLE IF NOT EXISTS files (name TEXT PRIMARY KEY, modified REAL NOT NULL);
    CREATE VIRTUAL TABLE IF NOT EXISTS said USING fts5(text, file UNINDEXED, date UNINDEXED, role UNINDEXED);`)

  /** Takes in the sessions that are new or have grown; answers how many. */
  async function update(): Promise<number> {
    const known = database.prepare('SELECT modified FROM files WHERE name = ?')
    let updated = 0
    for (const name of await readdir(sessionsDir).catch(() => [])) {
      if (!name.endsWith('.jsonl')) continue
      const { mtimeMs } = await stat(join(sessionsDir, name))
      if (known.get(name)?.modified === mtimeMs) continue
      store(name, mtimeMs, messagesIn(await readFile(join(sessionsDir, name), 'utf8')))
      updated += 1
    }
    return updated
  }

  function store(name: string, modified: number, messages: { date: string; role: string; text: string }[]) {
    const insert = database.prepare('INSERT INTO said (text, file, date, role) VALUES (?, ?, ?, ?)')
    database.exec('BEGIN')
    try {
      database.prepare('DELETE FROM said WHERE file = ?').run(name)
      for (const { text, date, role } of messages) insert.run(text, name, date, role)
      database.prepare('INSERT OR REPLACE INTO files (name, modified) VALUES (?, ?)').run(name, modified)
      database.exec('COMMIT')
    } catch (error) {
      database.exec('ROLLBACK')
      throw error
    }
  }

  function search(query: string): SessionHit[] {
    // Each word in quotation marks: whatever the model writes is looked for, and never read as a query.
    const words = query.match(/[\p{L}\p{N}]+/gu)?.map((word) => `"${word}"`) ?? []
    if (words.length === 0) return []
    return database
      .prepare(
        `SELECT date, role, snippet(said, 0, '', '', '…', 40) AS excerpt FROM said WHERE said MATCH ? ORDER BY rank LIMIT ${MOST_HITS}`,
      )
      .all(words.join(' OR '))
      .map(({ date, role, excerpt }) => ({ date: String(date), role: String(role), excerpt: String(excerpt) }))
  }

  return { update, search, close: () => database.close() }
}

/** Of one of the runtime's session files: a message on each line. */
function messagesIn(file: string): { date: string; role: string; text: string }[] {
  return file.split('\n').flatMap((line) => {
    const entry = parse(line)
    if (!isRecord(entry) || entry.type !== 'message' || !isRecord(entry.message)) return []
    const { role, content } = entry.message
    if (role !== 'user' && role !== 'assistant') return []
    const text = textOf(content)
    return text ? [{ role, text, date: String(entry.timestamp ?? '').slice(0, 10) }] : []
  })
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content.trim()
  if (!Array.isArray(content)) return ''
  const texts = content.map((part) => (isRecord(part) && part.type === 'text' ? String(part.text) : ''))
  return texts.join('\n').trim()
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}
