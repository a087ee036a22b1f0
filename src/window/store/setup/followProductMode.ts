/** Brings the workbench in line with the product mode, whose presets are its own. */
import { useBackendServices } from '../backendServices.ts'
import { backendToService } from '../chat/backends.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { usePresets } from '../presets.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { useProductMode } from '../productMode.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'

/** Only on its first run the application chooses by itself what answers: later that is the user's choice. */
export async function followProductMode(isFirstRun: boolean): Promise<void> {
  await useProductMode().syncToMain()
  await usePresets().reloadAfterProductModeChange()
  if (isFirstRun && cloudIsTheOnlyEngine()) pointChatsToCloud()
  await usePresetSwitching().reconcileActivePresetAfterCatalogReload()
  if (useDemoMode().enabled) await useDemoMode().refreshFromMainConfig()
}

function cloudIsTheOnlyEngine(): boolean {
  const { isFeatureEnabled, activeProviderBaseUrl } = useCloudMode()
  const localEngines = Object.values(backendToService)
  // One that is still being installed will be there in a moment, and its chats with it.
  const isAnyThere = useBackendServices().info.some(
    ({ serviceName, isSetUp, status }) => (isSetUp || status === 'installing') && localEngines.includes(serviceName),
  )
  return isFeatureEnabled && activeProviderBaseUrl !== undefined && !isAnyThere
}

/** They would ask for models that nothing here can run. */
function pointChatsToCloud(): void {
  const presets = usePresets()
  for (const preset of presets.presets) {
    if (preset.type === 'chat' && !preset.ttsPreset && !preset.sttPreset)
      presets.saveSettingsForPreset(preset.name, { backend: 'cloud' })
  }
}
