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

/** Answers what takes the note back, unless the next answer has left its own by then. */
export function noteInterruptible(answer: Interruptible): () => void {
  const note = JSON.stringify(answer)
  sessionStorage.setItem(KEY, note)
  return () => void (sessionStorage.getItem(KEY) === note && sessionStorage.removeItem(KEY))
}

/** It stays until the answer has ended: this page may be loaded anew, too. */
export function readInterrupted(): Interruptible | undefined {
  const note = sessionStorage.getItem(KEY)
  return note === null ? undefined : InterruptibleSchema.safeParse(JSON.parse(note)).data
}
