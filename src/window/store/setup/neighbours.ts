/**
 * What set-up and the app settings ask of subsystems that the window may not have: of each the few members that they use, so
 * that a store can be handed in as it is. What hasn't connected has no row, no page and no switch.
 */
import { shallowReactive, type Component } from 'vue'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { SharedUseOptions } from '../../../common/types/settings.ts'
import type { DemoConfigSaveResult, DemoConfigUpdate } from '../../../common/types/sharedUse.ts'

export interface DemoModeSetup {
  enabled: boolean
  /** null: it never resets by itself. */
  resetInSeconds: number | null
  options: SharedUseOptions
}

export interface SetupNeighbours {
  homeAgent?: {
    channelPrefs: Readonly<Partial<Record<ChannelKind, { verified: boolean }>>>
    hasConfiguredChannel: boolean
    /** Deletes a channel's configuration with its credentials. */
    clearChannelConfig(kind: ChannelKind): Promise<unknown>
    /** Takes no inputs; emits `back` and `done`. */
    setupPage: Component
  }
  sharedUse?: {
    enabled: boolean
    savedSetup: DemoModeSetup
    savedPasscodeKeepable: boolean
    /** A machine-wide policy decides. */
    policyPresent: boolean
    /** null: it failed, and the user knows. */
    saveConfig(update: DemoConfigUpdate): Promise<Extract<DemoConfigSaveResult, { success: true }> | null>
    restartIntoDemoMode(): Promise<unknown>
    refreshFromMainConfig(): Promise<unknown>
    /** Talks to the set-up store itself. Without it the wizard doesn't offer Shared Use. */
    setupPage?: Component
    /** Enters and leaves Shared Use from the app settings; shows itself only while a passcode exists. */
    settingsRow: Component
  }
  speech?: {
    /** Looks whether what the chosen engines need is there. */
    initialize(): unknown
    /** Whether an endpoint outside this computer serves: writable. */
    textToSpeechEndpointOn: boolean
    speechToTextEndpointOn: boolean
  }
}

/** Read a neighbour where it is used: it may connect late. */
export const setupNeighbours = shallowReactive<SetupNeighbours>({})

export function connectSetupNeighbours(part: SetupNeighbours): void {
  Object.assign(setupNeighbours, part)
}
