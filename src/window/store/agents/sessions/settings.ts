/**
 * What an agent session runs on. The live model settings are the chat's; under the Agent preset, and presets saved from an
 * agent, they are those of the open session, and the preset keeps only the defaults of new ones. A session that was sent keeps
 * what it stored: what can't be served any more stops the next send instead of being replaced.
 */
import { computed, ref, shallowRef } from 'vue'
import {
  DEFAULT_CAPABILITY_IDS,
  mcpServerIdOf,
  NOTIFY_CAPABILITY_ID,
  PLANNING_PHASE_CAPABILITY_IDS,
  WEB_CAPABILITY_ID,
} from '../../../../common/lib/agentCapabilities.ts'
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import type { AgentSessionSettings } from '../../../../common/types/agent.ts'
import {
  AGENT_PRESET,
  migrateMcpServerIdsIntoCapabilities,
  takeLegacyPlanningThinkingOnly,
  toggleCapabilityIds,
} from '../../../lib/agents/sessionRecord.ts'
import {
  DEFAULT_CAPABILITIES_KEY,
  DEFAULT_PLANNING_THINKING_ONLY_KEY,
  fillMissingSessionSettings,
  keepUneditedSettings,
  sessionSettingsFromBag,
  updateSessionSettingsFromBag,
  type BagDerivedSetting,
} from '../../../lib/agents/sessionSettings.ts'
import {
  sessionSettingsProblems,
  type SessionSettingsProblem,
  type SessionSettingsProblemField,
} from '../../../lib/agents/settingsProblems.ts'
import { persistPick } from '../../../lib/storage/persistPick.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import type { SettingsBag } from '../../chat/settings/chatSettings.ts'
import { sessionSettingsToBag, usesSessionSettings } from '../../chat/settings/perSession.ts'
import { useTextInference } from '../../chat/textInference.ts'
import { usePresets } from '../../presets.ts'
import { useMcp } from '../../tools/mcp.ts'
import type { SessionFiles } from './files.ts'
import { STORAGE_KEY } from './hydration.ts'
import type { SessionState } from './state.ts'

export type SessionSettings = ReturnType<typeof setUpSessionSettings>

const FIELDS_OF_PROBLEM: Record<SessionSettingsProblemField, BagDerivedSetting[]> = {
  backend: ['backend', 'model', 'device'],
  cloudProvider: ['cloudProviderId'],
  device: ['device'],
  model: ['model'],
  embeddingModel: ['embeddingModel'],
  mcpServer: [],
}

export function setUpSessionSettings(state: SessionState, { changeRecord }: SessionFiles) {
  const { openRecord, openSessionId, sessionScoped, activeAgentPreset } = state
  const chat = useTextInference()
  /** Of the open session; nothing while a draft has not taken the defaults yet. */
  const openSettings = shallowRef<AgentSessionSettings>()
  /** What a sent session's settings came to when they were loaded, and what the user has changed since. */
  let loaded: { baseline: AgentSessionSettings; edited: ReadonlySet<BagDerivedSetting> } | undefined

  /* Of presets that keep no settings by session, and of older versions. */
  const defaultCapabilities = ref([...DEFAULT_CAPABILITY_IDS])
  const planningThinkingOnly = ref(true)
  const mcpServerIds = ref<string[]>([])
  const webCapabilityAdopted = ref(false)
  const notifyCapabilityAdopted = ref(false)
  persistPick(STORAGE_KEY, {
    defaultCapabilities,
    planningThinkingOnly,
    mcpServerIds,
    webCapabilityAdopted,
    notifyCapabilityAdopted,
  })
  /** Chosen for a session of a preset that declares its own list. */
  const chosenCapabilities = shallowRef<string[]>()

  /* The defaults of new sessions */

  const defaultsBag = () => chat.settingsPerPreset[AGENT_PRESET] ?? {}

  function defaultEquipment() {
    const { [DEFAULT_CAPABILITIES_KEY]: capabilities, [DEFAULT_PLANNING_THINKING_ONLY_KEY]: planning } = defaultsBag()
    return {
      capabilities: Array.isArray(capabilities) ? capabilities.map(String) : [...defaultCapabilities.value],
      planningThinkingOnly: typeof planning === 'boolean' ? planning : planningThinkingOnly.value,
    }
  }

  function changeDefaults(bag: SettingsBag): void {
    chat.settingsPerPreset = { ...chat.settingsPerPreset, [AGENT_PRESET]: bag }
  }

  /** The store's own older values move in, once. */
  function migrateAgentDefaults() {
    const equipment = defaultEquipment()
    const bag = defaultsBag()
    if (!(DEFAULT_CAPABILITIES_KEY in bag && DEFAULT_PLANNING_THINKING_ONLY_KEY in bag)) {
      changeDefaults({
        ...bag,
        [DEFAULT_CAPABILITIES_KEY]: equipment.capabilities,
        [DEFAULT_PLANNING_THINKING_ONLY_KEY]: equipment.planningThinkingOnly,
      })
    }
    return equipment
  }

  /* The open session and the live settings */

  const isSent = computed(() => sessionScoped.value && (openRecord.value?.messages.length ?? 0) > 0)

  /** From then on the session no longer follows the defaults. */
  function fillFromDefaults(settings: AgentSessionSettings, embeddingBackend: LocalLlmBackend): AgentSessionSettings {
    if (!isSent.value || !state.sessionsHydrated.value) return settings
    const defaults = { ...sessionSettingsFromBag(defaultsBag(), embeddingBackend), ...defaultEquipment() }
    const filled = fillMissingSessionSettings(settings, defaults)
    if (filled.changed) {
      openSettings.value = filled.settings
      changeRecord(openSessionId.value, { settings: filled.settings })
    }
    return filled.settings
  }

  function takeOver(bag: SettingsBag, embeddingBackend: LocalLlmBackend): void {
    const stored = openSettings.value
    const next = updateSessionSettingsFromBag(stored ?? migrateAgentDefaults(), bag, embeddingBackend)
    if (!stored || !loaded) {
      openSettings.value = next
      return
    }
    const kept = keepUneditedSettings(stored, next, loaded.baseline, loaded.edited)
    loaded = { ...loaded, edited: kept.edited }
    openSettings.value = kept.settings
  }

  laterStores.sessionSettings = {
    load: (defaults, embeddingBackend) =>
      openSettings.value
        ? sessionSettingsToBag(fillFromDefaults(openSettings.value, embeddingBackend), defaults, embeddingBackend)
        : null,
    save: takeOver,
    pinned: () => isSent.value,
    loaded(bag, embeddingBackend) {
      loaded = { baseline: updateSessionSettingsFromBag(undefined, bag, embeddingBackend), edited: new Set() }
    },
  }

  /** Without any, the session takes the defaults. Nothing is loaded: the next send does that. */
  function applySettings(settings: AgentSessionSettings | undefined): void {
    openSettings.value = settings && { ...settings }
    loaded = undefined
    chosenCapabilities.value = undefined
    // So that a server that is gone is told at once, not with the next prompt.
    void loadMcpServersFor(settings?.capabilities ?? [])
    const active = usePresets().activePreset
    if (active?.type === 'chat' && usesSessionSettings(active)) chat.loadSettingsForActivePreset()
  }

  function changeOpenSettings(change: Partial<AgentSessionSettings>): void {
    openSettings.value = { ...openSettings.value, ...change }
    changeRecord(openSessionId.value, { settings: openSettings.value })
  }

  /* Capabilities and planning */

  const capabilities = computed((): readonly string[] => {
    if (sessionScoped.value) return openSettings.value?.capabilities ?? defaultEquipment().capabilities
    const declared = activeAgentPreset.value?.agentCapabilities
    return (
      openRecord.value?.capabilities ??
      chosenCapabilities.value ??
      (declared?.length ? declared : defaultCapabilities.value)
    )
  })
  const effectivePlanningThinkingOnly = computed(() =>
    sessionScoped.value
      ? (openSettings.value?.planningThinkingOnly ?? defaultEquipment().planningThinkingOnly)
      : planningThinkingOnly.value,
  )

  function setCapabilities(list: readonly string[]): void {
    const next = [...list]
    if (sessionScoped.value) return changeOpenSettings({ capabilities: next })
    if (activeAgentPreset.value?.agentCapabilities?.length) chosenCapabilities.value = next
    else defaultCapabilities.value = next
    changeRecord(openSessionId.value, { capabilities: next })
  }

  function setPlanningThinkingOnly(on: boolean): void {
    if (sessionScoped.value) changeOpenSettings({ planningThinkingOnly: on })
    else planningThinkingOnly.value = on
  }

  /** What the panel shows now; an agent that is saved keeps it. */
  const openSessionSettings = computed((): AgentSessionSettings => ({
    ...openSettings.value,
    capabilities: [...capabilities.value],
    planningThinkingOnly: effectivePlanningThinkingOnly.value,
  }))

  /* Defaults, as the panel's buttons change them */

  function resetPresetSettings(): void {
    planningThinkingOnly.value = true
    chosenCapabilities.value = undefined
    defaultCapabilities.value = [...DEFAULT_CAPABILITY_IDS]
    if (sessionScoped.value) return changeOpenSettings(migrateAgentDefaults())
    const declared = activeAgentPreset.value?.agentCapabilities
    changeRecord(openSessionId.value, { capabilities: [...(declared?.length ? declared : defaultCapabilities.value)] })
  }

  function saveAsDefault(): void {
    if (!sessionScoped.value || !openSettings.value) return
    changeDefaults({
      ...sessionSettingsToBag(openSettings.value, defaultsBag(), chat.embeddingBackend),
      [DEFAULT_CAPABILITIES_KEY]: [...capabilities.value],
      [DEFAULT_PLANNING_THINKING_ONLY_KEY]: effectivePlanningThinkingOnly.value,
    })
  }

  function resetToDefault(): void {
    if (!sessionScoped.value) return
    applySettings(undefined)
    if (openSettings.value) changeRecord(openSessionId.value, { settings: openSettings.value })
  }

  /* What can't be served any more */

  function problemsOf(settings: AgentSessionSettings): SessionSettingsProblem[] {
    const { serversLoaded, allServers } = useMcp()
    const mcpServerIds = serversLoaded ? allServers.map(({ id }) => id) : undefined
    return sessionSettingsProblems(settings, { ...chat.settingsAvailability, mcpServerIds })
  }

  const settingsProblems = computed(() =>
    isSent.value && openSettings.value
      ? problemsOf({ ...openSettings.value, capabilities: [...capabilities.value] })
      : [],
  )

  /**
   * The panel shows something usable in place of what is gone. Whoever picks just that has chosen, though nothing changes in
   * the live settings; a model and a device go with their backend.
   */
  function pickShownSetting(field: SessionSettingsProblemField): void {
    if (!loaded || !openSettings.value || !settingsProblems.value.some((problem) => problem.field === field)) return
    const { baseline, edited } = loaded
    const picked = FIELDS_OF_PROBLEM[field].filter((name) => !edited.has(name))
    const shown = Object.fromEntries(picked.map((name) => [name, baseline[name]]))
    loaded = { baseline, edited: new Set([...edited, ...picked]) }
    openSettings.value = { ...openSettings.value, ...shown }
  }

  async function loadMcpServersFor(capabilityIds: readonly string[]): Promise<void> {
    const { serversLoaded, refreshAvailableServers } = useMcp()
    if (!serversLoaded && capabilityIds.some((id) => mcpServerIdOf(id) !== undefined)) await refreshAvailableServers()
  }

  /* Older versions */

  /** Each does something once. Call it when the chat settings have their data, since two look into them. */
  function adoptOlderSettings(): void {
    const moved = migrateMcpServerIdsIntoCapabilities(mcpServerIds.value, defaultCapabilities.value)
    if (mcpServerIds.value.length > 0) {
      mcpServerIds.value = moved.mcpServerIds
      defaultCapabilities.value = moved.capabilities
    }
    if (!webCapabilityAdopted.value) {
      webCapabilityAdopted.value = true
      defaultCapabilities.value = toggleCapabilityIds(defaultCapabilities.value, WEB_CAPABILITY_ID, true)
    }
    if (!notifyCapabilityAdopted.value) adoptNotifications()
    const { value, bags } = takeLegacyPlanningThinkingOnly(
      chat.settingsPerPreset,
      state.agentPresetName.value || AGENT_PRESET,
    )
    if (bags === chat.settingsPerPreset) return
    chat.settingsPerPreset = bags
    if (value !== undefined) planningThinkingOnly.value = value
  }

  function adoptNotifications(): void {
    notifyCapabilityAdopted.value = true
    defaultCapabilities.value = toggleCapabilityIds(defaultCapabilities.value, NOTIFY_CAPABILITY_ID, true)
    const stored = defaultsBag()[DEFAULT_CAPABILITIES_KEY]
    if (!Array.isArray(stored)) return
    const capabilities = toggleCapabilityIds(stored.map(String), NOTIFY_CAPABILITY_ID, true)
    changeDefaults({ ...defaultsBag(), [DEFAULT_CAPABILITIES_KEY]: capabilities })
  }

  return {
    openSettings,
    openSessionSettings,
    applySettings,
    defaultEquipment,
    adoptOlderSettings,
    problemsOf,
    loadMcpServersFor,
    /** What the store offers. */
    members: {
      capabilities,
      effectivePlanningThinkingOnly,
      planningPhaseSupported: computed(() =>
        capabilities.value.some((id) => PLANNING_PHASE_CAPABILITY_IDS.includes(id)),
      ),
      setCapabilities,
      setPlanningThinkingOnly,
      resetPresetSettings,
      saveAsDefault,
      resetToDefault,
      settingsProblems,
      pickShownSetting,
      openSessionSettings,
      problemsOf,
      loadMcpServersFor,
    },
  }
}
