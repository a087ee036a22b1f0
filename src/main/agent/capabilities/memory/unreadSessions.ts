/**
 * How far the memory has read each session. What it hasn't read stays where it is, in the session's own file: nobody waits for
 * it when a session ends, and what is deleted is never read.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { readTextSync, replaceFileSync } from '../../../kernel/files/atomicFile.ts'

const UnreadSchema = z.object({
  workspaceDir: z.string(),
  /** So many of the model's answers are unread. */
  answers: z.number(),
  /** The last entry of the file that was read. */
  lastRead: z.string().optional(),
  /** The address of the cloud provider that knows the session already; none when its model runs on this computer. */
  provider: z.string().optional(),
})
const StoreSchema = z.record(z.string(), UnreadSchema)

export type UnreadSession = z.infer<typeof UnreadSchema> & { file: string }

export function createUnreadSessions(agentDir: string) {
  const path = join(agentDir, 'memory', 'unread.json')

  function read(): z.infer<typeof StoreSchema> {
    try {
      return StoreSchema.parse(JSON.parse(readTextSync(path)))
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT') || error instanceof SyntaxError || error instanceof z.ZodError) return {}
      throw error
    }
  }

  function write(file: string, change: z.infer<typeof UnreadSchema>) {
    const store = read()
    const present = Object.entries({ ...store, [file]: { ...store[file], ...change } })
    replaceFileSync(path, JSON.stringify(Object.fromEntries(present.filter(([name]) => existsSync(name)))))
  }

  return {
    add(file: string, { workspaceDir, answers, provider }: z.infer<typeof UnreadSchema>) {
      write(file, { workspaceDir, answers: (read()[file]?.answers ?? 0) + answers, provider })
    },
    markRead: ({ file, workspaceDir }: UnreadSession, lastRead: string, answers: number) =>
      write(file, { workspaceDir, answers, lastRead }),
    /** One that has as many unread answers as it needs to be worth reading. A provider gets only what it knows already. */
    next(needed: (file: string) => number, reader?: string): UnreadSession | undefined {
      const sessions = Object.entries(read()).map(([file, unread]) => ({ file, ...unread }))
      return sessions.find(
        ({ file, answers, provider }) =>
          answers >= needed(file) && (reader === undefined || provider === reader) && existsSync(file),
      )
    },
  }
}
