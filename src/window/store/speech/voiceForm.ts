/**
 * The form in which a voice is made. Saving speaks with the new voice first: what is recorded then is the voice, and a failure
 * stores nothing. That can take minutes, and goes on when the panel is closed meanwhile.
 */
import { defineStore } from 'pinia'
import { computed, reactive, ref, watch } from 'vue'
import { isAppError, isCancellation } from '../../../common/lib/appErrors.ts'
import type { Qwen3TtsLanguage } from '../../../common/lib/speech/qwen3Voices.ts'
import {
  isSameName,
  seedForVoice,
  stableVoiceSeed,
  voiceIntroduction,
  type Qwen3TtsSavedVoice,
} from '../../../common/lib/speech/savedVoices.ts'
import { explain } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import { toast } from '../toast.ts'
import { useQwen3TextToSpeech } from './qwen3TextToSpeech.ts'

const empty = () => ({ name: '', instruct: '', language: 'Auto' as Qwen3TtsLanguage, seed: stableVoiceSeed('', '') })

export const useVoiceForm = defineStore('voiceForm', () => {
  const store = useQwen3TextToSpeech()
  const form = reactive(empty())
  /** The user has chosen it: it follows the words no more. */
  const isSeedTouched = ref(false)
  const editing = ref('')
  const phase = ref<'idle' | 'loading' | 'generating'>('idle')
  const derivedSeed = computed(() => stableVoiceSeed(form.name, form.instruct))
  const canSave = computed(() => form.name.trim() !== '' && form.instruct.trim() !== '')

  watch(derivedSeed, (seed) => {
    if (!isSeedTouched.value) form.seed = seed
  })

  function clear(): void {
    Object.assign(form, empty())
    isSeedTouched.value = false
    editing.value = ''
  }

  function edit(voice: Qwen3TtsSavedVoice): void {
    const { name, instruct, language = 'Auto' } = voice
    Object.assign(form, { name, instruct, language, seed: seedForVoice(voice) })
    isSeedTouched.value = true
    editing.value = name
  }

  function setSeed(seed: number): void {
    form.seed = seed
    isSeedTouched.value = true
  }

  /** Answers the file in which the new voice speaks. */
  async function save(): Promise<string | undefined> {
    if (!canSave.value || phase.value !== 'idle') return
    const voice = { ...form, name: form.name.trim(), instruct: form.instruct.trim() }
    const existing = store.resolveVoice(voice.name)
    try {
      const question = existing && t('SPEECH_VOICE_REPLACE', { name: existing.name })
      if (question && !(await useDialogStore().requestConfirmation(question))) return
      const path = await record(voice)
      // The user may be describing the next one already.
      if (form.name.trim() === voice.name) clear()
      toast.success(t('SPEECH_VOICE_SAVED', { name: voice.name }))
      return path
    } catch (failure) {
      if (isCancellation(failure)) return
      useErrors().report(failure, {
        category: 'inference',
        code: 'inference/tts-failed',
        ...(!isAppError(failure) && { userMessage: t('SPEECH_PREVIEW_FAILED', { error: explain(failure) }) }),
      })
    } finally {
      phase.value = 'idle'
    }
  }

  async function record(voice: Omit<Qwen3TtsSavedVoice, 'previewFilePath' | 'previewText'>): Promise<string> {
    const previewText = voiceIntroduction(voice.name)
    phase.value = 'loading'
    // The second model speaks with the voice later, and shouldn't have to be fetched then.
    await store.ensureModelInstalled('voice_design')
    await store.ensureModelInstalled('voice_clone')
    if (!(await store.isModelLoaded('voice_design'))) await store.ensureModelLoaded('voice_design')
    phase.value = 'generating'
    const { audioBase64 } = await store.synthesize({
      ...voice,
      text: previewText,
      mode: 'voice_design',
      designNewVoice: true,
    })
    const previewFilePath = await store.savePreview(voice.name, audioBase64)
    store.saveVoice({ ...voice, previewFilePath, previewText })
    store.applySavedVoice(voice.name)
    return previewFilePath
  }

  return {
    form,
    editing,
    phase,
    derivedSeed,
    canSave,
    clear,
    edit,
    setSeed,
    save,
    /** The voice is gone, and with it what the form would change. */
    forget: (name: string) => void (isSameName(editing.value, name) && clear()),
  }
})
