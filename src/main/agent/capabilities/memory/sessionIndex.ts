/** Finds what was said in earlier sessions: their texts in a database with an index of words. */
import { existsSync, rmSync } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { isRecord } from '../../../../common/lib/isRecord.ts'
import { textIn } from '../../runtime/textIn.ts'

export interface SessionHit {
  /** When it was said, as a date. */
  date: string
  role: string
  excerpt: string
}

export type SessionIndex = Awaited<ReturnType<typeof openSessionIndex>>

const MOST_HITS = 10
const TABLES = `
  PRAGMA journal_mode = WAL;
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS files (name TEXT PRIMARY KEY, modified REAL NOT NULL);
  CREATE VIRTUAL TABLE IF NOT EXISTS said USING fts5(text, file UNINDEXED, date UNINDEXED, role UNINDEXED);
  INSERT INTO said (said, rank) VALUES ('secure-delete', 1);`
/** SQLITE_CORRUPT, SQLITE_NOTADB */
const DAMAGED = [11, 26]

/** The index takes what stands between blanks for one word, and these scripts write without any. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}]/gu
/** Parts words for the index, and is never seen. */
const SEAM = '\u200b'
const words = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Deleted means deleted: nothing of a session that is gone stays behind in the index. */
export async function forgetDeletedSessions(agentDir: string) {
  if (!existsSync(fileOf(agentDir))) return
  const index = await openSessionIndex(agentDir)
  try {
    await index.forgetDeleted()
  } finally {
    index.close()
  }
}

export async function openSessionIndex(agentDir: string) {
  const sessionsDir = join(agentDir, '..', 'sessions')
  const database = await openDatabase(fileOf(agentDir))

  /** Takes in the sessions that are new or have grown; answers how many. */
  async function update(): Promise<number> {
    await forgetDeleted()
    const known = database.prepare('SELECT modified FROM files WHERE name = ?')
    let updated = 0
    for (const name of await sessionFiles()) {
      const { mtimeMs } = await stat(join(sessionsDir, name))
      if (known.get(name)?.modified === mtimeMs) continue
      store(name, mtimeMs, messagesIn(await readFile(join(sessionsDir, name), 'utf8')))
      updated += 1
    }
    return updated
  }

  async function forgetDeleted() {
    const present = new Set(await sessionFiles())
    for (const { name } of database.prepare('SELECT name FROM files').all()) {
      if (present.has(String(name))) continue
      database.prepare('DELETE FROM said WHERE file = ?').run(name)
      database.prepare('DELETE FROM files WHERE name = ?').run(name)
    }
  }

  async function sessionFiles(): Promise<string[]> {
    return (await readdir(sessionsDir).catch(() => [])).filter((name) => name.endsWith('.jsonl'))
  }

  function store(name: string, modified: number, messages: { date: string; role: string; text: string }[]) {
    const insert = database.prepare('INSERT INTO said (text, file, date, role) VALUES (?, ?, ?, ?)')
    database.exec('BEGIN')
    try {
      database.prepare('DELETE FROM said WHERE file = ?').run(name)
      for (const { text, date, role } of messages) insert.run(withSeams(text), name, date, role)
      database.prepare('INSERT OR REPLACE INTO files (name, modified) VALUES (?, ?)').run(name, modified)
      database.exec('COMMIT')
    } catch (error) {
      database.exec('ROLLBACK')
      throw error
    }
  }

  /** `current`: the session that asks, and knows itself. */
  function search(query: string, current = ''): SessionHit[] {
    // Each word in quotation marks: whatever the model writes is looked for, and never read as a query.
    const sought = [...words.segment(query)]
      .filter(({ isWordLike }) => isWordLike)
      .map(({ segment }) => `"${withSeams(segment).replaceAll('"', ' ')}"`)
    if (sought.length === 0) return []
    return database
      .prepare(
        `SELECT date, role, snippet(said, 0, '', '', '…', 40) AS excerpt FROM said WHERE said MATCH ? AND file != ? ORDER BY rank LIMIT ${MOST_HITS}`,
      )
      .all(sought.join(' OR '), current)
      .map(({ date, role, excerpt }) => ({
        date: String(date),
        role: String(role),
        excerpt: String(excerpt).replaceAll(SEAM, ''),
      }))
  }

  return { update, forgetDeleted, search, close: () => database.close() }
}

/** A damaged one is made anew: all that it knows stands in the sessions' own files. */
async function openDatabase(file: string): Promise<DatabaseSync> {
  const { DatabaseSync: Database } = await import('node:sqlite')
  const database: DatabaseSync = new Database(file)
  try {
    database.exec(TABLES)
    return database
  } catch (error) {
    database.close()
    if (!isRecord(error) || !DAMAGED.includes(Number(error.errcode))) throw error
    for (const suffix of ['', '-wal', '-shm']) rmSync(file + suffix, { force: true })
    return openDatabase(file)
  }
}

function withSeams(text: string): string {
  return text.replace(UNSPACED, `$&${SEAM}`)
}

function fileOf(agentDir: string): string {
  return join(agentDir, 'memory', 'sessions.db')
}

/** Reads one of the runtime's session files, which has a message on each line. */
function messagesIn(file: string): { date: string; role: string; text: string }[] {
  return file.split('\n').flatMap((line) => {
    const entry = parse(line)
    if (!isRecord(entry) || entry.type !== 'message' || !isRecord(entry.message)) return []
    const { role, content } = entry.message
    if (role !== 'user' && role !== 'assistant') return []
    const text = textIn(content, '\n').trim()
    return text ? [{ role, text, date: String(entry.timestamp ?? '').slice(0, 10) }] : []
  })
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}
