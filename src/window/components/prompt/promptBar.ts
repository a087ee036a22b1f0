/**
 * The one sender of all modes. It carries out nothing itself: the view of the current mode takes the text, and the bar
 * is busy only while that view's target is. A prompt that didn't get through comes back into the field.
 */
import { storeToRefs } from 'pinia'
import { computed, onScopeDispose, reactive, shallowRef, watch } from 'vue'
import type { ModeType } from '../../../common/types/preset.ts'
import { typeOver } from '../../lib/page/typeOver.ts'
import { isChatLikeMode, promptBusy, promptOnBusyChange, showsConversation } from '../../lib/promptBusy.ts'
import { t } from '../../lib/texts.ts'
import { until } from '../../lib/whenever.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useActivities } from '../../store/activities.ts'
import { useConversations } from '../../store/chat/conversations.ts'
import { useTextInference } from '../../store/chat/textInference.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'
import { usePresets } from '../../store/presets.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { usePromptAttachments } from '../../store/prompt/attachments.ts'
import { useDownloadGroup } from '../../store/prompt/downloadGroup.ts'
import { useDraft } from '../../store/prompt/draft.ts'
import { useDemoMode } from '../../store/sharedUse/demoMode.ts'
import { isPromptLocked } from '../../store/sharedUse/lock.ts'
import { isSamplePrompt } from '../../store/sharedUse/samplePrompts.ts'
import { toast } from '../../store/toast.ts'

export type PromptBar = ReturnType<typeof usePromptBar>

export function usePromptBar(onSend: () => void) {
  const prompt = usePromptStore()
  const presets = usePresets()
  const chat = useOpenAiCompatibleChat()
  const settings = useTextInference()
  const conversations = useConversations()
  const activities = useActivities()
  const attachments = usePromptAttachments()
  const downloadGroup = useDownloadGroup()

  const { text } = storeToRefs(useDraft())
  const mode = computed(() => prompt.currentMode)
  const isChatLike = computed(() => isChatLikeMode(mode.value))
  const session = computed(() => (mode.value === 'agent' ? (laterStores.agentMode?.openSessionId ?? null) : null))
  const lockingTask = computed(() =>
    session.value ? laterStores.agentTasks?.taskLockingSession(session.value) : undefined,
  )
  const stepsRun = computed(() => (session.value ? laterStores.agentTasks?.promptRunOf(session.value) : undefined))
  const problems = computed(() => (mode.value === 'agent' ? (laterStores.agentMode?.settingsProblems ?? []) : []))

  const isProcessing = computed(() =>
    promptBusy(mode.value, {
      agentSession: laterStores.agentMode?.processing || Boolean(lockingTask.value ?? stepsRun.value),
      // Not while the chat model comes back after a picture: that begins while somebody types, and a question waits for it.
      conversation: chat.processing || activities.ownActivity(conversations.activeKey) !== null,
      panelRun: laterStores.imagePanel?.processing === true,
    }),
  )
  /** The send whose files, or whose mode's view, aren't there yet: its prompt stays in the field until then. */
  const waitingSend = shallowRef<symbol | null>(null)
  const isReady = computed(() => !prompt.promptSubmitted && !isProcessing.value && !waitingSend.value)
  const isReadingAhead = computed(() => isChatLike.value && settings.kmWarmupBlocking && settings.isTrevaneKmRag)
  const isModifiable = computed(
    () =>
      isChatLike.value ||
      presets.activePreset?.type !== 'comfy' ||
      (laterStores.imagePanel?.isModifiable('prompt') ?? true),
  )
  const needsText = computed(() => isChatLike.value || (laterStores.imagePanel?.requiresUserPrompt ?? true))

  function isAllowed(isEmpty: boolean): boolean {
    if (!isPromptLocked()) return true
    return isEmpty ? !needsText.value : isSamplePrompt(useDemoMode().samplePrompts, mode.value, text.value)
  }

  function send(): void {
    if (!isReady.value || problems.value.length > 0 || downloadGroup.value) return
    const isEmpty = text.value.trim() === ''
    if (isReadingAhead.value) toast.warning(t('KM_WARMUP_BLOCKED'))
    else if (!isAllowed(isEmpty)) toast.show(t('DEMO_MODE_PROMPT_LOCKED'))
    else if (isEmpty && needsText.value) toast.error(t('COM_ERROR_NO_MESSAGE'))
    else {
      onSend()
      void onceReady(() => prompt.submitPrompt(text.value))
    }
  }

  async function onceReady(carryOut: () => Promise<void>): Promise<void> {
    if (!attachments.isComing && prompt.takesPrompts(mode.value)) return carryOut()
    const send = Symbol()
    waitingSend.value = send
    const isComplete = await attachments.allThere()
    await until(() => prompt.takesPrompts(mode.value) || waitingSend.value !== send)
    if (waitingSend.value !== send) return
    waitingSend.value = null
    if (isComplete && problems.value.length === 0) await carryOut()
  }

  /** Whoever goes elsewhere takes the prompt along, unsent, and can use it there. */
  const keepPrompt = () => void (waitingSend.value = null)
  watch([mode, () => conversations.activeKey], keepPrompt, { flush: 'sync' })
  // While the agents' part loads, it opens the last session by itself.
  watch(session, () => prompt.takesPrompts(mode.value) && keepPrompt(), { flush: 'sync' })
  onScopeDispose(keepPrompt)

  function stop(): void {
    waitingSend.value = null
    prompt.cancelProcessing()
  }

  /** By a key that is soon pressed: not what may have run for an hour, as a video. */
  function stopAnswer(): void {
    if (isChatLike.value && !isReady.value && !downloadGroup.value) stop()
  }

  /** A slash command is for the agent itself. */
  const canRunSteps = computed(() => problems.value.length === 0 && !text.value.trim().startsWith('/'))

  function runSteps(): void {
    if (!canRunSteps.value) return
    onSend()
    void onceReady(() => prompt.whileSubmitted(() => laterStores.agentTasks?.runSteps(text.value)))
  }

  watch(isProcessing, (busy, wasBusy) => {
    const change = { busy, wasBusy, submitted: prompt.promptSubmitted }
    const { clearPrompt, resetSubmitted } = promptOnBusyChange(mode.value, change)
    if (clearPrompt) text.value = ''
    if (resetSubmitted) prompt.promptSubmitted = false
  })

  watch(
    [() => chat.unsentPrompt, isChatLike],
    ([unsent, isChat]) => {
      if (unsent !== undefined && isChat) text.value = chat.restorePrompt(text.value)
    },
    { immediate: true },
  )

  watch(
    () => prompt.injectedPromptText,
    (injected) => {
      if (injected === null) return
      // What it replaces may have been typed with care.
      if (!typeOver(document.getElementById('prompt-input'), injected)) text.value = injected
      prompt.injectedPromptText = null
    },
    { immediate: true },
  )

  const placeholder = computed(() => {
    const preset = presets.activePreset
    if (isPromptLocked()) return t('DEMO_MODE_PROMPT_LOCKED')
    if (preset?.type === 'chat' && preset.ttsPreset) return t('COM_PROMPT_TTS')
    if (preset?.type === 'chat' && preset.agentPreset) {
      return t(preset.agentWorkspace === 'games' ? 'PROMPT_GAME_PLACEHOLDER' : 'PROMPT_AGENT_PLACEHOLDER')
    }
    return placeholderOf(mode.value)
  })

  return reactive({
    text,
    isReady,
    isReadingAhead,
    isModifiable,
    lockingTask,
    stepsRun,
    problems,
    failure: computed(() => (showsConversation(mode.value) ? chat.preparationFailure : undefined)),
    downloadGroup,
    placeholder,
    canRunSteps,
    send,
    stop,
    stopAnswer,
    runSteps,
    /** The preset writes down speech, and has no use for typed text. */
    isRecorded: computed(() => {
      const preset = presets.activePreset
      return mode.value === 'audio' && preset?.type === 'chat' && preset.sttPreset === true
    }),
    isStopping: computed(() => laterStores.imagePanel?.stopping === true),
    hasSteps: computed(() => mode.value === 'agent' && laterStores.agentMode?.hasSteps === true),
    isDisabled: computed(() => !isReady.value || !isModifiable.value || downloadGroup.value !== undefined),
  })
}

function placeholderOf(mode: ModeType): string {
  switch (mode) {
    case 'agent':
      return t('PROMPT_AGENT_PLACEHOLDER')
    case 'audio':
      return t('COM_PROMPT_TTS')
    case 'imageGen':
      return t('COM_PROMPT_IMAGE_GEN')
    case 'imageEdit':
      return t('COM_PROMPT_IMAGE_EDIT')
    case 'video':
      return t('COM_PROMPT_VIDEO')
    case 'chat':
      return t('COM_PROMPT_CHAT')
  }
}
