/**
 * What the window's base asks of the stores that are built on top of it. Those connect themselves when they are created, so
 * that neither side has to load the other; a step that nobody has connected is skipped.
 */
import { shallowReactive } from 'vue'
import type { KernelInferenceProfile } from '../../common/types/kernel.ts'
import type { ModelPaths } from '../../common/types/models.ts'
import type { ModeType } from '../../common/types/preset.ts'

export interface UpperStores {
  /** The frame: there is a view for the mode. */
  hasView(mode: ModeType): boolean
  /** Chat settings: takes over what is stored for the active preset. */
  loadChatSettings(): Promise<void>
  /** Chat settings: learns which local chat model is loaded; null for none. */
  applyInferenceProfile(profile: KernelInferenceProfile | null): void
  /** Image panel: takes over what is stored for the active preset. */
  loadImageSettings(): Promise<void>
  /** Chat settings: merges the values into the stored settings of a preset and of all its variants. */
  mergeChatSettings(presetName: string, values: Record<string, unknown>): void
  /** Set-up: opens the wizard. */
  openSetup(): void
  /** Consent: asks before a preset runs that needs a lot of graphics memory; the message is Markdown. */
  confirmMemoryUse(request: { presetName: string; message: string }): Promise<boolean>
  /** Models: learns where the model folders are. */
  initModelPaths(paths: ModelPaths): void
  /** Permissions: reads the remembered consents again. */
  refreshPermissionGrants(): Promise<void>
  /** Cloud mode: can serve every chat preset. */
  isHybridCloudOn(): boolean
  /** Speech to text: an endpoint outside this computer is set up. */
  hasExternalTranscription(): boolean
  /** Shared Use: visitors are guided and get no warnings. */
  isGuided(): boolean
}

export const upperStores = shallowReactive<Partial<UpperStores>>({})

export function connectUpperStores(part: Partial<UpperStores>): void {
  Object.assign(upperStores, part)
}
