/**
 * Files that the window hands over or wants back: attached pictures and sounds, speech clips, documents from a chat
 * channel. Every name and path comes from outside and is held to the folder it is meant for.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { access, copyFile, mkdir, readFile, rm } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { CodedError, failure } from '../../common/lib/codedTexts.ts'
import { smallPicturePath } from '../../common/lib/media/smallPictures.ts'
import type { filesRows } from '../../common/types/rows/files.ts'
import { pathInside } from '../kernel/files/folderPaths.ts'
import { atomicWrite } from '../kernel/files/jsonFiles.ts'
import { whyNotWritten } from '../kernel/files/whyNotWritten.ts'
import { AUDIO_ATTACHMENT_EXTENSIONS } from '../kernel/files/zmbxMedia.ts'
import { demand, mutation, okWith } from '../kernel/wire/answers.ts'
import { ipcErrorText, ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'
import type { UserData } from '../persist/userData.ts'
import { SENT_DOCUMENTS } from '../persist/userDataPaths.ts'

/**
 * The folders are functions and are asked at each call, so the handlers keep no path from the time
 * they were built.
 */
interface FilesDeps extends Pick<UserData, 'noteVisitorFile' | 'saveGeneratedAudioFile'> {
  getMediaDir(): string
  getAudioDir(): string
  revealFileInFolder(path: string): unknown
  getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined
  log: Pick<Log, 'error'>
}

/**
 * Small letters without the dot, as the type taken from a file name is brought into that form
 * before the comparison.
 */
const DOCUMENT_TYPES = ['txt', 'md', 'doc', 'docx', 'pdf']

export function buildFilesRegistry(deps: FilesDeps): InvokeHandlers<typeof filesRows> {
  // Writes the failure to the log and throws it on, so the wrapper around it still makes the
  // answer for the window.
  const logged = async <Answer>(what: string, work: () => Promise<Answer>): Promise<Answer> => {
    try {
      return await work()
    } catch (error) {
      deps.log.error(`Failed to ${what}: ${ipcErrorText(error)}`, 'host-backend')
      throw error
    }
  }

  return {
    saveImageToMediaInput: (_context, dataUri) => {
      // Read before anything is stored: a bad URI throws here, with no name made and no file
      // noted.
      const { ending, bytes } = readImageUri(dataUri)
      return saveInput(deps, ending, (path) => atomicWrite(path, bytes))
    },
    saveAudioToMediaInput: (_context, dataUri) => {
      const { ending, bytes } = readAudioUri(dataUri)
      return saveInput(deps, ending, (path) => atomicWrite(path, bytes))
    },
    // The ending is worked out as an argument, so an unknown type is refused before `saveInput`
    // starts.
    copyAudioToMediaInput: (_context, source, mediaType) =>
      saveInput(deps, audioEnding('copyAudioToMediaInput: ', mediaType), async (path) => {
        try {
          // `copyFile` makes no folders, and `input` may not exist before the first attachment.
          await mkdir(dirname(path), { recursive: true })
          await copyFile(source, path)
        } catch (error) {
          // Removes what a broken copy left behind. With `force`, a target that was never made
          // raises no second error to hide the first.
          await rm(path, { force: true })
          throw error
        }
      }),

    saveGeneratedAudio: (_context, audioBase64, filename, options) => {
      if (typeof audioBase64 !== 'string' || typeof filename !== 'string') return ipcFail('invalid arguments')
      return okWith(async () => ({
        filePath: await logged('save generated audio', () =>
          deps.saveGeneratedAudioFile(audioBase64, filename, options),
        ),
      }))
    },
    readLocalAudioAsDataUri: (_context, filePath) =>
      okWith(async () => {
        const path = audioPath(deps.getAudioDir(), filePath)
        // Asked beforehand so that a missing clip gets a code of its own in place of the file
        // system's error.
        if (!existsSync(path)) throw failure('file/gone')
        const mediaType = extname(path).toLowerCase() === '.mp3' ? 'audio/mpeg' : 'audio/wav'
        return { dataUri: `data:${mediaType};base64,${await readFile(path, 'base64')}` }
      }),
    showGeneratedAudioInFolder: (_context, filePath) =>
      mutation(async () => void deps.revealFileInFolder(audioPath(deps.getAudioDir(), filePath))),
    deleteGeneratedAudio: (_context, filePath) =>
      mutation(async () => {
        const path = audioPath(deps.getAudioDir(), filePath)
        // `force` makes deleting a clip that is already gone a success. The path is checked
        // outside `logged`, so a refused path is not logged as a failed deletion.
        await logged('delete generated audio', () => rm(path, { force: true }))
      }),

    readZmbxMediaAsBase64: (_context, url) =>
      okWith(async () => {
        const path = deps.getLocalPathFromZmbxMediaUrl(url)
        if (!path) throw new Error('invalid or unsafe zmbx-media URL')
        demand(existsSync(path), `file not found (${basename(path)})`)
        return { data: await readFile(path, 'base64') }
      }),
    saveSmallPicture: (_context, url, dataUri) =>
      mutation(async () => {
        const original = deps.getLocalPathFromZmbxMediaUrl(url)
        // The place is the path relative to the media folder, and undefined for one outside it. It
        // then serves to build the small picture's path: `input/a.png` leads to
        // `small/input/a.png.webp`.
        const place = original && pathInside(deps.getMediaDir(), original)
        if (!place || !existsSync(original)) throw new Error('no such media file')
        const path = join(deps.getMediaDir(), smallPicturePath(place))
        // Noted before it is written, so the file never lies there unknown. If the write fails, a
        // note without a file remains.
        await deps.noteVisitorFile(path)
        await atomicWrite(path, readImageUri(dataUri).bytes)
      }),
    saveHomeAgentDocument: (_context, filename, base64) =>
      okWith(async () => {
        demand(typeof filename === 'string' && typeof base64 === 'string', 'invalid arguments')
        // Backslashes become slashes first, since `basename` splits at them just on Windows. Each
        // run of other characters then becomes one underscore: `C:\docs\my file(1).pdf` ends as
        // `my_file_1_.pdf`.
        const name = basename(filename.replaceAll('\\', '/')).replace(/[^A-Za-z0-9_.-]+/g, '_')
        // What follows the last dot decides, so `a.txt.exe` counts as `exe` and is refused.
        const type = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : ''
        demand(DOCUMENT_TYPES.includes(type), `unsupported document type (.${type})`)
        // The random part keeps two documents of the same name apart.
        const filepath = join(deps.getMediaDir(), SENT_DOCUMENTS, `${randomUUID()}-${name}`)
        await deps.noteVisitorFile(filepath)
        await atomicWrite(filepath, Buffer.from(base64, 'base64'))
        return { filepath }
      }),

    // On a network drive that is away it takes long to tell.
    existsPath: async ({ sender }, path) => {
      const isThere = await access(path).then(
        () => true,
        () => false,
      )
      // The window may have closed during the wait; then there is nobody to answer.
      return sender.destroyed ? undefined : isThere
    },
    getPlatform: () => process.platform,
  }
}

/**
 * The ending includes its dot, so it can be joined to a name directly.
 */
interface InputFile {
  ending: string
  bytes: Buffer
}

function readImageUri(dataUri: unknown): InputFile {
  const complaint = 'saveImageToMediaInput: '
  if (typeof dataUri !== 'string' || !dataUri.startsWith('data:image/')) {
    throw new Error(`${complaint}expected a data URI (data:image/...)`)
  }
  // Without a match both parts stay undefined and the check below refuses. Of the accepted types
  // just `jpeg` gets an ending that differs from its name.
  const [, type, data] = /^data:image\/(png|jpeg|webp);base64,(.+)$/.exec(dataUri) ?? []
  if (!type || !data) throw new Error(`${complaint}unsupported image type or malformed data URI`)
  return { ending: type === 'jpeg' ? '.jpg' : `.${type}`, bytes: Buffer.from(data, 'base64') }
}

function readAudioUri(dataUri: unknown): InputFile {
  const complaint = 'saveAudioToMediaInput: '
  // `String` turns a value that is no text into one that doesn't match, so it gets the same
  // complaint. The `s` flag lets the data contain line breaks, which the base64 decoder skips.
  const [, type, data] = /^data:(audio\/[A-Za-z0-9.+-]+);base64,(.+)$/s.exec(String(dataUri)) ?? []
  if (!type || !data) throw new Error(`${complaint}expected a data URI (data:audio/...;base64,...)`)
  return { ending: audioEnding(complaint, type), bytes: Buffer.from(data, 'base64') }
}

function audioEnding(complaint: string, type: string): string {
  const known = type.toLowerCase()
  // `hasOwn` keeps names that every object inherits, such as `constructor`, from passing as a
  // known type.
  if (!Object.hasOwn(AUDIO_ATTACHMENT_EXTENSIONS, known)) throw new Error(`${complaint}unsupported audio type ${type}`)
  return AUDIO_ATTACHMENT_EXTENSIONS[known] ?? ''
}

/** Stores an attachment under a name of its own, so that conversations refer to it in place of carrying its bytes. */
async function saveInput(deps: FilesDeps, ending: string, write: (path: string) => Promise<void>): Promise<string> {
  const name = randomUUID() + ending
  const path = join(deps.getMediaDir(), 'input', name)
  // The note comes before the write here too, so a stored attachment is one that has been noted.
  await deps.noteVisitorFile(path)
  // The reason is put in words for the user, as plain text or as a code, and the original error
  // stays attached as the cause.
  await write(path).catch((error) => {
    const why = whyNotWritten(error)
    throw typeof why === 'string' ? new Error(why, { cause: error }) : new CodedError(why, { cause: error })
  })
  // Relative to the media folder and with a forward slash on every platform, unlike `path`, which
  // uses the system's separator.
  return `input/${name}`
}

/**
 * Turns a clip's name or full path into an absolute path and throws unless it is the audio folder
 * or lies inside. `resolve` works out the dots before the check: with `/data/audio` as the folder,
 * `../audio-old/c.wav` becomes `/data/audio-old/c.wav` and is refused. Callers must use the
 * returned path and not the one they were given.
 */
function audioPath(audioDir: string, filePath: unknown): string {
  if (typeof filePath !== 'string' || !filePath.trim()) throw new Error('invalid path')
  const root = resolve(audioDir)
  const path = resolve(root, filePath)
  demand(path === root || pathInside(root, path) !== undefined, 'path outside audio directory')
  return path
}
