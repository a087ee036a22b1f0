/** What only the server knows of a model, once it has loaded it: how much it really takes, and whether its template has tools. */
import { z } from 'zod'
import type { LoadedModel } from '../../../../common/types/services.ts'
import { serverKeyFor } from '../../../kernel/loopback/serverKeys.ts'

const ANSWER_MS = 3000

/** Older builds tell less. */
const PropertiesSchema = z.object({
  default_generation_settings: z.object({ n_ctx: z.number() }),
  chat_template: z.string().default(''),
  chat_template_tool_use: z.string().optional(),
  chat_template_caps: z.object({ supports_tools: z.boolean() }).optional(),
})

/** `contextSize`: the one that it was started with. */
export async function askForLoadedModel(address: string, contextSize: number): Promise<LoadedModel> {
  const url = `${address}/props`
  const answer = await fetch(url, {
    headers: { authorization: `Bearer ${serverKeyFor(url)}` },
    signal: AbortSignal.timeout(ANSWER_MS),
  })
  const properties = PropertiesSchema.parse(await answer.json())
  const { n_ctx: contextWindow } = properties.default_generation_settings
  return { ...(contextWindow < contextSize && { contextWindow }), takesTools: takesTools(properties) }
}

/** Without a place for them the server leaves them out, and the model never hears of any. */
function takesTools(properties: z.infer<typeof PropertiesSchema>): boolean {
  const { chat_template: template, chat_template_tool_use: ownTemplate, chat_template_caps: known } = properties
  return known?.supports_tools !== false || ownTemplate !== undefined || /tool/i.test(template)
}
