/**
 * Some providers' newer models refuse settings that every other model takes: they want the limit of the answer under
 * another name, and no temperature. The refusal names the setting, so the request is sent again as the model wants it.
 */
import { z } from 'zod'

const RefusalSchema = z.object({
  error: z.object({ param: z.enum(['max_tokens', 'temperature']), code: z.string().startsWith('unsupported_') }),
})
type Setting = z.infer<typeof RefusalSchema>['error']['param']

/** Remembers what was refused, for the further requests of a turn. */
export function createSettingsMender() {
  const refused = new Set<Setting>()

  return async function sendMended(body: string, send: (body: string) => Promise<Response>): Promise<Response> {
    const answer = await send(refused.size > 0 ? withoutRefused(body, refused) : body)
    const setting = await readRefusal(answer)
    if (!setting || refused.has(setting)) return answer
    refused.add(setting)
    return sendMended(body, send)
  }
}

/** The answer can still be read. */
async function readRefusal(answer: Response): Promise<Setting | undefined> {
  if (answer.status !== 400) return undefined
  const said: unknown = await answer
    .clone()
    .json()
    .catch(() => undefined)
  return RefusalSchema.safeParse(said).data?.error.param
}

function withoutRefused(body: string, refused: ReadonlySet<Setting>): string {
  const { max_tokens: limit, temperature, ...rest } = JSON.parse(body)
  return JSON.stringify({
    ...rest,
    [refused.has('max_tokens') ? 'max_completion_tokens' : 'max_tokens']: limit,
    ...(!refused.has('temperature') && { temperature }),
  })
}
