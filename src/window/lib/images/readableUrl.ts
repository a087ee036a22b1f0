/**
 * The form in which a page may read a media file's bytes: the browser shows pictures under the scheme, but fetches and reads
 * pixels only from web addresses. Stored data keeps the scheme.
 */
const SCHEME = 'zmbx-media://'

export function readableUrl(url: string): string {
  return url.startsWith(SCHEME) ? `https://media.zembrix.localhost/${url.slice(SCHEME.length)}` : url
}

const [PIECE, TOO_LARGE_AT_ONCE, PAST_THE_END] = [206, 413, 416]

/** The bytes of a picture or a recording, wherever it lies. */
export async function readMedia(url: string): Promise<Blob> {
  const response = await fetch(readableUrl(url))
  if (response.status === TOO_LARGE_AT_ONCE) return readInPieces(url)
  if (!response.ok) throw new Error(`The file can't be read (${response.status})`)
  return response.blob()
}

/** As much as the main process sends at a time. */
async function readInPieces(url: string): Promise<Blob> {
  const pieces: Blob[] = []
  for (let at = 0; ; at += pieces.at(-1)!.size) {
    const response = await fetch(readableUrl(url), { headers: { Range: `bytes=${at}-` } })
    if (response.status === PAST_THE_END) return new Blob(pieces, { type: pieces[0]?.type })
    if (response.status !== PIECE) throw new Error(`The file can't be read (${response.status})`)
    pieces.push(await response.blob())
  }
}
