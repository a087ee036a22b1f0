/**
 * Set-up: whether the window opens on it or on the workbench, what the user has chosen there and not committed yet, which of
 * its pages shows, and the one full way out. Its parts stand beside this file.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isOnDemandBackend } from '../../../common/lib/backends.ts'
import type { BackendServiceName, ErrorDetails } from '../../../common/types/services.ts'
import type { ProductMode } from '../../../common/types/settings.ts'
import { openDialogs } from '../../lib/page/openDialogs.ts'
import { t } from '../../lib/texts.ts'
import { until } from '../../lib/whenever.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { allBackendServiceNames, useBackendServices } from '../backendServices.ts'
import { useConversations } from '../chat/conversations.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useErrors } from '../errors.ts'
import { useGlobalSetup } from '../globalSetup.ts'
import { useProductMode } from '../productMode.ts'
import { updateLocalSettingsReported } from '../settings/updateLocalSettings.ts'
import { isSettingsLocked } from '../sharedUse/lock.ts'
import { toast } from '../toast.ts'
import { backendRows, FAILED, isWantedAndFailed, rowsNeedingInstall, type SetupWorld } from './componentRows.ts'
import { preferredDeviceKey, setUpDefaultDevice } from './defaultDevice.ts'
import { followProductMode } from './followProductMode.ts'
import { setUpInstalling } from './installing.ts'
import { setUpInstallSelection } from './installSelection.ts'
import { trevaneNimbrelRow } from './partnerRow.ts'
import { setUpSharedUseDraft } from './sharedUseDraft.ts'

const RETRY_MS = 1000

export type WizardPage = 'main' | 'homeAgentSetup' | 'cloudModeSetup' | 'demoModeSetup'

/** Speech takes gigabytes, and whoever is here for the first time wants an answer. */
const place = ({ serviceName }: { serviceName: string }) => Number(isOnDemandBackend(serviceName))

export const useSetupWizard = defineStore('setupWizard', () => {
  const backends = useBackendServices()
  const product = useProductMode()
  const setup = useGlobalSetup()
  const pendingProductMode = ref<ProductMode | null>(null)
  const wizardPage = ref<WizardPage>('main')
  /** Right after its installation, or from a gear menu. */
  const homeAgentSetupOrigin = ref<'install' | 'edit'>('install')
  const selection = setUpInstallSelection(pendingProductMode)
  const device = setUpDefaultDevice()
  const installing = setUpInstalling()
  const { saveDemoModeDraft, ...sharedUse } = setUpSharedUseDraft(wizardPage)

  /* What the main page shows */

  const world = computed((): SetupWorld => ({
    services: backends.info,
    storedMode: product.productMode,
    pendingMode: pendingProductMode.value,
    installSelection: selection.installSelection.value,
    buildVariant: backends.llamaCppBuildVariant,
    trevaneSsdDetected: backends.trevaneSsdDetected,
    versions: backends.versionState,
    activities: installing.wizardActivity.value,
    progress: backends.latestSetupProgress,
    errorDetailsOf: backends.getServiceErrorDetails,
  }))
  const rows = computed(() => backendRows(world.value))
  const missing = computed(() => rowsNeedingInstall(rows.value, world.value))
  /** Between two components of one commit no row is busy. */
  const isCommitting = ref(false)
  const isBusy = computed(() => isCommitting.value || rows.value.some(({ isInstalling }) => isInstalling))
  const canClose = computed(() =>
    rows.value.every((row) => !row.availableInCurrentMode || !row.isRequired || row.status === 'running'),
  )
  const primaryLabel = computed(() => {
    if (isBusy.value) return t('SETUP_PRIMARY_INSTALLING')
    return t(missing.value.length > 0 ? 'SETUP_PRIMARY_INSTALL' : 'COM_CONTINUE')
  })

  const errorModalServiceName = ref<BackendServiceName | null>(null)
  const errorModalDetails = shallowRef<ErrorDetails | null>(null)

  function showErrorModal(name: BackendServiceName | null): void {
    errorModalServiceName.value = name
    errorModalDetails.value = name && backends.getServiceErrorDetails(name)
  }

  /* The way in */

  /** Until set-up is left for the first time. */
  let isFirstRun = false
  let retry: ReturnType<typeof setTimeout> | undefined
  let stopWaiting = () => {}

  /** Until the required service has looked at itself, its record says nothing about it. */
  const isSettled = () => (backends.find('ai-backend')?.status ?? 'uninitializedStatus') !== 'uninitializedStatus'

  /** Decides what the window opens on. */
  async function initialize(): Promise<void> {
    endWait()
    if (!isSettled()) await backends.hydrateFromMain()
    if (!isSettled()) {
      setup.loadingState = 'verifyBackend'
      return waitForService()
    }
    try {
      // Side by side, since the window waits for them.
      const [readiness] = await Promise.all([
        product.ensureReady(),
        setup.initSetup(),
        selection.restoreDisabledBackends(),
      ])
      const isReady = readiness === 'ready'
      const hasFailed = backends.info.some(({ status }) => FAILED.includes(status))
      const lacksRequired = backends.info.some(
        ({ isRequired, isSetUp, status }) => isRequired && (!isSetUp || FAILED.includes(status)),
      )
      // A locked station has no set-up for its visitors: what has failed is only started again. And without the required
      // service set-up can't be left: on a disk where nothing can be installed any more it would keep the chats away for good.
      const isSpared = isLocked || (lacksRequired && hasChats())
      if (isReady && (isSpared || !(hasFailed || lacksRequired))) {
        if (lacksRequired && !isLocked) tellWhatIsMissing()
        pendingProductMode.value = product.productMode
        selection.seedInstallSelection()
        startWork()
      } else {
        isFirstRun = !hasChats()
        await backends.refreshTrevaneSsdDetection()
        await show()
      }
    } catch (failure) {
      setup.errorMessage = extractMessage(failure)
      setup.loadingState = 'failed'
      useErrors().report(failure, {
        code: 'setup/initialize-failed',
        category: 'setup',
        severity: 'fatal',
        surface: 'silent',
        userMessage: t('SETUP_APP_START_FAILED'),
      })
    }
  }

  /** The service tells when it is ready; it is asked as well, should that get lost. */
  function waitForService(): void {
    const again = () =>
      void initialize().catch((failure: unknown) => useErrors().report(failure, { surface: 'silent' }))
    retry = setTimeout(again, RETRY_MS)
    stopWaiting = watch(isSettled, again)
  }

  function endWait(): void {
    clearTimeout(retry)
    stopWaiting()
  }

  /**
   * The system may have ended it for its memory. There is nothing to repair then, and this page can be left only while it
   * runs. One that could not start tells why, and waits for its repair.
   */
  function resumeRequiredService(): void {
    const service = backends.find('ai-backend')
    if (service?.status !== 'failed' || !service.isSetUp || service.errorDetails) return
    backends.startService('ai-backend').catch((failure) => console.warn(`ai-backend does not start again: ${failure}`))
  }

  /** The main page with fresh choices. */
  async function show(): Promise<void> {
    resumeRequiredService()
    await proposeMode()
    await device.initPendingPreferredDevice()
    device.overrideExistingDeviceSelection.value = false
    selection.seedInstallSelection()
    setup.loadingState = 'setupWizard'
  }

  async function proposeMode(): Promise<void> {
    if (!product.hardwareRecommendation) await product.detectRecommendation()
    pendingProductMode.value = product.productMode ?? product.hardwareRecommendation?.recommendedMode ?? null
  }

  function hasChats(): boolean {
    return Object.values(useConversations().conversationList).some(({ length }) => length > 0)
  }

  function tellWhatIsMissing(): void {
    const name = t('SETUP_ROW_CORE_SERVICES')
    toast.warning(t('SETUP_MISSING_AT_START', { name, setup: t('SETUP_WIZARD_TITLE') }))
  }

  /** Fixed for the window's life. */
  const isLocked = isSettingsLocked()

  async function openWizard(): Promise<void> {
    if (isLocked) return
    await selection.restoreDisabledBackends()
    await backends.refreshTrevaneSsdDetection()
    sharedUse.demoModeDraft.value = null
    wizardPage.value = 'main'
    await show()
  }

  /** By way of its installation, where it is missing: that leads on to its page. */
  async function openHomeAgentSetup(): Promise<void> {
    if (isLocked) return
    if (!backends.find('home-agent-backend')?.isSetUp) {
      await openWizard()
      return selection.toggleBackend('home-agent-backend', true)
    }
    await proposeMode()
    selection.seedInstallSelection()
    homeAgentSetupOrigin.value = 'edit'
    wizardPage.value = 'homeAgentSetup'
    setup.loadingState = 'setupWizard'
  }

  async function openCloudModeSetup(): Promise<void> {
    if (!useCloudMode().isFeatureEnabled) return
    wizardPage.value = 'cloudModeSetup'
    setup.loadingState = 'setupWizard'
  }

  /* The ways out */

  /** To the workbench, with everything running that is wanted. Saves nothing. */
  async function dismiss(): Promise<void> {
    sharedUse.demoModeDraft.value = null
    await setup.initSetup()
    startWork()
  }

  function startWork(): void {
    setup.loadingState = 'running'
    for (const name of allBackendServiceNames) {
      const service = backends.find(name)
      const isWanted = service?.isRequired || selection.installSelection.value.has(name)
      if (!service?.isSetUp || !isWanted || service.status === 'running' || isOnDemandBackend(name)) continue
      backends
        .startService(name)
        .catch((failure: unknown) =>
          useErrors().report(failure, { code: 'setup/start-failed', category: 'backend', surface: 'silent' }),
        )
    }
    void laterStores.speechSetup?.initialize()
  }

  /** Also the shortest road to an answer needs the required service, which the main page installs. */
  async function finishCloudModeSetup(): Promise<void> {
    if (canClose.value) await closeWizard()
    else wizardPage.value = 'main'
  }

  async function closeWizard(): Promise<void> {
    if (!(await saveDemoModeDraft())) return
    await dismiss()
    wizardPage.value = 'main'
    await followProductMode(isFirstRun)
    isFirstRun = false
  }

  /** Saves what was chosen, installs what is missing, and leads on. */
  async function commitAndInstall(): Promise<void> {
    const mode = pendingProductMode.value
    if (!mode || isCommitting.value) return
    isCommitting.value = true
    try {
      if (!(await commit(mode))) return
    } finally {
      isCommitting.value = false
    }
    await until(() => openDialogs.value === 0)
    const leadsToChannels = await needsChannel()
    // Whoever has turned to another page meanwhile leads on from there, with what was typed.
    if (wizardPage.value !== 'main') return
    if (leadsToChannels) {
      await followProductMode(isFirstRun)
      homeAgentSetupOrigin.value = 'install'
      wizardPage.value = 'homeAgentSetup'
    } else await closeWizard()
  }

  /** Answers false when the user has something left to do on the main page. */
  async function commit(mode: ProductMode): Promise<boolean> {
    const preferredDevice = device.pendingPreferredDevice.value
    // Each backend picks its device by this after its installation.
    if (preferredDevice) {
      await updateLocalSettingsReported({ preferredDevice: { ...preferredDevice } })
      if (device.overrideExistingDeviceSelection.value) await device.overwritePresetDeviceSelections(preferredDevice)
    }
    // Taken before the mode changes: afterwards nobody sees any more that ComfyUI needs its other build.
    const wanted = missing.value.toSorted((one, other) => place(one) - place(other))
    if (mode !== product.productMode) await product.selectMode(mode)
    let isAllDone = true
    for (const { serviceName, status, isRequired } of wanted) {
      // It may have been switched off while others were installed.
      if (!isRequired && !selection.installSelection.value.has(serviceName)) continue
      const install = FAILED.includes(status) ? installing.repairBackend : installing.installBackend
      isAllDone = (await install(serviceName)) && isAllDone
    }
    // What was chosen while this went on waits for a commit of its own, unless the wizard was closed over it.
    const hasNewChoices =
      setup.loadingState === 'setupWizard' &&
      (pendingProductMode.value !== mode ||
        preferredDeviceKey(device.pendingPreferredDevice.value) !== preferredDeviceKey(preferredDevice) ||
        missing.value.some(({ serviceName }) => !wanted.some((row) => row.serviceName === serviceName)))
    return isAllDone && !hasNewChoices && !(wanted.length > 0 && rows.value.some(isWantedAndFailed(world.value)))
  }

  /** The Home Agent is there, and nobody could reach it. */
  async function needsChannel(): Promise<boolean> {
    const isSetUp = backends.find('home-agent-backend')?.isSetUp === true
    if (!isSetUp || selection.disabledBackends.value.has('home-agent-backend')) return false
    const homeAgent = await whenThere('homeAgent').catch(() => undefined)
    return homeAgent !== undefined && !Object.values(homeAgent.channelPrefs).some(({ verified }) => verified)
  }

  return {
    pendingProductMode,
    wizardPage,
    homeAgentSetupOrigin,
    ...selection,
    ...device,
    ...installing,
    ...sharedUse,
    backendRows: rows,
    trevaneNimbrelRow: computed(() => trevaneNimbrelRow(world.value)),
    rowsNeedingInstall: missing,
    isBusy,
    primaryLabel,
    canClose,
    canRunPrimary: computed(() => !isBusy.value && pendingProductMode.value !== null),
    errorModalOpen: computed(() => errorModalServiceName.value !== null),
    errorModalServiceName,
    errorModalDetails,
    showErrorModal,
    closeErrorModal: () => showErrorModal(null),
    initialize,
    openWizard,
    openHomeAgentSetup,
    openCloudModeSetup,
    dismiss,
    closeWizard,
    finishHomeAgentSetup: closeWizard,
    finishCloudModeSetup,
    commitAndInstall,
  }
})
