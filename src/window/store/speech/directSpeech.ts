/**
 * Turns without a language model: a text is spoken, or a recording written down. The window puts both messages into the
 * conversation itself.
 */
import { watch } from 'vue'
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage, isAppError, isCancellation } from '../../../common/lib/appErrors.ts'
import { RECORDING } from '../../../common/lib/chat/messageHistory.ts'
import { describeClip } from '../../../common/lib/speech/describeClip.ts'
import { buildTtsAudioFileName } from '../../../common/lib/speech/ttsFileNames.ts'
import type { SpeechClipPayload } from '../../../common/types/asks.ts'
import type { SpeechToolOutput, ZmbxUiMessage } from '../../../common/types/message.ts'
import { explain } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import { useActivities, type ActivityPatch } from '../activities.ts'
import { useConversations } from '../chat/conversations.ts'
import { inferenceFailureHint, useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import type { OpenChat } from '../chat/turns/openChat.ts'
import { useErrors } from '../errors.ts'
import { toast } from '../toast.ts'
import { useSpeechIO } from './speechIO.ts'
import { RETRY_MS, useFileTranscription, useTranscription } from './transcription.ts'

const ENGINE_LABELS = { qwen3: 'Qwen TTS', kokoro: 'Kokoro', external: 'External TTS' }

/** Speaks the newest prompt of the conversation into an answer. Answers whether there is one: not after a stop or a declined download. */
export async function answerAloud(chat: OpenChat, signal: AbortSignal, text: string): Promise<boolean> {
  const { key, thread } = chat
  const activities = useActivities()
  const activity = activities.begin({
    category: 'tools',
    label: t('SPEECH_LOADING_VOICE'),
    scope: { kind: 'chat', conversationKey: key },
  })
  let answer: { output: SpeechToolOutput; model: string }
  try {
    const tell = (patch: ActivityPatch) => activities.update(activity, patch)
    answer = await useSpeechIO().followTurn('spoken-text', () =>
      abortable(speakIntoFile(key, thread.messages, text, signal, tell), signal),
    )
  } catch (failure) {
    if (signal.aborted || isCancellation(failure)) return false
    const message = isAppError(failure) ? failure.userMessage : t('SPEECH_TTS_FAILED', { error: explain(failure) })
    const hint = inferenceFailureHint(message)
    // The answer says it, and a failure with a surface of its own would say it again.
    useErrors().report(new Error(extractMessage(failure), { cause: failure }), {
      category: 'inference',
      code: 'inference/tts-failed',
      userMessage: message,
      surface: 'silent',
      context: { conversationKey: key },
    })
    answer = { output: outputOf({ ok: false, message: hint ? `${message} — ${hint}` : message }), model: '' }
  } finally {
    activities.end(activity)
  }
  chat.change([
    ...thread.messages,
    {
      id: crypto.randomUUID(),
      role: 'assistant',
      metadata: { model: answer.model, timestamp: Date.now() },
      parts: [
        {
          type: 'tool-synthesizeTextToSpeech',
          toolCallId: crypto.randomUUID(),
          state: 'output-available',
          input: { text },
          output: answer.output,
        },
      ],
    },
  ])
  return true
}

async function speakIntoFile(
  conversationKey: string,
  messages: readonly ZmbxUiMessage[],
  text: string,
  signal: AbortSignal,
  tell: (patch: ActivityPatch) => void,
): Promise<{ output: SpeechToolOutput; model: string }> {
  const speech = useSpeechIO()
  const meta = useConversations().getThreadMeta(conversationKey)
  const conversationLabel = speech.conversationLabelForTtsFile(conversationKey, messages, meta)
  const clip = await speech.synthesizeClip({
    text,
    signal,
    onPhase: (phase) => tell({ label: t(phase === 'loading-model' ? 'SPEECH_LOADING_VOICE' : 'SPEECH_GENERATING') }),
    onProgress: (progress) => tell({ progress }),
  })
  // What comes after a stop would be a file that nobody knows.
  signal.throwIfAborted()
  const savedFilePath = await speech.saveSpeechClip(
    clip.audioBase64,
    buildTtsAudioFileName({ conversationKey, conversationLabel }),
  )
  return {
    output: outputOf({ ok: true, message: describeClip(clip), savedFilePath }, clip),
    model: ENGINE_LABELS[clip.engine],
  }
}

/** All fields, also without a clip: readers of older versions expect them. */
function outputOf(told: SpeechToolOutput, clip?: SpeechClipPayload): SpeechToolOutput {
  const { voice = '', language = '', mode = clip ? 'custom_voice' : '' } = clip ?? {}
  return { savedFilePath: '', speaker: voice, language, mode, ...told }
}

/** Into the conversation for which it was recorded, wherever the user is by now. */
export async function transcribeDirect(
  audio: Blob,
  label: string,
  conversationKey: string,
  /** Of a recording, which can't be made again: nobody needs it any more. */
  forget?: () => void,
): Promise<void> {
  const speech = useSpeechIO()
  const activities = useActivities()
  const transcription = useTranscription()
  const underWay = forget ? transcription : useFileTranscription()
  const keepForRetry = () =>
    transcription.keepForRetry({
      write: () => transcribeDirect(audio, label, conversationKey, forget),
      forget: () => forget?.(),
    })
  const id = crypto.randomUUID()
  const activity = { id, category: 'tools', label: t('SPEECH_TRANSCRIBING_AUDIO') } as const
  const unfollow = watch(
    () => underWay.done,
    (done) => activities.update(id, { progress: done || undefined }),
  )
  try {
    await activities.track({ ...activity, scope: { kind: 'chat', conversationKey } }, async () => {
      await speech.readyTranscriptionForInput()
      const writeDown = () => underWay.writeDown(audio)
      // A recording is kept, and written down after the next start.
      const text = await (forget ? writeDown() : speech.followTurn('file-transcription', writeDown))
      // The user has cancelled it. A file he still has.
      if (text === undefined) return forget && keepForRetry()
      if (await appendTranscriptTurn(conversationKey, text, label)) forget?.()
      else keepForRetry()
    })
  } catch (failure) {
    if (isCancellation(failure)) return keepForRetry()
    const message = t('SPEECH_STT_FAILED', { error: explain(failure) })
    useErrors().report(failure, {
      category: 'inference',
      code: 'inference/stt-failed',
      userMessage: message,
      surface: 'silent',
    })
    keepForRetry()
    toast.error(message, { duration: RETRY_MS }, { label: t('COM_RETRY'), run: () => void transcription.retry() })
  } finally {
    unfollow()
  }
}

async function appendTranscriptTurn(conversationKey: string, transcript: string, label: string): Promise<boolean> {
  if (!transcript.trim()) {
    toast.warning(t('SPEECH_NOTHING_HEARD'))
    return true
  }
  const message = (role: 'user' | 'assistant', text: string, model?: string): ZmbxUiMessage => ({
    id: crypto.randomUUID(),
    role,
    metadata: { ...(model && { model }), timestamp: Date.now() },
    parts: [{ type: 'text', text }],
  })
  return useOpenAiCompatibleChat().appendMessages(conversationKey, [
    message('user', RECORDING + label),
    message('assistant', transcript, 'Whisper'),
  ])
}
