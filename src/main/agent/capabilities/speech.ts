/** Speaks a text into a file of the workspace, and writes down what is said in one. The engines are the window's. */
import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { describeClip } from '../../../common/lib/speech/describeClip.ts'
import { buildTtsAudioFileName } from '../../../common/lib/speech/ttsFileNames.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import type { SpeechVoiceSelection } from '../../../common/types/asks.ts'
import type { AgentMediaDetails } from '../../../common/types/media.ts'
import type { Chat } from '../../chat/chat.ts'
import { isDeviceName } from '../../kernel/files/windowsNames.ts'
import type { ZmbxMedia } from '../../kernel/files/zmbxMedia.ts'
import type { UserData } from '../../persist/userData.ts'
import { GENERATED_DIR, type GeneratedMedia } from '../files/generatedMedia.ts'
import { generatedFolder, resolveWorkspaceFile } from '../files/workspaceFiles.ts'
import { failedResult, jsonResult, type AgentTool, type AgentToolResult } from '../tools/agentTool.ts'
import type { CapabilityHost } from './capability.ts'
import { NOTIFY_USER_TOOL } from './notifyTool.ts'

export interface SpeechToolDeps
  extends
    Pick<GeneratedMedia, 'noteGeneratedMedia'>,
    Pick<Chat, 'askRenderer'>,
    Pick<UserData, 'saveGeneratedAudioFile'>,
    Pick<ZmbxMedia, 'lendFile'> {}

/**
 * The voice fields lie flat beside the text, as the model writes them; `speak` gathers them back
 * with a rest pattern.
 */
type SpeakInput = SpeechVoiceSelection & { text?: string; outputFileName?: string }

const SPEAK = 'synthesizeTextToSpeech'
const LISTEN = 'transcribeAudio'
/**
 * A media type that isn't listed here gets `.wav` in `speak`, so an engine with another format
 * needs an entry.
 */
const CLIP_EXTENSIONS: Record<string, string> = { 'audio/mpeg': '.mp3', 'audio/ogg': '.ogg', 'audio/webm': '.webm' }
/**
 * Lower case and with the dot, since `transcribe` compares them with the lower-cased result of
 * `extname`.
 */
const RECORDINGS = ['.wav', '.mp3', '.m4a', '.mp4', '.aac', '.ogg', '.oga', '.opus', '.flac', '.webm']
const LONGEST_NAME = 40

export function isSpeechTool({ name }: Pick<AgentToolSpec, 'name'>): boolean {
  return name === SPEAK || name === LISTEN
}

/**
 * Whatever isn't the speaking tool becomes the transcribing one, so a caller has to pick the specs
 * with `isSpeechTool` first.
 */
export function createSpeechTool(host: CapabilityHost, spec: AgentToolSpec, deps: SpeechToolDeps): AgentTool {
  const { name, description, inputSchema: parameters } = spec
  const work = name === SPEAK ? speak : transcribe
  return {
    name,
    label: name,
    description,
    parameters,
    /** A failure is an answer that the model reads. */
    execute: (_id, input, signal) =>
      work(host, input, deps, signal).catch((error) => failedResult({ ok: false, message: extractMessage(error) })),
  }
}

/**
 * Asks the renderer for a clip, writes it into the generated folder, notes it as generated media
 * and then saves a second copy through `saveGeneratedAudioFile`. The model gets the workspace
 * path, the details get both. A throw at any step ends in the catch of `createSpeechTool`.
 */
async function speak(
  { sessionId, workspaceDir }: CapabilityHost,
  { text = '', outputFileName = '', ...voice }: SpeakInput,
  { askRenderer, saveGeneratedAudioFile, noteGeneratedMedia }: SpeechToolDeps,
  abortSignal?: AbortSignal,
): Promise<AgentToolResult> {
  if (!text.trim()) throw new Error('No text to speak.')
  // The voice fields are named one by one, so a further key in the model's input doesn't travel on
  // to the renderer.
  const { speaker, language, mode, instruct, voiceName, rememberAsDefault } = voice
  const clip = await askRenderer(
    {
      kind: 'speech-synthesize',
      text,
      voice: { speaker, language, mode, instruct, voiceName, rememberAsDefault },
    },
    { abortSignal, conversationKey: sessionId },
  )
  if (!clip.audioBase64) throw new Error('The speech engine returned no audio.')
  const stem = fileStem(outputFileName)
  // The type of the clip decides, not the name that was asked for: "news.wav" with audio/mpeg
  // becomes "news.mp3".
  const extension = CLIP_EXTENSIONS[clip.mediaType] ?? '.wav'
  const name = await writeNewFile(await generatedFolder(workspaceDir), stem, extension, clip.audioBase64)
  const path = `${GENERATED_DIR}/${name}`
  noteGeneratedMedia(workspaceDir, [path])
  const copyName = buildTtsAudioFileName({
    conversationKey: sessionId,
    conversationLabel: basename(workspaceDir),
    userSlug: stem,
  })
  const savedFilePath = await saveGeneratedAudioFile(clip.audioBase64, copyName)
  const message = `${describeClip(clip)} Saved into the workspace at ${path}.`
  const hint = `To send it to the user, call ${NOTIFY_USER_TOOL} with "attachments": ["${path}"]; do not mention its path, which they cannot open.`
  const details: AgentMediaDetails = { audio: { savedFilePath, workspacePath: path, message } }
  // Here `savedFilePath` is the path in the workspace, whereas in the details it is that of the
  // copy. Language and mode are told for one engine only.
  const told = {
    ok: true,
    message: `${message} ${hint}`,
    savedFilePath: path,
    speaker: clip.voice,
    ...(clip.engine === 'qwen3' && { language: clip.language, mode: clip.mode }),
  }
  return jsonResult(told, details)
}

async function transcribe(
  { sessionId, workspaceDir }: CapabilityHost,
  { sourceAudioPath }: { sourceAudioPath?: unknown },
  { askRenderer, lendFile }: SpeechToolDeps,
  abortSignal?: AbortSignal,
): Promise<AgentToolResult> {
  const path = typeof sourceAudioPath === 'string' ? sourceAudioPath.trim() : ''
  if (!path) throw new Error('No sourceAudioPath given — pass the workspace-relative path of an audio file.')
  // Resolved before the ending is looked at, so a path that leaves the workspace is refused for
  // that reason, whatever its ending.
  const file = await resolveWorkspaceFile(workspaceDir, path)
  if (!RECORDINGS.includes(extname(path).toLowerCase())) throw new Error(`Unsupported audio file type: ${path}`)
  // The recording of a day would be too large for one message.
  const { url, end } = lendFile(file)
  // The lent URL has to outlast the renderer's answer, and is given back also when the
  // transcription fails or is aborted.
  try {
    const { text } = await askRenderer({ kind: 'speech-transcribe', url }, { abortSignal, conversationKey: sessionId })
    return jsonResult({ ok: true, message: `Transcribed ${path}.`, transcript: text })
  } finally {
    end()
  }
}

/**
 * Makes a plain name without its last ending: "news summary.wav" becomes "news_summary", and
 * "v1.2" becomes "v1". Nothing left, as with "???", gives "speech". A device name gets a prefix,
 * so "aux.wav" becomes "speech_aux".
 */
function fileStem(name: string): string {
  const stem = name
    .replace(/\.[a-z0-9]+$/i, '')
    .replace(/[^\w.-]+/g, '_')
    .replace(/^[_.-]+|[_.-]+$/g, '')
  return isDeviceName(stem) ? `speech_${stem}` : stem.slice(0, LONGEST_NAME) || 'speech'
}

/** Claims its name, so that two clips at once don't share one; answers it. */
async function writeNewFile(folder: string, stem: string, extension: string, base64: string): Promise<string> {
  // Tries "a.mp3", then "a_1.mp3", "a_2.mp3" and so on. `O_EXCL` makes looking and creating one
  // step, so of two writers only one gets a name and the other counts on.
  for (let count = 0; ; count += 1) {
    const name = `${stem}${count > 0 ? `_${count}` : ''}${extension}`
    try {
      const file = await open(join(folder, name), constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY)
      try {
        await file.writeFile(Buffer.from(base64, 'base64'))
      } finally {
        await file.close()
      }
      return name
    } catch (error) {
      // Only a taken name is worth another round. Any other error, such as a missing permission,
      // would come back with each count and the loop would not end.
      if (!hasErrorCode(error, 'EEXIST')) throw error
    }
  }
}
