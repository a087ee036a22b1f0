/** The answer that is being written to a channel, for the page that comes after this one, but not for the next start. */
import { z } from 'zod'
import { channelKinds } from '../../../common/types/homeAgent.ts'

const KEY = 'homeAgent.answering'
const text = z.string().optional()
const InterruptibleSchema = z.object({
  kind: z.enum(channelKinds),
  meta: z.object({ channel: text, ts: text, chatId: text, threadTs: text }).optional(),
  /** Of the conversation. */
  key: z.string(),
  /** The answer before it. */
  before: z.string(),
})
type Interruptible = z.infer<typeof InterruptibleSchema>

/** Answers what takes the note back. */
export function noteInterruptible(answer: Interruptible): () => void {
  sessionStorage.setItem(KEY, JSON.stringify(answer))
  return () => sessionStorage.removeItem(KEY)
}

export function takeInterrupted(): Interruptible | undefined {
  const note = sessionStorage.getItem(KEY)
  sessionStorage.removeItem(KEY)
  return note === null ? undefined : InterruptibleSchema.safeParse(JSON.parse(note)).data
}
