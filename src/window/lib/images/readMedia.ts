/** Whole files of any size, which the main process sends in pieces when they are large. */
import { readableUrl } from './readableUrl.ts'

const [PIECE, TOO_LARGE_AT_ONCE, PAST_THE_END] = [206, 413, 416]

/** The bytes of a picture or a recording, wherever it lies. */
export async function readMedia(url: string): Promise<Blob> {
  const response = await fetch(readableUrl(url))
  if (response.status === TOO_LARGE_AT_ONCE) return readInPieces(url)
  if (!response.ok) throw new Error(`The file can't be read (${response.status})`)
  return response.blob()
}

/** As much as the main process sends at a time. */
export async function readInPieces(url: string): Promise<Blob> {
  const pieces: Blob[] = []
  for (let at = 0; ; at += pieces.at(-1)!.size) {
    const response = await fetch(readableUrl(url), { headers: { Range: `bytes=${at}-` } })
    if (response.status === PAST_THE_END) return new Blob(pieces, { type: pieces[0]?.type })
    if (response.status !== PIECE) throw new Error(`The file can't be read (${response.status})`)
    pieces.push(await response.blob())
  }
}
