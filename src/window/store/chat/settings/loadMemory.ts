/**
 * Tells the main process which chat model to put back after the GPU was lent to media work. It keeps the last local choice;
 * under a cloud model that one rests. Part of the chat settings store.
 */
import { computed, ref, shallowRef, watch } from 'vue'
import type { ChatReadinessArgs } from '../../../../common/types/chat.ts'
import type { KernelInferenceProfile } from '../../../../common/types/kernel.ts'
import { backendToService, isLocalBackend } from '../backends.ts'
import type { ChatSettings } from './chatSettings.ts'
import type { ChatInference } from './inference.ts'
import type { LiveSettings } from './live.ts'
import type { ListedModel } from './models.ts'

/** What a turn with these settings loads; absent when nothing is loaded on this computer. */
export function chatBackendLoad(
  { backend, contextSize }: Pick<ChatSettings, 'backend' | 'contextSize'>,
  { activeLlmModel, activeEmbeddingModel }: Pick<ChatInference, 'activeLlmModel' | 'activeEmbeddingModel'>,
  willUseRag: boolean,
): ChatReadinessArgs | undefined {
  const serviceName = backendToService[backend]
  return (
    serviceName && {
      serviceName,
      llmModelName: activeLlmModel?.name ?? '',
      embeddingModelName: willUseRag ? activeEmbeddingModel : undefined,
      contextSize,
      modelArgs: backend === 'llamaCPP' && activeLlmModel ? serverFlags(activeLlmModel) : undefined,
    }
  )
}

/** A projector beside the model, by the usual name, needs no word: the server finds it. */
function serverFlags({ name, mmproj, llamaCppArgs }: ListedModel): string | undefined {
  const isFound = !mmproj || mmproj.startsWith(`${name.slice(0, name.lastIndexOf('/'))}/mmproj`)
  return isFound ? llamaCppArgs : [llamaCppArgs, `--mmproj "${mmproj}"`].filter(Boolean).join(' ')
}

export function setUpLoadMemory({ settings, inference }: LiveSettings, willUseRag: () => boolean) {
  /** What the main process has loaded, which needn't be what is chosen. */
  const loadedInferenceProfile = shallowRef<KernelInferenceProfile | null>(null)
  const pauses = ref(0)

  const load = computed(() => chatBackendLoad(settings, inference.value, willUseRag()))

  watch(
    () => settings.backend,
    (backend) => {
      hostApi
        .setLastChatBackendLoadActive(isLocalBackend(backend))
        .catch((error: unknown) => console.warn('Could not update last-chat-load arming:', error))
    },
    { immediate: true },
  )

  watch([pauses, () => JSON.stringify(load.value)], () => {
    if (pauses.value > 0 || !load.value?.llmModelName) return
    hostApi
      .rememberChatBackendLoad(load.value)
      .catch((error: unknown) => console.warn('Could not remember chat backend selection:', error))
  })

  /** For a switch that is taken back; what holds at the last release is remembered. */
  function pauseChatBackendSelectionMemory(): () => void {
    let isHeld = true
    pauses.value++
    return () => {
      if (isHeld) pauses.value--
      isHeld = false
    }
  }

  return {
    loadedInferenceProfile,
    applyInferenceProfile: (profile: KernelInferenceProfile | null) => void (loadedInferenceProfile.value = profile),
    pauseChatBackendSelectionMemory,
  }
}
