/**
 * What the prompt bar asks of the stores whose views it serves: of each the few members that it uses, so that a store
 * can be handed in as it is. Until one connects, its answers are those of a window without it.
 */
import { shallowReactive } from 'vue'
import type { ComfyDynamicInputWithCurrent, MediaItem } from '../../../common/types/media.ts'
import type { ModeType } from '../../../common/types/preset.ts'

export interface PromptNeighbours {
  imagePanel: {
    processing: boolean
    /** A stop was asked for, and the run hasn't ended. */
    stopping: boolean
    prompt: string
    requiresUserPrompt: boolean
    isModifiable(setting: string): boolean
    width: number
    height: number
    /** Of the active preset; writing `current` saves it. */
    comfyInputs: readonly ComfyDynamicInputWithCurrent[]
    addGalleryItem(item: MediaItem): void
    selectedEditedImageId: string | null
    selectedVideoId: string | null
  }
  agentMode: {
    processing: boolean
    openSessionId: string | null
    /** What of the open session's stored settings can't be used any more, each as a sentence. */
    settingsProblems: readonly string[]
    /** The open session has steps that can be run on the prompt. */
    hasSteps: boolean
    attachments: readonly { name: string }[]
    attachFiles(files: File[]): unknown
    removeAttachment(position: number): void
  }
  agentTasks: {
    /** The Task whose run holds the session. */
    taskLockingSession(sessionId: string): { id: string; name: string } | undefined
    /** `step` counts from 1. */
    promptRunOf(sessionId: string): { step: number; count: number } | undefined
    stopTask(taskId: string): unknown
    stopPromptRun(sessionId: string): unknown
    runSteps(prompt: string): unknown
  }
  homeAgent: {
    masterEnabled: boolean
    /** Its service runs. */
    isAvailable: boolean
    /** The key of the thread that a channel writes to; makes one if there is none. */
    ensureActiveRemoteConversation(): string
  }
  sharedUse: {
    tourOpen: boolean
    /** Whether the text is one of the mode's sample prompts, the only ones that a locked prompt sends. */
    isSamplePrompt(mode: ModeType, text: string): boolean
    /** True: the control's help was shown in place of what a click does. */
    triggerFirstTimeHelp(controlId: string): boolean
  }
}

export function aloneBar(): PromptNeighbours {
  const nothing = () => {}
  return {
    imagePanel: {
      processing: false,
      stopping: false,
      prompt: '',
      requiresUserPrompt: true,
      isModifiable: () => true,
      width: 0,
      height: 0,
      comfyInputs: [],
      addGalleryItem: nothing,
      selectedEditedImageId: null,
      selectedVideoId: null,
    },
    agentMode: {
      processing: false,
      openSessionId: null,
      settingsProblems: [],
      hasSteps: false,
      attachments: [],
      attachFiles: nothing,
      removeAttachment: nothing,
    },
    agentTasks: {
      taskLockingSession: () => undefined,
      promptRunOf: () => undefined,
      stopTask: nothing,
      stopPromptRun: nothing,
      runSteps: nothing,
    },
    homeAgent: { masterEnabled: false, isAvailable: false, ensureActiveRemoteConversation: () => '' },
    sharedUse: { tourOpen: false, isSamplePrompt: () => false, triggerFirstTimeHelp: () => false },
  }
}

/** Read a neighbour where it is used: it may connect late. */
export const promptNeighbours = shallowReactive(aloneBar())

export function connectPromptNeighbours(part: Partial<PromptNeighbours>): void {
  Object.assign(promptNeighbours, part)
}
