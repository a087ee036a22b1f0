/** The transcription that the user waits for: how far it is, and its end when he has waited enough. */
import { defineStore } from 'pinia'
import { computed, shallowReactive, shallowRef } from 'vue'
import { t } from '../../lib/texts.ts'
import { useSpeechIO } from './speechIO.ts'

/** How long a failure offers to try again. What was said stays after that, too. */
export const RETRY_MS = 60_000

interface Unwritten {
  write(): Promise<void>
  /** Removes what was kept of it. */
  forget(): void
}

/** Those of one kind that run now. */
function transcriptionsUnderWay() {
  /** The newest last. */
  const underWay = shallowRef<{ done: number; end: AbortController }[]>([])
  const current = computed(() => underWay.value.at(-1))

  /** Nothing: the user has cancelled it. */
  async function writeDown(audio: Blob): Promise<string | undefined> {
    const own = shallowReactive({ done: 0, end: new AbortController() })
    const { signal } = own.end
    underWay.value = [...underWay.value, own]
    try {
      const onProgress = (done: number) => void (own.done = done)
      return (await useSpeechIO().transcribe(audio, { signal, onProgress })).text.trim()
    } catch (failure) {
      if (signal.aborted) return undefined
      throw failure
    } finally {
      underWay.value = underWay.value.filter((other) => other !== own)
    }
  }

  return {
    writeDown,
    isUnderWay: computed(() => current.value !== undefined),
    /** From 0 to 1. */
    done: computed(() => current.value?.done ?? 0),
    label: computed(() => {
      const done = current.value?.done
      return done
        ? `${t('SPEECH_TRANSCRIBING')} ${t('COM_PERCENT', { percent: Math.round(done * 100) })}`
        : t('SPEECH_TRANSCRIBING')
    }),
    cancel: () => current.value?.end.abort(),
  }
}

/** Of files. Whoever waits for one can speak meanwhile. */
export const useFileTranscription = defineStore('fileTranscription', transcriptionsUnderWay)

/** Of what the microphone has recorded. */
export const useTranscription = defineStore('transcription', () => {
  /** What was said can't be said again, so it stays here until its text is there. */
  const unwritten = shallowRef<Unwritten[]>([])

  async function retry(): Promise<void> {
    const waiting = unwritten.value
    unwritten.value = []
    for (const { write } of waiting) await write()
  }

  function discard(): void {
    for (const { forget } of unwritten.value) forget()
    unwritten.value = []
  }

  return {
    ...transcriptionsUnderWay(),
    keepForRetry: (waiting: Unwritten) => void (unwritten.value = [...unwritten.value, waiting]),
    canRetry: computed(() => unwritten.value.length > 0),
    retry,
    discard,
  }
})
