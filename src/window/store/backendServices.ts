/**
 * The window's one picture of the backend services, and its only way to act on them. The main process decides every state;
 * this mirrors what it publishes and folds in the few answers that arrive before their event.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { informationOf } from '../../common/lib/backends.ts'
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  ReadinessOptions,
} from '../../common/types/services.ts'
import { demandSuccess } from '../lib/answers.ts'
import { connectKernelEventStream } from '../lib/kernel/kernelEventStream.ts'
import { invalidateBackendAuthToken } from '../lib/loopbackFetch.ts'
import { readLocalSettings } from '../lib/openingReads.ts'
import { laterStores } from '../parts/laterStores.ts'
import { setUpInstallations } from './backends/installations.ts'
import { setUpLaunchSettings } from './backends/launchSettings.ts'
import { speechServers } from './backends/speechServers.ts'
import { useOpenChats } from './chat/openChats.ts'

export { allBackendServiceNames } from '../../common/lib/backends.ts'
export type { BackendServiceName }

/** They keep their device until they are started again. */
const SPEECH_ENGINES: BackendServiceName[] = ['qwen3-tts-backend', 'whisper-backend']

export const useBackendServices = defineStore('backendServices', () => {
  /** At most one entry a service; an entry is replaced whole, and every change installs a new list. */
  const info = shallowRef<ApiServiceInformation[]>([])
  const serviceInfoUpdateReceived = computed(() => info.value.length > 0)
  /** Which backend the last local text or image run used. */
  const lastUsedBackend = ref<BackendServiceName | null>(null)
  /** Switched off by the user in set-up, which writes the setting itself. */
  const userDisabledBackends = ref<BackendServiceName[]>([])
  const launch = setUpLaunchSettings(info)
  const installations = setUpInstallations({
    info,
    stopService,
    pushInstallationSettings: launch.pushInstallationSettings,
  })

  /** Services that the incoming list lacks stay: an early snapshot holds only those that have reported. */
  function applyServiceSnapshot(services: ApiServiceInformation[]): void {
    if (services.length === 0) return
    const names = new Set(services.map(({ serviceName }) => serviceName))
    info.value = [...services, ...info.value.filter(({ serviceName }) => !names.has(serviceName))]
    info.value.forEach(launch.applyInstalledVersion)
  }

  function applyServiceUpdate(service: ApiServiceInformation): void {
    const isListed = info.value.some(({ serviceName }) => serviceName === service.serviceName)
    info.value = isListed
      ? info.value.map((held) => (held.serviceName === service.serviceName ? service : held))
      : [...info.value, service]
    launch.applyInstalledVersion(service)
  }

  /** Absent until the main process has listed it. */
  function find<Name extends BackendServiceName>(name: Name | undefined) {
    return informationOf(info.value, name)
  }

  /** The partner's drive is there, and llama.cpp is installed and chosen in the build for it. */
  const isTrevaneBuildUsable = computed(
    () =>
      launch.members.trevaneSsdDetected.value &&
      launch.members.llamaCppBuildVariant.value === 'ssd-offload' &&
      find('llamacpp-backend')?.llamaCppTrevaneArtifactReady === true,
  )

  /** This version of the application can install it. Nothing is ruled out before the main process has listed its services. */
  function isOffered(name: BackendServiceName): boolean {
    return info.value.length === 0 || find(name) !== undefined
  }

  /** Callers read the list right after a start; the event with the full record comes a moment later. */
  function applyStatus(serviceName: BackendServiceName, status: BackendStatus): BackendStatus {
    info.value = info.value.map((held) => (held.serviceName === serviceName ? { ...held, status } : held))
    return status
  }

  async function hydrateFromMain(): Promise<void> {
    try {
      applyServiceSnapshot(await hostApi.getServices())
    } catch (error) {
      console.warn('Failed to refresh service info from main', error)
    }
  }

  async function startService(serviceName: BackendServiceName): Promise<BackendStatus> {
    await launch.pushLaunchSettings(serviceName)
    invalidateBackendAuthToken(serviceName)
    return applyStatus(serviceName, await hostApi.startService(serviceName))
  }

  async function stopService(serviceName: BackendServiceName): Promise<BackendStatus> {
    return applyStatus(serviceName, await hostApi.stopService(serviceName))
  }

  /** A running service keeps its old device until it is started again. */
  async function selectDevice(serviceName: BackendServiceName, deviceId: string): Promise<void> {
    launch.members.lastSelectedDeviceIdPerBackend.value[serviceName] = deviceId
    await hostApi.selectDevice(serviceName, deviceId)
  }

  /** The same with effect at once: a running service is started anew on it, one at rest stays at rest. */
  async function switchDevice(serviceName: BackendServiceName, deviceId: string): Promise<void> {
    const isInUse = find(serviceName)?.devices.some(({ id, selected }) => selected && id === deviceId)
    await selectDevice(serviceName, deviceId)
    // The next question or picture moves them. To stop them now would cut off what they are making.
    const isAgentAtWork = Object.values(laterStores.agentMode?.sessionTurns ?? {}).some(Boolean)
    const isAtWork = useOpenChats().isAnswering() || isAgentAtWork || laterStores.artifactRuns?.isAtWork
    const isLeftAlone = isAtWork && !SPEECH_ENGINES.includes(serviceName)
    if (isInUse || isLeftAlone || find(serviceName)?.status !== 'running') return
    await stopService(serviceName)
    await startService(serviceName)
  }

  async function ensureBackendReadiness(
    serviceName: BackendServiceName,
    llmModelName: string,
    embeddingModelName?: string,
    contextSize?: number,
    modelArgs?: string,
    skipGpuAdmission?: boolean,
    options?: ReadinessOptions,
  ): Promise<void> {
    const answer = await hostApi.ensureBackendReadiness(
      serviceName,
      llmModelName,
      embeddingModelName,
      contextSize,
      modelArgs,
      skipGpuAdmission,
      options,
    )
    const { service } = demandSuccess(answer, 'Failed to ensure backend readiness')
    if (service) applyServiceUpdate(service)
  }

  async function ensureEmbeddingServerReady(
    serviceName: BackendServiceName,
    embeddingModelName: string,
  ): Promise<void> {
    const answer = await hostApi.ensureEmbeddingServerReady(serviceName, embeddingModelName)
    demandSuccess(answer, 'Failed to ensure embedding server ready')
  }

  /** Frees what the previous backend still holds, before another one starts to work. Never fails its caller. */
  async function resetLastUsedInferenceBackend(current: BackendServiceName): Promise<void> {
    const previous = lastUsedBackend.value
    if (previous === null || previous === current) return
    // To stop it would stop its installation.
    if (find(previous)?.status === 'installing') return
    try {
      console.info(`unused service ${previous} now in state ${await stopService(previous)}`)
      console.info(`service ${previous} now in state ${await startService(previous)}`)
    } catch (error) {
      console.warn(`Could not reset last used inference backend ${previous} due to ${String(error)}`)
    }
  }

  async function connect(): Promise<void> {
    const stream = connectKernelEventStream(
      (event) => {
        if (event.type === 'service') applyServiceUpdate(event.info)
      },
      ({ state }) => applyServiceSnapshot(state.services),
    )
    try {
      await stream.ready
    } catch (error) {
      console.warn('kernel snapshot unavailable; waiting on stream events instead', error)
      await hydrateFromMain()
    }
  }

  async function readDisabledBackends(): Promise<void> {
    try {
      userDisabledBackends.value = (await readLocalSettings()).disabledBackends
    } catch (error) {
      console.warn('The switched-off components could not be read:', error)
    }
  }

  launch.readFromMain()
  void readDisabledBackends()
  void connect()

  return {
    info,
    serviceInfoUpdateReceived,
    lastUsedBackend,
    userDisabledBackends,
    ...launch.members,
    ...speechServers,
    ...installations,
    find,
    isTrevaneBuildUsable,
    isOffered,
    hydrateFromMain,
    startService,
    stopService,
    selectDevice,
    switchDevice,
    detectDevices: (serviceName: BackendServiceName) => hostApi.detectDevices(serviceName),
    selectSttDevice: (serviceName: BackendServiceName, deviceId: string) =>
      hostApi.selectSttDevice(serviceName, deviceId),
    ensureBackendReadiness,
    ensureEmbeddingServerReady,
    resetLastUsedInferenceBackend,
    updateLastUsedBackend: (current: BackendServiceName) => void (lastUsedBackend.value = current),
    setUserDisabledBackends: (names: BackendServiceName[]) => void (userDisabledBackends.value = [...names]),
  }
})
