/** Writes every speech clip the application makes, so that a clip is named the same way whoever made it. */
import { access } from 'node:fs/promises'
import { join } from 'node:path'
import { succeeds } from '../../common/lib/succeeds.ts'
import { atomicWrite, makeWriteChains } from '../kernel/files/jsonFiles.ts'
import { getAudioDir } from './userDataPaths.ts'

export function createAudioFiles({ noteVisitorFile }: { noteVisitorFile(path: string): Promise<void> }) {
  /** One clip at a time, from the choice of its name to the finished file: two of one name stay apart. */
  const clips = makeWriteChains()

  /** Answers the clip's path. A taken name gets a number, unless the caller owns the file and says `overwrite`. */
  async function saveGeneratedAudioFile(
    base64: string,
    fileName: string,
    { overwrite = false }: { overwrite?: boolean } = {},
  ): Promise<string> {
    const folder = getAudioDir()
    return clips.serialize(folder, async () => {
      const wanted = join(folder, toClipName(fileName))
      const file = overwrite ? wanted : await findFreeName(wanted)
      await noteVisitorFile(file)
      await atomicWrite(file, Buffer.from(base64, 'base64'))
      return file
    })
  }

  return { saveGeneratedAudioFile }
}

async function findFreeName(wanted: string): Promise<string> {
  const end = wanted.lastIndexOf('.')
  let file = wanted
  for (let take = 1; await succeeds(access(file)); take += 1)
    file = `${wanted.slice(0, end)}_${take}${wanted.slice(end)}`
  return file
}

function toClipName(fileName: string): string {
  const lastComponent = fileName.split(/[/\\]/).at(-1) ?? ''
  const name = lastComponent.replace(/[^\w.-]+/g, '_')
  return name.toLowerCase().endsWith('.wav') ? name : `${name}.wav`
}
