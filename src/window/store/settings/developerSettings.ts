/** Switches for developers, kept with the user's preferences. The main process reads the same section when it starts. */
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'

const SECTION = 'developerSettings'

export const useDeveloperSettings = defineStore(SECTION, () => {
  const isDevelopmentBuild = globalThis.envVars?.debugToolsEnabled === true
  const openDevConsoleOnStartup = ref(isDevelopmentBuild)
  const verboseAgentLogging = ref(isDevelopmentBuild)
  const keepModelsLoaded = ref(false)
  /** Counts in developer mode only. */
  const forceDummyMediaWorkflows = ref(false)

  const fields = { openDevConsoleOnStartup, keepModelsLoaded, forceDummyMediaWorkflows, verboseAgentLogging }
  const { init } = makeFileBackedPreference({ section: SECTION, refs: fields, legacyKey: SECTION })
  watch(verboseAgentLogging, (on) => hostApi.setVerboseAgentLogging(on), { immediate: true })

  return { ...fields, init }
})
