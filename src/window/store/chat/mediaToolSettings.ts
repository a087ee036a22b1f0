/**
 * One interface over the settings of the media tools, so that one panel can edit the live settings of a preset as well
 * as those of something that isn't live.
 */
import type { useTextInference } from './textInference.ts'

export interface MediaToolSettings {
  /** Media work goes to the media specialist through one tool. */
  delegationEnabled(): boolean
  setDelegationEnabled(isOn: boolean): void
  isToolEnabled(tool: string): boolean
  setToolEnabled(tool: string, isOn: boolean): void
  isWorkflowEnabled(name: string): boolean
  setWorkflowEnabled(name: string, isOn: boolean): void
  /** One of the names, or none. A slot is a tool's name, a colon and a media type. */
  defaultWorkflow(slot: string, available: readonly string[]): string | null
  setDefaultWorkflow(slot: string, name: string): void
}

/** Over the live settings, which belong to the active preset. */
export function storeMediaToolSettings(store: ReturnType<typeof useTextInference>): MediaToolSettings {
  return {
    delegationEnabled: () => store.toolDelegationEnabled,
    setDelegationEnabled: (isOn) => {
      store.toolDelegationEnabled = isOn
    },
    isToolEnabled: store.isBuiltinToolEnabled,
    setToolEnabled: store.setBuiltinToolEnabled,
    isWorkflowEnabled: store.isWorkflowPresetEnabled,
    setWorkflowEnabled: store.setWorkflowPresetEnabled,
    defaultWorkflow: store.getDefaultWorkflow,
    setDefaultWorkflow: store.setDefaultWorkflow,
  }
}
