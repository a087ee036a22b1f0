/**
 * How each backend is launched: the user's flags, the llama.cpp build and the versions to install. The machine settings
 * keep them; the device map among them belongs to the main process and is never written from here. Part of the backend
 * services store.
 */
import { computed, reactive, ref, watch, type Ref } from 'vue'
import { allBackendServiceNames, informationOf, perBackend } from '../../../common/lib/backends.ts'
import type {
  ApiServiceInformation,
  BackendLaunchSettings,
  BackendServiceName,
  BackendVersionWire,
  LegacyLaunchSettings,
  LlamaCppBuildVariant,
  ServiceSettings,
} from '../../../common/types/services.ts'
import { isWindows } from '../../lib/isWindows.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { makeFileBackedPreference, type FileBackedPreferencesApi } from '../preferences/fileBackedPreference.ts'

export type BackendVersion = BackendVersionWire

export interface VersionState {
  /** The version that the service reports. */
  installed?: BackendVersion
  /** What this release of the application installs. */
  target?: BackendVersion
  /** The user's pick. */
  uiOverride?: BackendVersion
}

const SECTION = 'backendServices'
const DEFAULTS: Omit<BackendLaunchSettings, 'lastSelectedDevicePerBackend'> = {
  versionOverrides: {},
  comfyUiParameters: null,
  llamaCppParameters: null,
  llamaCppBuildVariant: 'standard',
  llamaCppOffloadDrive: null,
  karvexKvCacheU4: false,
}

export function setUpLaunchSettings(info: Ref<ApiServiceInformation[]>) {
  const versionState = reactive(perBackend<VersionState>(() => ({})))
  const versionOverrides = ref<BackendLaunchSettings['versionOverrides']>({})
  const comfyUiParameters = ref<string | null>(null)
  const llamaCppParameters = ref<string | null>(null)
  const llamaCppBuildVariant = ref<LlamaCppBuildVariant>('standard')
  const llamaCppOffloadDrive = ref<string | null>(null)
  const karvexKvCacheU4 = ref(false)
  const lastSelectedDeviceIdPerBackend = ref(perBackend<string | null>(() => null))

  const comfyUiDefaultParameters = ref('')
  const llamaCppDefaultParameters = ref('')
  const trevaneSsdDetected = ref(false)
  /** Until it has been looked for, what needs the drive only seems to be impossible. */
  const isTrevaneSsdKnown = ref(false)

  const effectiveComfyUiParameters = computed(() => comfyUiParameters.value ?? comfyUiDefaultParameters.value)
  const offloadDefaultParameters = computed(() => offloadParameters(info.value))
  const effectiveLlamaCppParameters = computed(() => {
    if (llamaCppParameters.value !== null) return llamaCppParameters.value
    return llamaCppBuildVariant.value === 'ssd-offload'
      ? offloadDefaultParameters.value
      : llamaCppDefaultParameters.value
  })
  const effectiveKsrvKvCachePrecision = computed(() => (karvexKvCacheU4.value ? 'u4' : ''))

  const settingsFile = makeSettingsFile()
  const preference = makeFileBackedPreference({
    section: SECTION,
    refs: {
      versionOverrides,
      comfyUiParameters,
      llamaCppParameters,
      llamaCppBuildVariant,
      llamaCppOffloadDrive,
      karvexKvCacheU4,
      lastSelectedDeviceIdPerBackend,
    },
    legacyKey: SECTION,
    alwaysMigrateLegacy: true,
    toFile: withoutDevices,
    api: settingsFile.api,
    errorScope: 'backend-launch-settings',
  })

  /** Before the window mounts, once. */
  async function init(): Promise<void> {
    await preference.init()
    lastSelectedDeviceIdPerBackend.value = settingsFile.devices() ?? lastSelectedDeviceIdPerBackend.value
    showPicks()
    void refreshTrevaneSsdDetection()
  }

  function showPicks(): void {
    for (const name of allBackendServiceNames) versionState[name].uiOverride ??= versionOverrides.value[name]
  }

  /** The partner's llama.cpp build needs the partner's drive: without it the regular build takes its place. */
  async function refreshTrevaneSsdDetection(): Promise<void> {
    trevaneSsdDetected.value = await hostApi.detectTrevaneSsd().then(
      ({ detected }) => detected,
      () => false,
    )
    isTrevaneSsdKnown.value = true
    if (!trevaneSsdDetected.value && llamaCppBuildVariant.value === 'ssd-offload')
      llamaCppBuildVariant.value = 'standard'
  }

  async function updateServiceSettings(settings: ServiceSettings): Promise<void> {
    await hostApi.updateServiceSettings(settings)
  }

  /** Hands a service what it is to be launched with. */
  async function pushLaunchSettings(serviceName: BackendServiceName): Promise<void> {
    if (serviceName === 'llamacpp-backend') await refreshTrevaneSsdDetection()
    const settings = launchSettingsOf(serviceName)
    if (settings) await updateServiceSettings({ serviceName, ...settings })
  }

  /** Without a version that somebody asks for, the user's pick counts, then what is installed, then what this release pins. */
  async function pushInstallationSettings(serviceName: BackendServiceName, version?: BackendVersion): Promise<void> {
    if (serviceName === 'llamacpp-backend') await refreshTrevaneSsdDetection()
    const { uiOverride, installed, target } = versionState[serviceName]
    const wanted = version ?? uiOverride ?? installed ?? target
    await updateServiceSettings({
      serviceName,
      ...launchSettingsOf(serviceName),
      // Whoever installs before the pin is known would get a much older version.
      ...(wanted ?? (await hostApi.resolveBackendVersion(serviceName).catch(() => undefined))),
    })
  }

  function launchSettingsOf(serviceName: BackendServiceName): Omit<ServiceSettings, 'serviceName'> | undefined {
    if (serviceName === 'comfyui-backend') return { comfyUiParameters: effectiveComfyUiParameters.value }
    if (serviceName === 'karvex-backend') return { ksrvKvCachePrecision: effectiveKsrvKvCachePrecision.value }
    if (serviceName !== 'llamacpp-backend') return undefined
    return { llamaCppParameters: effectiveLlamaCppParameters.value, llamaCppBuildVariant: llamaCppBuildVariant.value }
  }

  function applyInstalledVersion(service: ApiServiceInformation): void {
    const versions = versionState[service.serviceName]
    if (!versions) return
    if (
      service.serviceName === 'llamacpp-backend' &&
      (service.llamaCppStandardInstalledVersion || service.llamaCppTrevaneInstalledVersion)
    ) {
      const offload = llamaCppBuildVariant.value === 'ssd-offload'
      versions.installed = offload ? service.llamaCppTrevaneInstalledVersion : service.llamaCppStandardInstalledVersion
    } else if (service.installedVersion || !service.isSetUp) {
      versions.installed = service.installedVersion
    }
  }

  watch(llamaCppBuildVariant, () => {
    const llamaCpp = info.value.find(({ serviceName }) => serviceName === 'llamacpp-backend')
    if (llamaCpp) applyInstalledVersion(llamaCpp)
  })
  watch(
    () => perBackend((name) => versionState[name].uiOverride),
    (picks) => {
      versionOverrides.value = Object.fromEntries(
        Object.entries(picks).flatMap(([name, pick]) => (pick ? [[name, pick]] : [])),
      )
    },
  )
  // After a failed read the picks come with the first write.
  watch(versionOverrides, showPicks)
  // Set-up switches the build without starting the service, and whether llama.cpp is installed depends on the build.
  watch(
    [llamaCppBuildVariant, llamaCppOffloadDrive, llamaCppParameters],
    () => pushQuietly('llamacpp-backend', 'Llama.cpp'),
    { flush: 'post' },
  )
  watch(karvexKvCacheU4, () => pushQuietly('karvex-backend', 'Karvex'), { flush: 'post' })

  /** The next start or installation pushes them again. */
  function pushQuietly(serviceName: BackendServiceName, label: string): void {
    updateServiceSettings({ serviceName, ...launchSettingsOf(serviceName) }).catch((error: unknown) =>
      console.error(`Failed to sync ${label} settings to main process:`, error),
    )
  }

  /** Each answer lands when it comes; none is needed before the window shows. */
  function readFromMain(): void {
    const quietly = (reading: Promise<void>) =>
      void reading.catch((error: unknown) => console.warn('A launch setting could not be read:', error))
    quietly(hostApi.getComfyUiDefaultParameters().then((text) => void (comfyUiDefaultParameters.value = text)))
    quietly(hostApi.getLlamaCppDefaultParameters().then((text) => void (llamaCppDefaultParameters.value = text)))
    for (const name of allBackendServiceNames) {
      quietly(hostApi.resolveBackendVersion(name).then((version) => void (versionState[name].target = version)))
    }
    void refreshTrevaneSsdDetection()
  }

  return {
    /** What the store offers. */
    members: {
      versionState,
      versionOverrides,
      comfyUiParameters,
      comfyUiDefaultParameters,
      effectiveComfyUiParameters,
      llamaCppParameters,
      llamaCppDefaultParameters,
      offloadDefaultParameters,
      effectiveLlamaCppParameters,
      llamaCppBuildVariant,
      llamaCppOffloadDrive,
      karvexKvCacheU4,
      trevaneSsdDetected,
      isTrevaneSsdKnown,
      lastSelectedDeviceIdPerBackend,
      init,
      refreshTrevaneSsdDetection,
      updateServiceSettings,
    },
    pushLaunchSettings,
    pushInstallationSettings,
    applyInstalledVersion,
    readFromMain,
  }
}

/** The settings channels in place of the preferences file. An ephemeral Shared Use run leaves the machine settings alone. */
function makeSettingsFile(): {
  api: FileBackedPreferencesApi
  devices(): Record<BackendServiceName, string | null> | null
} {
  let devices: Record<BackendServiceName, string | null> | null = null
  return {
    devices: () => devices,
    api: {
      async read() {
        const { lastSelectedDevicePerBackend, ...launch } = await hostApi.getBackendLaunchSettings()
        devices = perBackend((name) => lastSelectedDevicePerBackend[name] ?? null)
        return { success: true, sections: { [SECTION]: { ...launch, lastSelectedDeviceIdPerBackend: devices } } }
      },
      migrate: async (_section, payload) =>
        isDemoModeActive() ? { success: true } : hostApi.migrateBackendLaunchSettings(payload),
      async write(_section, value) {
        if (isDemoModeActive()) return { success: true }
        const launch = value as LegacyLaunchSettings
        // Without a successful read the untouched fields hold defaults, which must not replace what the file has.
        return hostApi.updateLocalSettings(devices ? launch : changedFields(launch))
      },
    },
  }
}

function changedFields(launch: LegacyLaunchSettings): LegacyLaunchSettings {
  const defaults = new Map<string, unknown>(Object.entries(DEFAULTS))
  return Object.fromEntries(
    Object.entries(launch).filter(([name, value]) => JSON.stringify(value) !== JSON.stringify(defaults.get(name))),
  )
}

function withoutDevices(section: Record<string, unknown>): Record<string, unknown> {
  const { lastSelectedDeviceIdPerBackend: _, ...launch } = section
  return launch
}

/** The partner's build reads its flags from a file beside its folder unless the service names another place. */
function offloadParameters(info: ApiServiceInformation[]): string {
  const path = informationOf(info, 'llamacpp-backend')?.llamaCppSsdOffloadConfigPath
  return `--config-file ${path || (isWindows() ? '..\\nimbrel_config.json' : '../nimbrel_config.json')}`
}
