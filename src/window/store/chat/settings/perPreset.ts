/**
 * Each chat preset, and each of its variants, keeps settings of its own: they are loaded when it becomes active, and every
 * change goes back to the preset that is active then. Part of the chat settings store.
 */
import { computed, nextTick, ref, shallowRef, toRaw, watch } from 'vue'
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import {
  readLegacyToolEnablement,
  seedToolEnablementPerPreset,
  TOOL_ENABLEMENT_KEY,
  type ToolEnablement,
} from '../../../../common/lib/chat/tools/toolEnablement.ts'
import { llmBackendTypes } from '../../../../common/lib/models/choices.ts'
import { getFirstVariantName } from '../../../../common/lib/presets/firstVariant.ts'
import type { AgentSessionSettings } from '../../../../common/types/agent.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { renamePresetKeys } from '../../../lib/presets/names.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useBackendServices } from '../../backendServices.ts'
import { useCloudMode } from '../../cloud/cloudMode.ts'
import { makeFileBackedPreference } from '../../preferences/fileBackedPreference.ts'
import { captureLegacyFields } from '../../preferences/legacyFields.ts'
import { usePresets } from '../../presets.ts'
import { useProductMode } from '../../productMode.ts'
import { backendToService, isLocalBackend } from '../backends.ts'
import type { ChatSettings, SettingsBag } from './chatSettings.ts'
import { serviceOf } from './inference.ts'
import { STORAGE_KEY, type LiveSettings } from './live.ts'
import {
  inferStoredSession,
  sessionInference,
  sessionSettingsToBag,
  usesSessionSettings,
  withoutSessionOwnedKeys,
  type StoredSessionInference,
} from './perSession.ts'
import { settingsOfPreset, systemPromptOf, type PresetDefaults } from './startValues.ts'

export type PresetSettingsPart = ReturnType<typeof setUpPresetSettings>

export function setUpPresetSettings({ settings, activePreset, inference, world }: LiveSettings) {
  const presets = usePresets()
  const backends = useBackendServices()
  const productMode = useProductMode()
  /** By preset name, or by name, a colon and the variant's name. */
  const settingsPerPreset = ref<Record<string, SettingsBag>>({})
  const preference = makeFileBackedPreference({
    section: 'textInference',
    refs: { settingsPerPreset },
    legacyKey: STORAGE_KEY,
    legacySlim: true,
    readLate: loadSettingsForActivePreset,
  })
  /** The one map of an older version, for presets that have none yet. */
  const legacyToolEnablement = shallowRef<ToolEnablement>()
  const legacyToolField = captureLegacyFields(STORAGE_KEY, [TOOL_ENABLEMENT_KEY], true)
  /** Above 0 until the reactions to a load's own writes have run: those must not be saved back. */
  let loads = 0

  const settingsKey = computed(() => {
    const name = activePreset.value?.name
    return name === undefined ? '' : keyOf(name, presets.activeVariantName[name])
  })
  const boundSession = computed(() =>
    usesSessionSettings(activePreset.value) ? laterStores.sessionSettings : undefined,
  )

  function presetDefaults(): PresetDefaults {
    return {
      toolsOffByDefault: productMode.productMode === 'essentials',
      legacyToolEnablement: legacyToolEnablement.value,
    }
  }

  function loadSettingsForActivePreset(): void {
    if (!activePreset.value) return
    loads++
    try {
      load(activePreset.value)
    } finally {
      // After the writes: only then does the next tick come after the reactions to them.
      void nextTick(() => loads--)
    }
  }

  function load(preset: ChatPreset): void {
    const defaults = settingsPerPreset.value[settingsKey.value] ?? {}
    const session = boundSession.value
    const ofSession = session?.load(defaults, inference.value.embeddingBackend) ?? null
    const isPinned = ofSession !== null && session?.pinned() === true
    const saved = ofSession ?? defaults
    const cloud = useCloudMode()
    const own = cloud.providers.find(({ id }) => id === saved.cloudProviderId)
    // It goes with the session, and the chats keep theirs.
    cloud.sessionProviderId = session && (own?.id ?? cloud.usualProviderId)
    const loaded = settingsOfPreset({ preset, saved, isPinned }, copyOfLive(), world, presetDefaults())
    Object.assign(settings, loaded.settings)
    selectDevice(loaded.deviceId, loaded.isDeviceSaved)

    if (!session) return
    const { embeddingBackend } = inference.value
    if (!ofSession) session.save(sessionBag(), embeddingBackend)
    else if (isPinned) session.loaded(sessionBag(), embeddingBackend)
    else if (!own) session.save({ ...saved, cloudProviderId: cloud.sessionProviderId }, embeddingBackend)
  }

  /** The list of services may still show the device before the last choice, so that one counts. */
  function selectDevice(deviceId: string | undefined, isSaved: boolean): void {
    const service = backendToService[settings.backend]
    if (!service || deviceId === undefined) return
    const current = backends.lastSelectedDeviceIdPerBackend[service] ?? inference.value.device?.id
    if (!isSaved && deviceId === current) return
    backends
      .selectDevice(service, deviceId)
      .catch((error: unknown) => console.warn('The device could not be selected:', error))
  }

  function copyOfLive(): ChatSettings {
    return structuredClone(toRaw(settings))
  }

  /** Before models and services are known, what is stored of them stays. */
  function currentBag(): SettingsBag {
    const { device } = inference.value
    const { selectedModels, systemPrompt, ...others } = copyOfLive()
    const knowsDevices = !isLocalBackend(settings.backend) || serviceOf(settings.backend, world) !== undefined
    return {
      ...others,
      // A new version may bring a better one.
      systemPrompt: systemPrompt === systemPromptOf(activePreset.value) ? undefined : systemPrompt,
      ...(world.models.length > 0 && { selectedModels }),
      ...(knowsDevices && { selectedDeviceId: device?.id ?? null, selectedDeviceUuid: device?.uuid ?? null }),
    }
  }

  function sessionBag(): SettingsBag {
    return { ...currentBag(), cloudProviderId: useCloudMode().selectedProviderId }
  }

  /** Fields that other stores keep there stay. */
  function merge(key: string, values: SettingsBag): void {
    settingsPerPreset.value[key] = { ...settingsPerPreset.value[key], ...values }
  }

  function keysOf(name: string): string[] {
    return [name, ...Object.keys(settingsPerPreset.value).filter((key) => key.startsWith(`${name}:`))]
  }

  /** Into its variants' settings, too. */
  function mergeIntoPreset(name: string, values: SettingsBag): void {
    for (const key of keysOf(name)) merge(key, values)
  }

  function save(): void {
    const key = settingsKey.value
    if (loads > 0 || key === '') return
    const session = boundSession.value
    if (session) {
      session.save(sessionBag(), inference.value.embeddingBackend)
      return merge(key, withoutSessionOwnedKeys(currentBag()))
    }
    const { backend, zmbxToolsEnabled, mcpToolsEnabled, builtinToolEnablement, ...others } = currentBag()
    // One that isn't installed only stands in for the first that will be.
    const engine = serviceOf(settings.backend, world)?.isSetUp === false ? {} : { backend }
    // Before the product mode is chosen nobody knows how its presets start.
    const switches =
      productMode.productMode === null ? {} : { zmbxToolsEnabled, mcpToolsEnabled, builtinToolEnablement }
    merge(key, { ...others, ...engine, ...switches })
  }
  watch([settings, () => useCloudMode().selectedProviderId], save, { deep: true })

  /**
   * Preferred models and stored devices can only be found once there are any; and who switches the cloud off, or removes its
   * provider, means now.
   */
  watch(
    [() => world.models.length > 0, () => world.services.length > 0, () => world.isCloudOn, () => !world.cloudProvider],
    loadSettingsForActivePreset,
  )

  /** A question may come the moment after an engine was installed, when nothing else loads the settings. */
  watch(
    () => llmBackendTypes.filter((backend) => serviceOf(backend, world)?.isSetUp).join(),
    () => serviceOf(settings.backend, world)?.isSetUp === false && loadSettingsForActivePreset(),
  )

  watch([() => inference.value.device?.id, () => inference.value.device?.uuid], ([id, uuid], [idBefore]) => {
    const key = settingsKey.value
    // The first one that becomes known is nobody's choice.
    if (loads > 0 || key === '' || id === undefined || idBefore === undefined) return
    const session = boundSession.value
    if (session) session.save(sessionBag(), inference.value.embeddingBackend)
    else merge(key, { selectedDeviceId: id, selectedDeviceUuid: uuid ?? null })
  })

  function resetActivePresetSettings(): void {
    if (!activePreset.value) return
    settingsPerPreset.value[settingsKey.value] = {}
    loadSettingsForActivePreset()
  }

  /** With those of its variants, whether it is active or not. */
  function resetSettingsOfPreset(name: string): void {
    for (const key of keysOf(name)) settingsPerPreset.value[key] = {}
    if (activePreset.value?.name === name) loadSettingsForActivePreset()
  }

  function migrateRenamedPresetSettings(): void {
    settingsPerPreset.value = renamePresetKeys(settingsPerPreset.value)
  }

  function migrateGlobalToolEnablement(legacyText: string | null): void {
    const legacy = readLegacyToolEnablement(legacyText)
    if (!legacy) return
    legacyToolEnablement.value = legacy
    settingsPerPreset.value = seedToolEnablementPerPreset(settingsPerPreset.value, legacy)
  }

  async function init(): Promise<void> {
    await preference.init()
    migrateRenamedPresetSettings()
    migrateGlobalToolEnablement(preference.legacyRaw)
    legacyToolField.forget()
    // The catalogue may have been there first, and its preset then found nothing stored.
    loadSettingsForActivePreset()
  }

  /** Of a preset that needn't be active; any variant's when there are none under its own name. */
  function findSettingsForPreset(name: string): SettingsBag | undefined {
    const bags = settingsPerPreset.value
    return bags[name] ?? bags[Object.keys(bags).find((key) => key.startsWith(`${name}:`)) ?? '']
  }

  /** What the preset would make live, without making it live. */
  function settingsForPreset(
    name: string,
    variant: string | null,
  ): { preset: ChatPreset; settings: ChatSettings } | undefined {
    const base = presets.presets.find((preset) => preset.type === 'chat' && preset.name === name)
    const chosen = base?.variants?.some((item) => item.name === variant) ? variant : base && getFirstVariantName(base)
    const preset = presets.resolvePresetVariant(name, chosen ?? undefined)
    if (preset?.type !== 'chat') return undefined
    const saved = settingsPerPreset.value[keyOf(name, chosen)] ?? {}
    const source = { preset, saved }
    return { preset, settings: settingsOfPreset(source, copyOfLive(), world.ofChats(), presetDefaults()).settings }
  }

  /** What a session that isn't open would run on. */
  function inferenceForSettings(presetName: string, sessionSettings: AgentSessionSettings): StoredSessionInference {
    const base = findSettingsForPreset(presetName) ?? {}
    const bag = sessionSettingsToBag(sessionSettings, base, inference.value.embeddingBackend)
    const { providers, usualProviderId } = useCloudMode()
    const provider = providers.find(({ id }) => id === (bag.cloudProviderId ?? usualProviderId))
    const preset = presets.presets.find((item): item is ChatPreset => item.type === 'chat' && item.name === presetName)
    const defaults = { toolsOffByDefault: false, legacyToolEnablement: legacyToolEnablement.value }
    return inferStoredSession(bag, preset, world.withProvider(provider), defaults)
  }

  /** What can be served now: a sent session is checked against it. */
  const settingsAvailability = computed(() => {
    const nameAndType = ({ name, type }: { name: string; type: string }) => ({ name, type })
    const locals: LocalLlmBackend[] = ['llamaCPP', 'karvex']
    return {
      models: world.models.map(nameAndType),
      embeddingModels: world.embeddingModels.map(nameAndType),
      services: locals.flatMap((backend) => {
        const service = serviceOf(backend, world)
        return service ? [{ backend, isSetUp: service.isSetUp, devices: service.devices }] : []
      }),
      cloudEnabled: world.isCloudOn,
      cloudProviders: useCloudMode().providers.map(({ id, models }) => ({ id, models })),
      embeddingBackend: inference.value.embeddingBackend,
    }
  })

  return {
    /** What the store offers. */
    members: {
      settingsPerPreset,
      loadSettingsForActivePreset,
      resetActivePresetSettings,
      resetSettingsOfPreset,
      migrateRenamedPresetSettings,
      migrateGlobalToolEnablement,
      settingsAvailability,
      inferenceForSettings,
      /** What the open session would run on now. */
      liveSessionInference: () => sessionInference(copyOfLive(), activePreset.value, world),
      sessionSettingsPinned: computed(() => boundSession.value?.pinned() === true),
    },
    init,
    isLoading: () => loads > 0,
    findSettingsForPreset,
    settingsForPreset,
    mergeIntoPreset,
  }
}

function keyOf(presetName: string, variant: string | null | undefined): string {
  return variant ? `${presetName}:${variant}` : presetName
}
