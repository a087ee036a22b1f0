/**
 * Recordings whose text isn't there yet: nobody can say again what they said. Each lies in a file of the browser's profile until
 * it is written down or thrown away, so that it outlasts a restart. A storage that refuses keeps nothing, and no feature fails
 * over it.
 */
import { isDemoModeActive } from '../storage/demoAwareStorage.ts'

/** The preset that writes down speech makes an exchange of it, elsewhere it belongs into the prompt. */
type Purpose = 'prompt' | 'exchange'

export interface KeptClip {
  /** Of its file. In their order they were said. */
  name: string
  audio: Blob
}

const FOLDER = 'recordings'

export async function keepClip(audio: Blob, purpose: Purpose): Promise<KeptClip> {
  const name = `${Date.now()}.${purpose}.wav`
  await inFolder(async (folder) => {
    const file = await folder.getFileHandle(name, { create: true })
    const stream = await file.createWritable()
    await stream.write(audio)
    await stream.close()
  })
  return { name, audio }
}

export async function forgetClip({ name }: KeptClip): Promise<void> {
  await inFolder((folder) => folder.removeEntry(name))
}

export async function readKeptClips(purpose: Purpose): Promise<KeptClip[]> {
  const clips: KeptClip[] = []
  await inFolder(async (folder) => {
    for await (const [name, file] of folder.entries()) {
      if (!(file instanceof FileSystemFileHandle) || !name.endsWith(`.${purpose}.wav`)) continue
      const audio = await file.getFile()
      // A window that was killed over it leaves an empty one.
      if (audio.size === 0) await folder.removeEntry(name)
      else clips.push({ name, audio })
    }
  })
  return clips.sort((one, other) => one.name.localeCompare(other.name))
}

/** Visitors of a shared computer leave nothing behind, and find nothing. */
async function inFolder(work: (folder: FileSystemDirectoryHandle) => Promise<void>): Promise<void> {
  if (isDemoModeActive()) return
  try {
    const root = await navigator.storage.getDirectory()
    await work(await root.getDirectoryHandle(FOLDER, { create: true }))
  } catch (error) {
    console.warn("Recordings can't be kept on disk:", error)
  }
}
