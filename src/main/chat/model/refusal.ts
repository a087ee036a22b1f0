/** A server's refusal says what is wrong with a request. It is read once, and goes through all who may know what to do. */
export interface Reply {
  response: Response
  refusal?: { words: string; sent: string }
}

export type Send = (body: string) => Promise<Reply>

export async function readReply(sent: string, response: Response): Promise<Reply> {
  if (response.ok) return { response }
  const words = await response.text().catch(() => '')
  return { response: new Response(words || null, response), refusal: { words, sent } }
}
