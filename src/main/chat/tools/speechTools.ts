/** The tools that speak a text into a file and write down what is said in one. The engines are the window's. */
import { z } from 'zod'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { labelled } from '../../../common/lib/codedTexts.ts'
import { describeClip } from '../../../common/lib/speech/describeClip.ts'
import { buildTtsAudioFileName } from '../../../common/lib/speech/ttsFileNames.ts'
import type { SpeechToolOutput, ZmbxTools, ZmbxUiMessage } from '../../../common/types/message.ts'
import type { AskRenderer } from '../asks.ts'
import type { ChatToolActivities } from './activities.ts'
import type { ChatToolBody } from './toolSet.ts'

export interface SpeechToolDeps extends ChatToolActivities {
  askRenderer: AskRenderer
  /** Answers the path; a taken name gets a number. */
  saveGeneratedAudioFile(audioBase64: string, fileName: string): Promise<string>
}

/**
 * Everything but the text may be missing, and keys not named here are dropped by the parse, so a
 * new voice option must be added here before it can reach the window.
 */
const SpeakInputSchema = z.object({
  text: z.string(),
  outputFileName: z.string().optional(),
  speaker: z.string().optional(),
  language: z.string().optional(),
  mode: z.enum(['custom_voice', 'voice_design']).optional(),
  instruct: z.string().optional(),
  voiceName: z.string().optional(),
  rememberAsDefault: z.boolean().optional(),
})
const ListenInputSchema = z.object({ fileName: z.string().optional() })

/**
 * Keyed by the phases that the window reports while it speaks; a new phase there needs its label
 * here.
 */
const PHASES = { 'loading-model': labelled('doing/load-voice'), generating: labelled('doing/speak') }

export function createSpeechTool({
  askRenderer,
  saveGeneratedAudioFile,
  trackChatToolActivity,
  updateChatToolActivity,
}: SpeechToolDeps): ChatToolBody {
  return async (input, { abortSignal }, { request }): Promise<SpeechToolOutput> => {
    // Stands before the try, so input that doesn't fit throws instead of becoming an `ok: false`
    // answer. What is left after the text and the file name, `rememberAsDefault` included, goes to
    // the window as the voice.
    const { text, outputFileName, ...voice } = SpeakInputSchema.parse(input)
    // A chat without a label is named after the end of its key: 'abcd12345678' gives
    // 'chat_12345678'.
    const { conversationKey, conversationLabel = `chat_${conversationKey.slice(-8)}` } = request
    if (!text.trim()) return { ok: false, message: 'No text to speak.' }
    try {
      const activity = { category: 'tools', ...PHASES['loading-model'], conversationKey } as const
      // The activity starts out as loading the model; its id lets each reported phase relabel the
      // same entry.
      const clip = await trackChatToolActivity(activity, (id) =>
        askRenderer(
          { kind: 'speech-synthesize', text, voice },
          { abortSignal, conversationKey, onPhase: (phase) => updateChatToolActivity(id, PHASES[phase]) },
        ),
      )
      const name = buildTtsAudioFileName({ conversationKey, conversationLabel, userSlug: outputFileName })
      // The save is awaited inside the try, so a clip that was spoken but couldn't be written is
      // answered as a failure, too.
      return {
        ok: true,
        message: describeClip(clip),
        savedFilePath: await saveGeneratedAudioFile(clip.audioBase64, name),
        speaker: clip.voice,
        ...(clip.engine === 'qwen3' && { language: clip.language, mode: clip.mode }),
      }
    } catch (error) {
      return failUnlessStopped(error, abortSignal)
    }
  }
}

export function createTranscriptionTool({
  askRenderer,
  trackChatToolActivity,
}: Pick<SpeechToolDeps, 'askRenderer' | 'trackChatToolActivity'>): ChatToolBody {
  return async (input, { abortSignal }, { request }): Promise<ZmbxTools['transcribeAudio']['output']> => {
    const { conversationKey, messages } = request
    // With a file name that matches no clip exactly, nothing is found; there is no falling back to
    // another clip.
    const clip = newestAudio(messages, ListenInputSchema.parse(input).fileName)
    if (!clip) return { ok: false, message: 'No audio found in conversation. Please attach an audio file first.' }
    try {
      const activity = { category: 'tools', ...labelled('doing/transcribe'), conversationKey } as const
      const { text } = await trackChatToolActivity(activity, () =>
        askRenderer({ kind: 'speech-transcribe', ...soundOf(clip.url) }, { abortSignal, conversationKey }),
      )
      return { ok: true, message: `Transcribed ${clip.filename ?? 'the audio'}.`, transcript: text }
    } catch (error) {
      return failUnlessStopped(error, abortSignal)
    }
  }
}

function failUnlessStopped(error: unknown, { aborted }: AbortSignal): { ok: false; message: string } {
  // A stop is thrown on, so that it isn't answered as a failed call; the signal is read only now,
  // after the work has failed.
  if (aborted) throw error
  return { ok: false, message: extractMessage(error) }
}

/** From the messages as they are stored: a model that hears nothing doesn't get the clip itself. */
function newestAudio(messages: readonly ZmbxUiMessage[], fileName: string | undefined) {
  // Flattening keeps the order of messages and parts, so the last match is the newest, also among
  // clips of the same name. An empty name counts as none.
  return messages
    .flatMap(({ parts }) => parts)
    .filter((part) => part.type === 'file')
    .findLast(({ mediaType, filename }) => mediaType.startsWith('audio/') && (!fileName || filename === fileName))
}

/**
 * A data URL is taken apart here, its content passed on as base64 without a check; any other URL
 * goes to the window as it is.
 */
function soundOf(url: string): { url: string } | { audioBase64: string; mediaType: string } {
  if (!url.startsWith('data:')) return { url }
  const [head = '', audioBase64 = ''] = url.split(',', 2)
  // 'data:audio/mpeg;base64,AAAA' gives 'audio/mpeg' and 'AAAA'; 'data:;base64,AAAA' names no type
  // and falls back to 'audio/wav'.
  return { audioBase64, mediaType: head.slice('data:'.length).split(';')[0] || 'audio/wav' }
}
