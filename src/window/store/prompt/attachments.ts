/**
 * What can be attached to the next prompt, and where it goes: in chats pictures and clips wait for the send while
 * documents join the searched ones, agents take any file, and image modes take one picture as their reference.
 */
import type { FileUIPart } from 'ai'
import { defineStore } from 'pinia'
import { computed, shallowReactive } from 'vue'
import { validFileExtensions } from '../../../common/types/rag.ts'
import { isWorkflowMode } from '../../lib/presets/modes.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useErrors } from '../errors.ts'
import { usePromptStore } from '../prompt.ts'
import { allowsAttachments, isPromptLocked } from '../sharedUse/lock.ts'
import { toast } from '../toast.ts'
import { addDocuments, addDropped, filePaths, noDocuments } from './documents.ts'
import { useDownloadGroup } from './downloadGroup.ts'
import { sortFiles, type SortedFiles } from './fileKinds.ts'

const mediaParts = () => import('./mediaParts.ts')

export const usePromptAttachments = defineStore('promptAttachments', () => {
  const prompt = usePromptStore()
  const chat = useOpenAiCompatibleChat()
  const settings = useTextInference()
  const downloadGroup = useDownloadGroup()
  const isOpen = computed(() => !isPromptLocked() && !downloadGroup.value)
  /** What is dropped or pasted; whether the mode has a use for it is told then. */
  const takesDrops = computed(() => isOpen.value && allowsAttachments())
  const isChat = computed(() => prompt.currentMode === 'chat')
  const isAgent = computed(() => prompt.currentMode === 'agent')
  const isImageMode = computed(() => isWorkflowMode(prompt.currentMode))
  const canAttachImages = computed(() => (isChat.value ? settings.modelSupportsVision : prompt.currentMode !== 'audio'))
  const canAttachDocuments = computed(() => isChat.value && settings.activePreset?.enableRAG === true)
  const canAttachAudio = computed(() => isChat.value && chat.canTranscribeAttachments)
  const takesReference = computed(
    () =>
      isImageMode.value &&
      laterStores.imagePanel?.comfyInputs.some(({ type, optional }) => type === 'image' && !optional) === true,
  )
  /** Whether there is anything to pick; what is dropped or pasted is judged by itself. */
  const isOffered = computed(() => {
    if (!isOpen.value) return false
    if (isImageMode.value) return takesReference.value
    return isAgent.value || canAttachImages.value || canAttachDocuments.value || canAttachAudio.value
  })
  /** The types of files that the file dialog offers. */
  const accept = computed(() => {
    if (isAgent.value) return ''
    if (isImageMode.value) return takesReference.value ? 'image/*' : 'none'
    return (
      [
        canAttachImages.value && 'image/*',
        canAttachAudio.value && 'audio/*',
        canAttachDocuments.value && validFileExtensions.map((type) => `.${type}`).join(','),
      ]
        .filter(Boolean)
        .join(',') || 'none'
    )
  })

  /** What is being read or stored at the moment. */
  const coming = shallowReactive(new Set<Promise<void>>())

  /** A prompt that is sent meanwhile waits for them. */
  function bring(files: Promise<void>): Promise<void> {
    coming.add(files)
    return files.finally(() => coming.delete(files))
  }

  /** Answers whether all of it came. */
  async function allThere(): Promise<boolean> {
    try {
      while (coming.size > 0) await Promise.all(coming)
      return true
    } catch {
      return false
    }
  }

  async function pick(files: File[]): Promise<void> {
    if (files.length === 0) return
    if (isAgent.value) return void (await (await whenThere('agentMode')).attachFiles(files))
    await attach(takeWhatFits(sortFiles(files)), async (documents) => addDocuments(await filePaths(documents)))
  }

  async function drop(files: File[]): Promise<void> {
    if (files.length === 0 || !takesDrops.value) return
    if (isAgent.value) return void (await (await whenThere('agentMode')).attachFiles(files))
    const sorted = sortFiles(files)
    if (isImageMode.value && takesReference.value) {
      if (sorted.images.length < files.length) toast.error(t('PROMPT_ATTACH_IMAGES_ONLY'))
      return attachImages(sorted.images)
    }
    await attach(takeWhatFits(sorted), addDropped)
  }

  /** Answers whether there was something to attach; the rest of a paste is for the field. */
  function paste(files: File[]): boolean {
    const images = files.filter(({ type }) => type.startsWith('image/'))
    if (images.length === 0 || !canAttachImages.value || !takesDrops.value) return false
    void bring(pick(images))
    return true
  }

  /** Each kind that the mode can't take is refused by itself; the others go on. */
  function takeWhatFits({ images, audio, documents, others }: SortedFiles): Omit<SortedFiles, 'others'> {
    if (isChat.value && others.length > 0) {
      const names = others.map(({ name }) => name)
      toast.error(noDocuments('RAG_UPLOAD_TYPE_ERROR', names))
    }
    const keep = (files: File[], fits: boolean, complaint: string) => {
      if (fits || files.length === 0) return files
      toast.error(complaint)
      return []
    }
    return {
      images: keep(images, canAttachImages.value, t('PROMPT_ATTACH_NO_VISION')),
      // Other modes know neither clips nor documents.
      audio: isChat.value ? keep(audio, canAttachAudio.value, t('PROMPT_ATTACH_NO_AUDIO')) : [],
      documents: isChat.value ? keep(documents, canAttachDocuments.value, t('PROMPT_ATTACH_NO_DOCUMENTS')) : [],
    }
  }

  /** A picture that is refused keeps nothing else out. */
  async function attach(
    { images, audio, documents }: Omit<SortedFiles, 'others'>,
    add: (documents: File[]) => Promise<void>,
  ): Promise<void> {
    try {
      await attachImages(images)
    } finally {
      await attachClips(audio)
      await add(documents)
    }
  }

  let newestChoice: File[] = []

  async function attachImages(images: File[]): Promise<void> {
    if (images.length === 0) return
    if (isImageMode.value) return (await import('./referenceImage.ts')).attachReference(images[0])
    newestChoice = images
    const { storePictures } = await mediaParts()
    const { parts, refusal } = await storePictures(images)
    // A new choice of pictures takes the place of everything that was attached before, also of what is ready only now.
    if (newestChoice === images && parts.length > 0) chat.fileInput = parts
    if (refusal) throw refusal
  }

  async function attachClips(clips: File[]): Promise<void> {
    for (const clip of clips) {
      try {
        const { storeClip } = await mediaParts()
        const part = await storeClip(clip)
        chat.fileInput = [...chat.fileInput, part]
      } catch (error) {
        useErrors().report(error)
      }
    }
  }

  return {
    canAttachImages,
    canAttachDocuments,
    canAttachAudio,
    isOffered,
    takesDrops,
    accept,
    isComing: computed(() => coming.size > 0),
    allThere,
    bring,
    pick: (files: File[]) => bring(pick(files)),
    drop: (files: File[]) => bring(drop(files)),
    /** For the documents panel. */
    addDocuments: (paths: readonly string[]) => bring(addDocuments(paths)),
    addDropped: (files: readonly File[]) => bring(addDropped(files)),
    paste,
    remove: (part: FileUIPart) => void (chat.fileInput = chat.fileInput.filter((pending) => pending !== part)),
  }
})
