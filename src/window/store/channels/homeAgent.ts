/**
 * The channels through which the user reaches this computer from a phone: their credentials, kept in memory alone, whether each
 * is tested and wanted, and the one place from which they are asked for messages. What happens with a message lies in the files
 * beside this one.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { usableChannels, type UsableChannel } from '../../../common/lib/channels/messengers.ts'
import { CHANNEL_FIELD_SPEC } from '../../../common/lib/channels/vocabulary.ts'
import { channelKinds, type ChannelKind } from '../../../common/types/homeAgent.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import { allSent, type ChannelAdapter } from '../../lib/channels/adapter.ts'
import { createAnswerRouter } from '../../lib/channels/answerRouter.ts'
import { createChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { heldAnswerJournal } from '../../lib/channels/heldAnswers.ts'
import { createLocalWebAdapter } from '../../lib/channels/lanAdapter.ts'
import { createRemoteSpeech } from '../../lib/channels/remoteSpeech.ts'
import { createSlackAdapter } from '../../lib/channels/slackAdapter.ts'
import { createTelegramAdapter } from '../../lib/channels/telegramAdapter.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useBackendServices } from '../backendServices.ts'
import { toast } from '../toast.ts'
import { setUpCheckUps } from './checkUps.ts'
import { closeDownloadMessages } from './downloadMessages.ts'
import { createImageRequests } from './imageRequests.ts'
import { commandMenu, createInbound } from './inbound.ts'
import { createMediaDelivery } from './mediaDelivery.ts'
import { createModelRequests, outcomeNote } from './modelRequests.ts'
import { reportSilently } from './place.ts'
import { createRemoteChat } from './remoteChat.ts'
import { createRemoteTurns } from './remoteTurns.ts'
import { mediaRunner, renderThumbnail, speechOptions } from './speechAndMedia.ts'
import { createThreadCommands } from './threadCommands.ts'
import { setUpThreads } from './threads.ts'
import { setUpUnanswered } from './unanswered.ts'

/**
 * persistPick, setUpThreads and setUpUnanswered all receive this key, so renaming it touches the
 * stored switches and whatever those two keep under it.
 */
const STORAGE_KEY = 'homeAgent'
/**
 * Each active channel gets its own timer at this pace. setInterval does not wait for the previous
 * poll to finish.
 */
const POLL_INTERVAL_MS = 2000

interface ChannelPrefs {
  /** The credentials are saved and tested. */
  verified: boolean
  /** Whom the channel talks to. */
  identity: string | null
  /** The user wants it to run. */
  enabled: boolean
}

type ChannelFields = Record<string, string>
type PerKind<Value> = Record<ChannelKind, Value>

/**
 * `make` runs once for each kind, so no two kinds share an object. With a single shared value,
 * switching one channel would switch them all.
 */
const perKind = <Value>(make: () => Value) =>
  Object.fromEntries(channelKinds.map((kind) => [kind, make()])) as PerKind<Value>
const freshPrefs = (): ChannelPrefs => ({ verified: false, identity: null, enabled: false })
const freshChannel = () => ({ config: {} as ChannelFields, active: false })

export const useHomeAgent = defineStore('homeAgent', () => {
  const backends = useBackendServices()
  // The master switch gates every channel without touching its own `enabled` flag, so turning it
  // back on restores the same set of channels.
  const masterEnabled = ref(true)
  const channelPrefs = ref(perKind(freshPrefs))
  const chosenNotificationChannel = ref<ChannelKind | null>(null)
  const autoNotify = ref(true)
  const channels = ref(perKind(freshChannel))
  // Passed as a function because clearChannelConfig and saveChannelConfig replace the config
  // object. A reference taken here would go stale.
  const checkUps = setUpCheckUps((kind) => channels.value[kind].config)
  /** What was said before a channel was switched on isn't for now. */
  const switchedOnAt: Partial<PerKind<number>> = {}
  // `channels` is left out on purpose: it holds the credentials. load fetches them again from the
  // main process whenever the store is set up.
  persistPick(STORAGE_KEY, { masterEnabled, channelPrefs, chosenNotificationChannel, autoNotify })

  const service = computed(() => backends.find('home-agent-backend'))
  const isAvailable = computed(() => service.value?.status === 'running')
  /** Whether the service has ended for good: it comes back by itself, unless that doesn't help. */
  const hasStopped = computed(() => service.value?.status === 'failed' && hasConfiguredChannel.value)
  // Follows what really runs, whereas hasConfiguredChannel below also counts channels that are
  // switched off or whose service is away.
  const isHomeAgentActive = computed(() => usableChannels.some((kind) => channels.value[kind].active))
  const hasConfiguredChannel = computed(() => usableChannels.some((kind) => channelPrefs.value[kind].verified))

  // Ignores the service and the master switch, so the choices do not vanish while the service
  // restarts. Those two conditions enter through homeAgentEnabled in notificationRoute.
  const notificationChannelOptions = computed((): ChannelKind[] =>
    usableChannels.filter((kind) => channelPrefs.value[kind].enabled && channelPrefs.value[kind].verified),
  )
  const notificationRoute = computed(() => {
    const usable = notificationChannelOptions.value
    // The user's choice counts only while that channel is usable, and it is never overwritten
    // here. With telegram and slack usable in that order and slack chosen, the route is slack;
    // disable slack and it becomes telegram; enable slack again and it returns to slack. With
    // nothing usable it is null.
    const chosen = usable.find((kind) => kind === chosenNotificationChannel.value)
    return {
      homeAgentEnabled: isAvailable.value && masterEnabled.value,
      notificationChannel: chosen ?? usable[0] ?? null,
    }
  })
  const notificationsReady = computed(
    () => notificationRoute.value.homeAgentEnabled && notificationRoute.value.notificationChannel !== null,
  )
  /** Where agents ask for downloads; null: only on the computer. */
  const questionChannel = computed(() =>
    notificationsReady.value && autoNotify.value ? notificationRoute.value.notificationChannel : null,
  )

  /* What happens with messages */

  const adapters: Record<UsableChannel, ChannelAdapter> & Partial<PerKind<ChannelAdapter>> = {
    telegram: createTelegramAdapter(),
    slack: createSlackAdapter(),
    'local-web': createLocalWebAdapter(),
  }
  const questions = createChannelQuestions(reportSilently)
  // `turns` must exist before speech, models and inbound, which are all built around it. The
  // active state goes in as a function so that it is read when needed rather than fixed at setup.
  const turns = createRemoteTurns(questions, () => isHomeAgentActive.value)
  const threads = setUpThreads(STORAGE_KEY)
  const speech = createRemoteSpeech(speechOptions(turns))
  const { sendMedium } = createMediaDelivery(renderThumbnail)
  const models = createModelRequests({
    turns,
    questions,
    thread: threads.members.ensureActiveRemoteConversation,
    questionChannel: () => questionChannel.value,
    adapterOf: (kind) => adapters[kind],
  })
  const commands = createThreadCommands(threads)
  const unanswered = setUpUnanswered(STORAGE_KEY)
  const answers = createAnswerRouter({
    // Looked up at the time of use, so the other store need not be registered yet when this one is
    // set up.
    sessions: () => laterStores.answerSessions,
    questions,
    speech,
    journal: heldAnswerJournal,
    downloadQuestionChannel: () => questionChannel.value,
    log: reportSilently,
  })
  const inbound = createInbound({
    isActive: (kind) => channels.value[kind].active,
    // The mark is set only by beginToListen. A channel that became active in another way, such as
    // from stored switches at startup, has none and yields 0, which puts no message before the
    // limit.
    deafUntil: (kind) => switchedOnAt[kind] ?? 0,
    isAmongVisitors: () => sharedUseOptions() !== null,
    router: answers,
    chat: createRemoteChat({
      threads,
      turns,
      isHomeAgentActive: () => isHomeAgentActive.value,
      sendMedium,
      speak: ({ adapter, meta }, text) => speech.speak(adapter, text, meta),
    }),
    commands,
    images: createImageRequests({ threads, turns, runner: mediaRunner, sendMedium }),
    unanswered,
    isWaiting: turns.isWaiting,
    stopTurn: turns.stop,
    transcribe: (place, audio) => turns.within(place, () => speech.transcribe(place.adapter, audio, place.meta)),
  })

  /* Which channels run */

  watch(
    [isAvailable, masterEnabled, channelPrefs],
    () => {
      // This is the only place that turns `active` on: service running, master on, enabled and
      // verified must all hold. The watcher has to stay synchronous, because beginToListen reads
      // `active` directly after its change and would otherwise still see the old value. It has to
      // be deep because the switches are written inside channelPrefs.
      for (const kind of usableChannels) {
        const { enabled, verified } = channelPrefs.value[kind]
        channels.value[kind].active = isAvailable.value && masterEnabled.value && enabled && verified
      }
    },
    { immediate: true, deep: true, flush: 'sync' },
  )

  watch(hasStopped, (isSo) => {
    // With the master switch off nobody expects the channels to run, so the failure stays quiet.
    if (!isSo || !masterEnabled.value) return
    toast.error(t('HOME_AGENT_GONE'), {}, { label: t('HOME_AGENT_SWITCH_STOPPED'), run: () => void startAgain() })
  })

  // A rejected start is reported and swallowed here, so callers may drop the promise, as the
  // button of the message above does.
  const startAgain = () =>
    backends
      .startService('home-agent-backend')
      .catch((error) => reportSilently('homeAgent: its service does not start again', error))

  for (const kind of usableChannels) {
    const adapter = adapters[kind]
    // Declared inside the loop, so each channel's watcher owns its timer.
    let timer: ReturnType<typeof setInterval> | undefined
    watch(
      () => channels.value[kind].active,
      (isActive) => {
        // The old timer and check-up end on every change, before new ones may begin, so a channel
        // never has two timers. On the first run `timer` is undefined, which clearInterval
        // accepts.
        clearInterval(timer)
        checkUps.end(kind)
        if (isActive) {
          timer = setInterval(() => void inbound.poll(adapter), POLL_INTERVAL_MS)
          checkUps.begin(kind)
        }
        // While the service is away nobody has switched it off, and whoever waits there goes on waiting.
        if (!isActive && isAvailable.value) inbound.forget(kind)
      },
      { immediate: true },
    )
    // Whether the channel is wanted doesn't matter: its bot runs as soon as it can.
    watch(
      // The menu of commands is in the user's language.
      [isAvailable, () => channels.value[kind].config, () => channelPrefs.value[kind].identity, commandMenu],
      () => void inject(kind),
      { immediate: true, deep: true },
    )
  }

  // Runs again whenever the service, the credentials, the identity or the menu changes, and can be
  // called from outside as startSavedChannel. It does nothing until the service runs and each
  // required secret is non-empty, so calling it too early is harmless.
  async function inject(kind: UsableChannel): Promise<void> {
    const { requiredSecrets, identityField } = CHANNEL_FIELD_SPEC[kind]
    const { config } = channels.value[kind]
    if (!isAvailable.value || requiredSecrets.some((name) => !config[name])) return
    // An empty string counts as missing too: if the config holds '' and the remembered identity is
    // '42', '42' is sent.
    const identity = config[identityField] || channelPrefs.value[kind].identity
    // For other kinds this is `false`, and spreading `false` adds no field. The menu is turned
    // into JSON text because the fields are strings.
    const menu = kind === 'telegram' && { menu: JSON.stringify(commandMenu()) }
    // Later entries win: `kind` and the resolved identity replace whatever the saved config holds
    // under those names. Without an identity, the config's own entry stays as it is.
    const fields = { ...config, kind, ...(identity && { [identityField]: identity }), ...menu }
    try {
      const { status, error, hasLost } = await hostApi.homeAgent.channel.inject(kind, fields)
      // Noted before the status is looked at, so a loss is remembered even if this start fails or
      // the channel is inactive. It can then be told after a later successful start.
      if (hasLost) unanswered.addLost(kind)
      if (status !== 'error') {
        if (channels.value[kind].active) inbound.tellWhatWasLost(adapters[kind])
        // Only a fresh start needs this; any other successful status skips it.
        if (status === 'started') await commands.recall(adapters[kind])
        return
      }
      // An error status arrives as a normal answer, not as a rejection, so the catch below would
      // miss it.
      reportSilently(`homeAgent: starting ${kind} failed`, new Error(error))
      // Another program may have its port by now. Messengers fail later, when they are reached.
      if (kind === 'local-web' && channels.value[kind].active) toast.error(t('CHANNEL_SETUP_LAN_START_FAILED'))
    } catch (error) {
      reportSilently(`homeAgent: starting ${kind} failed`, error)
    }
  }

  /* What the user changes */

  /** The main process keeps them too, should this window's storage be lost. */
  function saveFlags(kind: ChannelKind): void {
    // Reads the current switches, so call it after changing them. Nothing waits for the result; a
    // failure is only reported and the switches in memory stay as they are.
    const { verified, enabled } = channelPrefs.value[kind]
    hostApi.homeAgent.channel
      .savePrefs(kind, { verified, enabled })
      .catch((error) => reportSilently(`homeAgent: saving the switches of ${kind} failed`, error))
  }

  // Does not reject when the host call fails: both a refusal and an exception come back as a
  // result, and memory then still holds the old credentials.
  async function saveChannelConfig(kind: ChannelKind, config: ChannelFields): Promise<IpcMutationResult> {
    try {
      const answer = await hostApi.homeAgent.channel.saveConfig(kind, config)
      if (!answer.success) return answer
      const before = channels.value[kind].config
      // Must be computed before the config is replaced below. Only the names in the new config are
      // compared, so the `kind` entry that load adds does not count as a change. Saving the same
      // token again keeps the channel verified; a different one makes this true.
      const hasChanged = Object.entries(config).some(([name, value]) => before[name] !== value)
      const identity = config[CHANNEL_FIELD_SPEC[kind].identityField]
      channels.value[kind].config = { ...config }
      // A config without an identity leaves the remembered one in place, and inject falls back on
      // it.
      if (identity) channelPrefs.value[kind].identity = identity
      if (hasChanged) {
        // New credentials are untested, so the channel stops at once through the synchronous
        // watcher. `enabled` stays untouched, and setVerified brings the channel back.
        channelPrefs.value[kind].verified = false
        saveFlags(kind)
      }
      return answer
    } catch (error) {
      reportSilently(`homeAgent: saving ${kind} failed`, error)
      return { success: false, error: extractMessage(error) }
    }
  }

  async function clearChannelConfig(kind: ChannelKind): Promise<void> {
    // If the host fails to clear, that is reported and memory is cleared all the same, so the
    // channel stops in this window either way.
    await hostApi.homeAgent.channel
      .clearConfig(kind)
      .catch((error) => reportSilently(`homeAgent: clearing ${kind} failed`, error))
    channels.value[kind] = freshChannel()
    channelPrefs.value[kind] = freshPrefs()
  }

  function setVerified(kind: ChannelKind): void {
    // Passing the test also switches the channel on. The change goes through beginToListen so that
    // older messages fall before the mark.
    beginToListen(() => Object.assign(channelPrefs.value[kind], { verified: true, enabled: true }))
    saveFlags(kind)
  }

  function setChannelEnabled(kind: ChannelKind, isOn: boolean): void {
    // Only switching on needs a passed test; switching off always goes through.
    if (isOn && !channelPrefs.value[kind].verified) {
      toast.error(t('HOME_AGENT_VERIFY_FIRST', { kind }))
      return
    }
    beginToListen(() => void (channelPrefs.value[kind].enabled = isOn))
    saveFlags(kind)
    // Nothing is brought forward while the channel cannot listen yet, because the master switch is
    // off or the service is away.
    if (isOn && masterEnabled.value && isAvailable.value) threads.bringForward()
  }

  function setMasterEnabled(isOn: boolean): void {
    // No saveFlags here: the master switch is kept by persistPick alone. One change can start
    // several channels, and beginToListen marks each of them.
    beginToListen(() => void (masterEnabled.value = isOn))
    if (isOn && isAvailable.value && usableChannels.some((kind) => channelPrefs.value[kind].enabled))
      threads.bringForward()
  }

  // Runs a change the user made and stamps the channels it started. With telegram active, enabling
  // slack marks slack with the current time and leaves telegram's mark alone. `change` must be
  // synchronous. A service that comes back by itself does not pass through here, so what was
  // written while it was away is not cut off by a new mark.
  function beginToListen(change: () => void): void {
    const before = usableChannels.filter((kind) => channels.value[kind].active)
    change()
    for (const kind of usableChannels) {
      if (channels.value[kind].active && !before.includes(kind)) switchedOnAt[kind] = Date.now()
    }
  }

  /** What the main process has stored counts more than this window's memory of it. */
  async function load(): Promise<void> {
    const { channel } = hostApi.homeAgent
    for (const kind of usableChannels) {
      // The kinds are read one after another. A rejection here ends the whole load, while a
      // failure to read the switches is caught for its kind alone.
      const config = await channel.loadConfig(kind)
      if (config) {
        channels.value[kind].config = { ...config, kind }
        // An identity that is already known is kept; only null is filled in. An empty string from
        // the config becomes null, so null remains the one sign for "none".
        channelPrefs.value[kind].identity ??= config[CHANNEL_FIELD_SPEC[kind].identityField] || null
      }
      const flags = await channel.loadPrefs(kind).catch((error) => {
        reportSilently(`homeAgent: reading the switches of ${kind} failed`, error)
        return null
      })
      // Without stored flags, the values restored by persistPick stand. The assignment bypasses
      // beginToListen, since restoring switches is not the user switching a channel on.
      if (flags) Object.assign(channelPrefs.value[kind], flags)
    }
  }
  // Not awaited, so the store is usable before the credentials arrive. The watchers on config and
  // switches then start the channels as each is filled in.
  load().catch((error) => reportSilently('homeAgent: reading the channels failed', error))

  // A channel that the user has left must not download anything.
  watch(questionChannel, (kind) => questions.retireOutside(kind, outcomeNote('unavailable')))
  // A close may still be refused, and says goodbye by itself.
  window.addEventListener('beforeunload', (event) => void (event.defaultPrevented || closeMessages()))

  // Unlike beforeunload, which can still be cancelled, pagehide comes when the page is really
  // going.
  window.addEventListener('pagehide', () => usableChannels.forEach(inbound.handOver))

  /** Answers the channels that have been told so. */
  function closeMessages() {
    // null is also what questionChannel yields when no channel may be asked, so no channel's open
    // question is spared.
    questions.retireOutside(null, outcomeNote('closed'))
    return closeDownloadMessages(t('CHANNEL_QUESTION_APP_CLOSED'))
  }

  /** While the service still runs: the window is the last to go. */
  async function sayGoodbye(): Promise<void> {
    // The order matters from here on: the router learns of the closing first, then the open
    // questions are closed, then the turns end, and only after that are the remaining people told.
    answers.applicationCloses()
    const told = closeMessages()
    // These channels have just been told that the application closes. Clearing them keeps
    // tellWaiting from writing to the same people again.
    for (const kind of usableChannels) if (told.has(kind)) unanswered.clear(kind)
    unanswered.applicationCloses()
    usableChannels.forEach(inbound.forget)
    // Awaited before anyone is told, so that the turns are over by the time the last messages go
    // out.
    await turns.endAll()
    await Promise.all(usableChannels.map((kind) => unanswered.tellWaiting(adapters[kind])))
    // Comes last, so that the caller does not let the application go while messages are still on
    // their way.
    await allSent()
  }

  const verified = (kind: ChannelKind) => computed(() => channelPrefs.value[kind].verified)
  // A missing identity becomes an empty string, so readers always get text.
  const identity = (kind: ChannelKind) => computed(() => channelPrefs.value[kind].identity ?? '')

  return {
    masterEnabled,
    channelPrefs,
    chosenNotificationChannel,
    autoNotify,
    channels,
    /** Why a channel that is on doesn't work as it should. */
    problems: checkUps.problems,
    isAvailable,
    hasStopped,
    startAgain,
    homeAgentBaseUrl: computed(() => service.value?.baseUrl),
    isHomeAgentActive,
    hasConfiguredChannel,
    notificationRoute,
    notificationChannelOptions,
    notificationsReady,
    telegramVerified: verified('telegram'),
    slackVerified: verified('slack'),
    telegramChatId: identity('telegram'),
    slackUserId: identity('slack'),
    startSavedChannel: inject,
    saveChannelConfig,
    clearChannelConfig,
    setVerified,
    setChannelEnabled,
    setMasterEnabled,
    // Goes through setMasterEnabled rather than flipping the ref, so that the channels it starts
    // get their mark.
    toggleMaster: () => setMasterEnabled(!masterEnabled.value),
    ...threads.members,
    isRemoteTurnActive: turns.isActive,
    requestSettingsConfirmation: turns.requestSettingsConfirmation,
    sayGoodbye,
    showRemoteConversation: threads.show,
    handleRemoteModelDownload: models.downloadModels,
    remoteTurnPort: {
      isActive: turns.isActive,
      downloadModels: models.downloadModels,
      // True exactly when questionChannel is not null, since notificationsReady already requires a
      // channel. It is a function so that the port gives the state at the moment of asking.
      canAskChannelQuestion: () => notificationsReady.value && autoNotify.value,
      askDownloadQuestion: models.askDownloadQuestion,
    },
  }
})
