/** Puts Shared Use into its place in the window. Once per page load, before the stores have their data. */
import { storeToRefs } from 'pinia'
import { defineAsyncComponent, markRaw, reactive } from 'vue'
import { connectPromptNeighbours, promptNeighbours } from '../prompt/neighbours.ts'
import { connectSetupNeighbours } from '../setup/neighbours.ts'
import { connectUpperStores } from '../upperStores.ts'
import { lockBrowserTools, refuseMarkedText } from './browserTools.ts'
import { useDemoMode } from './demoMode.ts'
import { isSamplePrompt } from './samplePrompts.ts'

const settingsRow = defineAsyncComponent(() => import('../../components/sharedUse/DemoModeSettings.vue'))

export function startDemoMode(): void {
  const demoMode = useDemoMode()
  if (demoMode.lockSettings) lockBrowserTools()
  if (demoMode.ephemeral) refuseMarkedText()
  const { enabled, savedSetup, savedPasscodeKeepable, policyPresent } = storeToRefs(demoMode)
  const { saveConfig, restartIntoDemoMode, refreshFromMainConfig } = demoMode
  connectSetupNeighbours({
    sharedUse: reactive({
      enabled,
      savedSetup,
      savedPasscodeKeepable,
      policyPresent,
      saveConfig,
      restartIntoDemoMode,
      refreshFromMainConfig,
      settingsRow: markRaw(settingsRow),
    }),
  })
  connectUpperStores({ isGuided: () => demoMode.guidance })
  connectPromptNeighbours({
    sharedUse: {
      // First clicks stay what they are until the guided tour, which shows their help, connects itself.
      ...promptNeighbours.sharedUse,
      isSamplePrompt: (mode, text) => isSamplePrompt(demoMode.samplePrompts, mode, text),
    },
  })
}
