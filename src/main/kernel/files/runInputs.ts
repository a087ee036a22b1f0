/**
 * What a run hands to ComfyUI lies in its folder of inputs, among files that people have put there themselves. By their names
 * ours are told apart: theirs may be checksums, too, but not those of their data URI.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'

/** A damaged picture goes as it is, and is a PNG by its name only. */
const PICTURES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

/** A multiple of three, so that no group of base64 is torn. */
const PIECE_BYTES = 3 * 2 ** 20

/** Of this run of the application. They are known without reading gigabytes, also when only half of one was written. */
const givenNames = new Set<string>()

/** In pieces, so that others have their turn: a large photo takes half a second. */
export async function runInputName(bytes: Buffer, type: string, extension: string): Promise<string> {
  const hash = createHash('sha256').update(`data:${type};base64,`)
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
    hash.update(bytes.toString('base64', at, at + PIECE_BYTES))
    await setImmediate()
  }
  const name = `${hash.digest('hex')}.${extension}`
  givenNames.add(name)
  return name
}

export async function isRunInput(path: string): Promise<boolean> {
  const name = basename(path)
  if (givenNames.has(name)) return true
  const extension = /^[0-9a-f]{64}\.(png|mp4|h264|h265)$/.exec(name)?.[1]
  if (!extension) return false
  const bytes = await readFile(path)
  for (const type of extension === 'png' ? PICTURES : [`video/${extension}`]) {
    if (name === (await runInputName(bytes, type, extension))) return true
  }
  return false
}
