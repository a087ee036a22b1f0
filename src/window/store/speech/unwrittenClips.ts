/** What was said into the prompt, until its text is there or the user throws it away. */
import { shallowRef } from 'vue'
import { forgetClip, keepClip, type KeptClip } from '../../lib/speech/keptClips.ts'
import { useTranscription } from './transcription.ts'

/** `takeText` says when a text stands where it belongs: until then a restart finds its recording. */
export function createUnwrittenClips(takeText: (text: string) => Promise<void>) {
  const transcription = useTranscription()
  const unwritten = shallowRef<KeptClip[]>([])
  let writing: Promise<void> | undefined

  async function add(wav: Blob): Promise<void> {
    const kept = await keepClip(wav, 'prompt')
    unwritten.value = [...unwritten.value, kept]
  }

  /** One at a time: whoever comes while it is under way waits with it. */
  function writeDown(): Promise<void> {
    writing ??= writeAll()
    return writing
  }

  /**
   * In the order in which it was said. One that fails again doesn't keep back the others; when the user has cancelled it, they go
   * on waiting.
   */
  async function writeAll(): Promise<void> {
    const tried = new Set<KeptClip>()
    let failed: { failure: unknown } | undefined
    // Who calls it sets `writing` first, also when nothing waits.
    await Promise.resolve()
    try {
      for (let clip; (clip = unwritten.value.find((waiting) => !tried.has(waiting)));) {
        tried.add(clip)
        try {
          const text = await transcription.writeDown(clip.audio)
          if (text === undefined) return
          remove(clip)
          void takeText(text).then(() => forgetClip(clip))
        } catch (failure) {
          failed = { failure }
        }
      }
    } finally {
      // At once: what is added from now on needs another round.
      writing = undefined
    }
    if (failed) throw failed.failure
  }

  function remove(clip: KeptClip): void {
    unwritten.value = unwritten.value.filter((other) => other !== clip)
  }

  function discardAll(): void {
    unwritten.value.forEach((clip) => void forgetClip(clip))
    unwritten.value = []
  }

  return {
    unwritten,
    add,
    writeDown,
    /** From before a restart. */
    addKept: (clips: KeptClip[]) => void (unwritten.value = [...clips, ...unwritten.value]),
    discardAll,
  }
}
