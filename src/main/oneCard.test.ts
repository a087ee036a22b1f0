/**
 * Everything that shares the graphics card, put together as the application does it: chats of the window, of phones and of
 * visitors, agents, pictures, titles, the user's own stops and settings, in random order and with random faults. Only the
 * outside programs are simulated, on a clock that stands still between the moves. A failing schedule is printed with its
 * seed, shrunk to the few moves that matter. SCHEDULES=100000 runs that many; SCHEDULES_SEED repeats a run.
 */
import type { ChildProcess } from 'node:child_process'
import * as fc from 'fast-check'
import { beforeEach, expect, test, vi } from 'vitest'
import { LOCAL_LLM_SERVICES } from '../common/lib/chat/localServices.ts'
import type { MediaRequestPayload } from '../common/types/asks.ts'
import type { KernelQueueEvent } from '../common/types/kernel.ts'
import type { ArtifactRunPayload } from '../common/types/media.ts'
import type { PermissionsPromptPayload } from '../common/types/permissions.ts'
import { ComfyUiPresetSchema, type ComfyUiPreset } from '../common/types/preset.ts'
import type { ServiceRecipe } from './adapters/backends/apiServiceRegistry.ts'
import { createBackends } from './adapters/backends/backends.ts'
import { LlamaCppBackendService } from './adapters/backends/llamaCpp/llamaCppBackendService.ts'
import { LongLivedPythonApiService } from './adapters/backends/longLivedPythonApiService.ts'
import * as processes from './adapters/install/processes/ownedProcesses.ts'
import type { ActiveSession, AgentState } from './agent/agentState.ts'
import type { Sessions } from './agent/sessions/sessions.ts'
import { createTurns } from './agent/turns/turns.ts'
import { createArtifact, type Artifact } from './artifact/artifact.ts'
import { artifactRunTag } from './artifact/run/activeRun.ts'
import { createSimulatedComfy, type ComfyFault } from './artifact/testing/simulatedComfy.ts'
import { createChat, type Chat } from './chat/chat.ts'
import { cloudModel, localModel, turnRequest } from './chat/testWorld.ts'
import { createEventBus } from './kernel/events/eventBus.ts'
import { createRunningWork } from './kernel/lifecycle/runningWork.ts'
import { createOrchestrator } from './kernel/orchestrator/orchestrator.ts'
import { createTestClock, type TestClock } from './kernel/orchestrator/testing/clock.ts'
import { createUserWaits } from './kernel/orchestrator/userWaits.ts'
import { createQuestions } from './kernel/window/questions.ts'
import { createPermissions } from './permissions/permissions.ts'
import { createPermissionPrompts } from './permissions/prompts.ts'
import { answer, type Step } from './testing/simulatedModel.ts'
import { createSimulatedProcesses, type Launch, type SimulatedProcesses } from './testing/simulatedProcesses.ts'

/** What the replaced modules below work with: the schedule that runs. */
const now = vi.hoisted(
  () =>
    ({}) as {
      /**
       * `createWorld` sets these fields anew for each schedule. The mocks must read them at the
       * moment of a call; one that kept the clock would go on with that of an earlier schedule.
       */
      clock: TestClock
      programs: SimulatedProcesses
      startComfy(): ChildProcess
      /**
       * Called for each request to a local server, with the model that the request names and the
       * arguments with which the answering program was started.
       */
      mayAnswer(wanted: string | undefined, args: string[]): void
    },
)
/**
 * Hoisted like `now`, because `vi.mock` factories are moved above the imports and could not reach
 * an ordinary constant.
 */
const log = vi.hoisted(() => ({ info() {}, warn() {}, error() {} }))

const { COMFY, COMFY_PORT } = vi.hoisted(() => ({ COMFY: 'comfyui-backend' as const, COMFY_PORT: 49000 }))

// Waits in the code under test run on the schedule's clock. On real timers they would neither end
// when the clock is moved nor come in a repeatable order.
vi.mock('node:timers/promises', () => ({
  setTimeout: async (ms: number, value: unknown, { signal }: { signal?: AbortSignal } = {}) => {
    await now.clock.sleep(ms, signal)
    return value
  },
}))
vi.mock('./observability/appLogger.ts', () => ({ appLoggerInstance: log }))
vi.mock('./adapters/install/processes/portOwner.ts', () => ({ isOwnPort: async () => true }))
// `had` falls back to the first port of the range, so a caller without an earlier port asks for
// the start of the range.
vi.mock('./adapters/install/freePort.ts', () => ({
  findFreePort: async (first: number, _last: number, had = first) => now.programs.freePort(had, first),
}))
// Whatever is spawned through this module counts as a chat server; the command isn't looked at.
// ComfyUI doesn't come this way but through `startComfy`.
vi.mock('./adapters/install/processes/ownedProcesses.ts', () => ({
  spawnBackend: (_command: string, args: string[]) => now.programs.spawn('chat', args),
  // As many as there are; nobody can be ended by them.
  ownedPids: (service: string) => now.programs.of(service === COMFY ? COMFY : 'chat').map(() => Number.NaN),
  refuseNewBackends: () => now.programs.refuseMore(),
  runningProcesses: () => now.programs.running(),
}))
// The running Node program serves as the path, a file that surely exists. `existingModelFile`
// gives back the bare name, so the checks can compare the value behind `--model` with names such
// as `b`.
vi.mock('./adapters/backends/llamaCpp/modelFiles.ts', () => ({
  // Every model is on disk.
  modelFilePath: () => process.execPath,
  existingModelFile: (_folder: string, model: string) => model,
  findProjectors: async () => [],
}))
// The rest of the module stays real; one answer is replaced, so that each build variant counts as
// installed.
vi.mock('./adapters/backends/llamaCpp/variants.ts', async (load) => ({
  ...(await load<object>()),
  computeVariantArtifactsReady: () => true,
}))
vi.mock('./adapters/backends/llamaCpp/probes.ts', async (load) => ({
  ...(await load<object>()),
  probeInstalledVersion: async () => undefined,
}))
vi.mock('./adapters/backends/llamaCpp/offloadBuild.ts', () => ({
  createOffloadBuild: () => ({
    configs: {},
    prepareConfigs: async () => {},
    isOutdated: async () => false,
    stopRuntime: async () => {},
  }),
}))
// The ids are the same two that the `device` move chooses from, and `0` is the one selected at the
// start.
vi.mock('./adapters/backends/llamaCpp/devices.ts', () => ({
  detectDevices: async () => ({
    devices: ['0', '1'].map((id) => ({ id, name: id, selected: id === '0' })),
    isCertain: true,
  }),
}))
vi.mock('./chat/model/providerKeys.ts', () => ({ createProviderKeys: () => ({ readCloudProviderKey: () => 'key' }) }))
vi.mock('./chat/model/httpClients.ts', () => ({
  // A request takes 2 ms to arrive and then meets whichever program is at that address by now. The
  // rule about the model is checked even while the server still loads, when the answer is a 503.
  // An answer on its way breaks off if the program ends or the caller gives up.
  async fetchLocal(url: string, { body, signal }: RequestInit) {
    await now.clock.sleep(2, signal ?? undefined)
    const { readyAt, ended, args } = now.programs.at(url)
    const { model: wanted } = JSON.parse(String(body)) as { model?: string }
    now.mayAnswer(wanted, args)
    if (now.clock.now() < readyAt) return Response.json({ error: { message: 'Loading model' } }, { status: 503 })
    return answer(now.clock, nextStep(String(body)), AbortSignal.any([ended, ...(signal ? [signal] : [])]))
  },
  // A cloud model needs no program and no place on the card, so neither is looked up. It differs
  // from a local one in its delay and in that it can't be loading.
  async fetchRemote(_url: string, { body, signal }: RequestInit) {
    await now.clock.sleep(20, signal ?? undefined)
    return answer(now.clock, nextStep(String(body)), signal ?? undefined)
  },
}))
vi.stubGlobal('fetch', (url: string, { signal }: RequestInit = {}) => now.programs.health(url, signal))

/** The prompt is the script of its model, which finds its place by the results that have come since. */
function nextStep(body: string): Step {
  const { messages } = JSON.parse(body) as { messages: { role: string; content: unknown }[] }
  // The last user message with a script in it counts, since later ones may carry other text.
  // Serializing the content lets one search serve both plain strings and lists of parts.
  const asked = messages.findLastIndex(({ role, content }) => role === 'user' && JSON.stringify(content).includes('!['))
  const content = messages[asked]?.content
  const text = typeof content === 'string' ? content : (content as { text: string }[]).map(({ text }) => text).join('')
  // A script can contain another one for the media agent, as text. `indexOf` finds the outermost,
  // which begins first.
  const script = JSON.parse(text.slice(text.indexOf('![') + 1)) as Step[]
  // Each answer given since the script was asked for moves it on by one step: with one assistant
  // message behind the prompt, `script[1]` comes next.
  const done = messages.slice(asked).filter(({ role }) => role === 'assistant').length
  // Past its end a script says something short without a tool call, so the conversation closes. An
  // empty script gives this answer at once.
  return script[done] ?? { do: 'say', ms: 40 }
}

/**
 * Starting, stopping and watching the process stay those of the real base class. What would touch
 * Python, the disk or the devices is emptied.
 */
class SimulatedComfyUi extends LongLivedPythonApiService {
  readonly isRequired = false
  override readonly pythonEnvDir = '/nowhere'
  override readonly serviceDir = '/nowhere'
  readonly customNodes = {}
  devices = []
  get healthEndpointUrl() {
    return this.baseUrl
  }
  serviceIsSetUp = async () => true
  detectDevices = async () => {}
  setPresetParameters = async () => {}
  getLoopbackAuthToken = () => ''
  protected async *installationSteps() {}
  /**
   * Asks `now` with each start, so the process belongs to the schedule that runs and not to the
   * one in which the class was first used.
   */
  spawnAPIProcess = () => now.startComfy()
  protected override async assertReadyToStart() {}
}
const recipes: ServiceRecipe[] = [
  // The partner's server is another program that works alike.
  ...Object.values(LOCAL_LLM_SERVICES).map((name): ServiceRecipe => ({
    ports: [39000, 39099],
    // The same class serves each of the local chat services; the name is set afterwards, because
    // the constructor takes just a port and a host.
    build: (port, host) => Object.assign(new LlamaCppBackendService(port, host), { name }),
  })),
  { ports: [COMFY_PORT, COMFY_PORT], build: (port, host) => new SimulatedComfyUi(COMFY, port, host) },
]

/**
 * One step of a schedule, kept as plain data so that fast-check can shrink and print it. `make`
 * carries it out. Numbers such as `which` are taken relative to what is open then, so a move keeps
 * its meaning when others are removed.
 */
type Move =
  | { move: 'chat'; phone: boolean; model: string; script: Step[] }
  | { move: 'cloud'; script: Step[] }
  | { move: 'agent'; model: string; script: Step[] }
  | { move: 'picture'; batchSize: number; preset: string }
  | { move: 'title'; model: string; ms: number }
  | { move: 'choose'; model: string }
  | { move: 'launch'; launch: Launch }
  | { move: 'cancel'; which: number }
  | { move: 'answer'; yes: boolean }
  | { move: 'crashChat' | 'crashComfy' | 'hangComfy' | 'newWindow' | 'visitorLeaves' | 'install' }
  | { move: 'stop' | 'start'; service: string }
  | { move: 'device'; id: string }
  | { move: 'build'; variant: 'standard' | 'ssd-offload' }
  | { move: 'pass'; ms: number }

/** A server that hangs. */
const FOR_EVER = 1e12
/**
 * How long a model takes for a step. The spread lets some answers end within a `pass` move while
 * others go on over several.
 */
const ms = fc.constantFrom(40, 400, 3000)
/** `k` runs on the partner's server. */
const model = fc.constantFrom('a', 'a', 'b', 'k')
/**
 * A value that is listed more often is drawn more often: three of six entries are `none`, so about
 * half of the pictures go well.
 */
const fault = fc.constantFrom<ComfyFault>('none', 'none', 'none', 'fails', 'deaf', 'drops')
/** How a preset's pictures go, and the model that it needs. */
const preset = fc
  .tuple(fc.integer({ min: 1, max: 5 }), fault, fc.constantFrom('painter', 'painter', 'animator'))
  .map((parts) => parts.join(' '))
/**
 * The workflow is a preset's name such as `2 none painter`, from which `presetOf` builds the whole
 * preset.
 */
const draw = preset.map((workflow) => ({ name: 'comfyUI', input: { prompt: '', workflow } }))
const say = fc.record({ do: fc.constant('say' as const), ms })
/**
 * For the media agent, whose one tool is `comfyUI`. The wider `call` below would give it tools
 * that it doesn't have.
 */
const drawing = fc.record({
  do: fc.constant('call' as const),
  ms,
  tools: fc.array(draw, { minLength: 1, maxLength: 2 }),
})
/**
 * A script inside a script: the request carries the steps of the media agent in the form that
 * `nextStep` reads from any prompt.
 */
const delegate = fc.array(fc.oneof(drawing, say), { minLength: 1, maxLength: 2 }).map((script) => ({
  name: 'media',
  input: { request: `!${JSON.stringify(script)}` },
}))
const speak = fc.constant({ name: 'synthesizeTextToSpeech', input: { text: 'Hello' } })
const call = fc.record({
  do: fc.constant('call' as const),
  ms,
  tools: fc.array(fc.oneof(draw, draw, delegate, speak), { minLength: 1, maxLength: 2 }),
})
/**
 * At most three steps, and possibly none. Failing is the rarest with a weight of 1 in 8, so that
 * most scripts get as far as their tools.
 */
const script: fc.Arbitrary<Step[]> = fc.array(
  fc.oneof(
    { weight: 4, arbitrary: call },
    { weight: 3, arbitrary: say },
    { weight: 1, arbitrary: fc.constant({ do: 'fail' as const }) },
  ),
  { maxLength: 3 },
)
/**
 * Keeps the literal names in the type, which the union `Move` needs to tell its members apart.
 * Plain strings would not fit it.
 */
const move = <Name extends string>(...names: Name[]) => fc.constantFrom(...names)
/**
 * The weights add up to 44, so a chat comes in about 6 of 44 moves and a passing of time in 8.
 * Without enough of the latter, most work would still be waiting when the schedule is over.
 */
const moves: fc.Arbitrary<Move[]> = fc.array(
  fc.oneof(
    {
      weight: 6,
      arbitrary: fc.record({
        move: move('chat'),
        phone: fc.boolean(),
        model,
        script,
      }),
    },
    { weight: 2, arbitrary: fc.record({ move: move('cloud'), script }) },
    { weight: 3, arbitrary: fc.record({ move: move('agent'), model, script }) },
    {
      weight: 4,
      arbitrary: fc.record({
        move: move('picture'),
        batchSize: fc.integer({ min: 1, max: 2 }),
        preset,
      }),
    },
    { weight: 1, arbitrary: fc.record({ move: move('title'), model, ms: fc.constantFrom(40, 40, FOR_EVER) }) },
    { weight: 2, arbitrary: fc.record({ move: move('choose'), model }) },
    {
      weight: 3,
      arbitrary: fc.record({
        move: move('launch'),
        launch: fc.constantFrom<Launch>('slow', 'refuses', 'silent', 'stubborn'),
      }),
    },
    { weight: 4, arbitrary: fc.record({ move: move('cancel'), which: fc.nat(5) }) },
    { weight: 2, arbitrary: fc.record({ move: move('answer'), yes: fc.boolean() }) },
    {
      weight: 4,
      arbitrary: fc.record({
        move: move('crashChat', 'crashComfy', 'hangComfy', 'newWindow', 'visitorLeaves', 'install'),
      }),
    },
    {
      weight: 3,
      arbitrary: fc.record({ move: move('stop', 'start'), service: fc.constantFrom('llamacpp-backend', COMFY) }),
    },
    { weight: 1, arbitrary: fc.record({ move: move('device'), id: fc.constantFrom('0', '1') }) },
    {
      weight: 1,
      arbitrary: fc.record({ move: move('build'), variant: fc.constantFrom('standard' as const, 'ssd-offload') }),
    },
    {
      weight: 8,
      arbitrary: fc.record({ move: move('pass'), ms: fc.constantFrom(3, 30, 170, 700, 4000) }),
    },
  ),
  { minLength: 2, maxLength: 16 },
)

const spec = (name: string) => ({ name, description: name, inputSchema: { type: 'object' } })
const mediaAgent = { system: '', toolSpecs: [spec('comfyUI')] }

/**
 * The name holds everything: `2 none painter` gives two steps, no fault and a need for the model
 * `painter`. So a preset can travel through tools and requests as a short string.
 */
function presetOf(name: string): ComfyUiPreset {
  const [steps, kind, model] = name.split(' ')
  // The fault is put among the inputs of the saving node, which takes it through the real workflow
  // code to the simulated ComfyUI.
  const inputs = { filename_prefix: 'made', steps: Number(steps), fault: kind }
  const comfyUiApiWorkflow = { 9: { class_type: 'SaveImage', inputs } }
  const requiredModels = [{ type: 'checkpoints', model }]
  return ComfyUiPresetSchema.parse({ type: 'comfy', backend: 'comfyui', name, comfyUiApiWorkflow, requiredModels })
}

/**
 * Builds the parts of the application anew on a clock of their own, starts both services and opens
 * a window. The caller gets the means to make moves, to check and to close; broken rules gather in
 * `faults`.
 */
async function createWorld() {
  // Rules that break are noted and not thrown. A throw inside an event listener or a request could
  // be swallowed by the code under test and would then go unseen.
  const faults: string[] = []
  // Must be set before anything below is created, because the replaced modules reach the clock and
  // the programs through `now`.
  const clock = (now.clock = createTestClock())
  const programs = (now.programs = createSimulatedProcesses(clock))
  /** The models on the card, also those that still load. */
  const chatModels = () => programs.of('chat').map(({ args }) => args[args.indexOf('--model') + 1])
  // Code that measures time with `performance.now()` has to see the same clock as the waits, or
  // durations and timeouts would disagree.
  vi.spyOn(performance, 'now').mockImplementation(clock.now)
  const must = (holds: boolean, rule: string) => void (holds || faults.push(`${rule} (at ${clock.now()} ms)`))
  /** The window doesn't wait for the turn that runs. */
  let hasChosen = false
  // After the first `choose` of a schedule this rule is off for good, since a load asked for by
  // the window may replace the model of a turn. Before that, a request that names a model must
  // meet a server started with it.
  now.mayAnswer = (wanted, args) =>
    must(hasChosen || !wanted || args.includes(wanted), `no other model answers for ${wanted}`)
  /** What was asked for and isn't over, with the way to cancel it. */
  const open = new Map<string, () => void>()
  // How each turn or picture ended, by its id. The checks at the end look up the last chat and
  // picture here.
  const ends: Record<string, string> = {}
  // Ids that the user, a new window or the end of work has stopped. They are excused from ending
  // with an answer and don't count as overtaken.
  const stopped = new Set<string>()
  let count = 0

  const comfy = createSimulatedComfy(clock, () => {})
  // Joins two simulations, the process that can exit and the ComfyUI that works in it. The exit of
  // the one ends the work of the other.
  now.startComfy = () => {
    const child = programs.spawn(COMFY, ['--port', String(COMFY_PORT)])
    child.once('exit', comfy.crash)
    // One that has ended before it was ready must not come to life.
    void comfy.start().then(() => programs.of(COMFY).length > 0 || comfy.crash())
    return child
  }
  const endComfy = () => programs.of(COMFY)[0]?.exit(null, 'SIGKILL')

  const settings = { lastSelectedDevicePerBackend: {}, disabledBackends: [] } as never
  const events = createEventBus()
  const backends = createBackends({
    events,
    settings,
    persistSettings() {},
    versions: {} as never,
    modelFolder: () => '/models',
    // `work` is created further down and itself needs what comes between. The arrow looks it up
    // when it is called, which must not happen before this function has got that far.
    betweenTurns: (change, stopped) => work.betweenTurns(change, stopped),
    mediaDir: () => '/media',
    windowOrigin: 'http://window',
    askUser: async () => 0,
    recipes,
    effects: { ...processes, findFreePort: async (port) => port, killStaleProcesses: async () => {} },
  })
  // The orchestrator decides who has the card, while chat and artifact do the work and both need
  // the orchestrator. These arrows close the circle: `artifact` and `chat` are read on a call,
  // after both have been created.
  const orchestrator = createOrchestrator<ArtifactRunPayload>({
    gpu: {
      stopChatForMedia: backends.stopChatServicesForMedia,
      freeComfyMemory: () => artifact.freeComfyMemory(),
      restartChatBackend: (unwanted) => chat.reloadLastChatBackend(unwanted),
      chatRequestsOpen: () => chat.chatInferenceStreamsActive(),
    },
    runner: {
      startArtifactRun: (run) => artifact.startArtifactRun(run),
      cancelActiveArtifactRun: () => artifact.cancelActiveArtifactRun(),
      artifactRunTag,
      prepareRunModels: (run, options) => artifact.prepareRunModels(run, options),
    },
    events,
    warn() {},
  })
  const userWaits = createUserWaits(orchestrator)
  const questions = createQuestions(events.getKernelEventWindow)
  const permissions = createPermissions({
    userWaits,
    requestPermissionsPrompt: createPermissionPrompts(questions, events),
    grants: { hasPermissionGrant: async () => false } as never,
    warn() {},
  })
  const artifact: Artifact = createArtifact({
    orchestrator,
    backends,
    ...comfy,
    clock,
    comfyService: () => backends.service(COMFY) as never,
    watchComfyStatus: (tell) => events.onServiceStatus(COMFY, tell),
    sharedUsePolicy: () => null,
    // Turns the `workflow` that a model passes to its tool into a preset, the same way in which a
    // picture of the window gets its own.
    offeredPreset: async (name) => presetOf(name),
    readMediaAsDataUri: async () => undefined,
    isDeveloperMode: () => false,
    platform: 'linux',
    requestDownloadConsent: permissions.requestDownloadConsent,
    questions,
    reports: { ...events, saveMediaItems: async () => {}, log },
    log,
  })
  const chat: Chat = createChat({
    events,
    settings,
    secrets: {} as never,
    orchestrator,
    userWaits,
    questions,
    backends,
    userData: {
      conversations: { saveChatTurnConversation: async () => {} },
      saveGeneratedAudioFile: async () => '/audio',
    },
    retrieval: { retrieveRagForTurn: async (_, systemPrompt) => ({ systemPrompt, sourceText: null }) },
    hardware: { screenshots: { captureWindow: async () => undefined as never } },
    webBrowser: {} as never,
    mcp: {} as never,
    artifact,
    shrinkPictures: async (content) => content,
    runInPage: async () => undefined as never,
    readZmbxMediaAsDataUri: async () => 'data:image/png;base64,',
  })
  const work = createRunningWork({
    events,
    orchestrator,
    chat,
    questions,
    userWaits,
    closeAsk: { attachWindow() {} },
    // A warning from the running work counts as a broken rule here, so work that had to be given
    // up fails the schedule even if all else looks right.
    warn: (message) => void faults.push(message),
  })
  const agentState: AgentState = { turns: new Map() }
  const agents = createTurns(
    {
      queue: orchestrator,
      events,
      readiness: chat,
      // The agents use the real turns on the shared queue, but the sessions below are simulated.
      // `ensureSession` can be named further down because function declarations are hoisted.
      modelLimits: () => ({}),
      verboseLogging: () => false,
      // Keeps the outcome by turn, beside the ends of chats and pictures.
      reportAgentTurnEnd: ({ turnId, outcome }) => void (ends[turnId] = outcome),
      noteAnswerTurn() {},
      missingChatModels: async () => [],
      requestDownloadConsent: async () => {},
      log,
    },
    agentState,
    { ensureSession, reapplySession: async () => {}, releaseTurnSession: async () => {}, savePointer() {} } as never,
  )

  /** The runtime's part of an agent turn: the model's steps, and the tools that it calls. */
  async function ensureSession({ sessionId, modelConfig }: Parameters<Sessions['ensureSession']>[0]) {
    // Replaced with each prompt, because an aborted controller stays aborted and would end the
    // next prompt at once. `abort` reads the variable when called and so reaches the current one.
    let stop = new AbortController()
    const config = local(modelConfig.model)
    const send = chat.createPlainModelFetch(config)
    const session = {
      messages: [],
      getContextUsage: () => undefined,
      abortCompaction() {},
      abort: async () => stop.abort(),
      async prompt(text: string) {
        stop = new AbortController()
        const { signal } = stop
        const turn = agentState.turns.get(sessionId)!
        const messages: object[] = [{ role: 'user', content: text }]
        // At most four model calls, one more than the longest generated script has steps, so a
        // script can reach its closing answer and the loop still has an end.
        for (let step = 0; step < 4 && !signal.aborted; step += 1) {
          try {
            // Awaited before each model call and not just the first, since tools of the step
            // before may have used the card in between.
            await turn.reclaim?.()
            const response = await send({ method: 'POST', body: JSON.stringify({ messages, stream: true }), signal })
            const said = await response.text()
            // A failed answer, such as one from a script's `fail` step, ends the prompt without an
            // exception.
            if (!response.ok) break
            messages.push({ role: 'assistant', content: said })
            // The answer just added is left out, so that the step it belongs to is found and not
            // the one after. In the first round only the user's message remains, no assistant
            // message is counted, and `script[0]` tells which tools to run.
            const next = nextStep(JSON.stringify({ messages: messages.slice(0, -1) }))
            if (next.do !== 'call') break
            // Tools of one step run side by side and can compete for the card. A tool that fails
            // doesn't end the turn: the next model call follows once all have settled.
            await Promise.allSettled(next.tools.map((tool) => runAgentTool(tool, { sessionId, signal, model: config })))
          } catch {
            break
          }
        }
      },
    }
    const live = {
      sessionId,
      session,
      usage: {},
      line: {},
      workspaceDir: '/',
      runToEnd: (start: () => void) => start(),
    }
    return live as unknown as ActiveSession
  }

  // Plays the tools of an agent on the same entrances that chats use: pictures go to the artifact
  // part, delegated wishes to the media agent, and whatever remains is speech, asked of the
  // window.
  async function runAgentTool(
    { name, input }: { name: string; input: object },
    { sessionId, signal, model: config }: { sessionId: string; signal: AbortSignal; model: ReturnType<typeof local> },
  ) {
    const runKey = nameOf('media')
    // Only the `media` tool has a request. For the others it stays empty and unused.
    const { request = '' } = input as { request?: string }
    const common = { origin: 'agent', conversationKey: sessionId } as const
    if (name === 'comfyUI') {
      await artifact.runMediaTool({ ...common, kind: 'create', args: { ...input }, signal })
    } else if (name === 'media') {
      const wish = { ...common, ...mediaAgent, runKey, request, model: config }
      await chat.runMediaAgentInMain(wish, { abortSignal: signal })
    } else {
      const question = { kind: 'speech-synthesize', text: 'Hello', voice: {} } as const
      await chat.askRenderer(question, { abortSignal: signal, conversationKey: sessionId })
    }
  }

  // `animator` is missing at first, so the first picture that needs it leads to the question about
  // a download. Once loaded it stays for the rest of the schedule.
  const modelsOnDisk = new Set(['painter'])
  /** What the user is asked, as the call that answers. */
  const cards: ((yes: boolean) => void)[] = []

  function showQuestion({ kind, requestId }: PermissionsPromptPayload) {
    const respond = questions.answer
    // Answered at once with no, without a card for the user. Of the remaining kinds only a
    // download gets one.
    if (kind === 'is-remote') respond({ requestId, result: false })
    if (kind !== 'download') return
    // A card waits until an `answer` move or `until` takes it, so work can hang on its user for as
    // long as the schedule likes.
    cards.push((yes) => {
      if (!yes) return respond({ requestId, error: 'No', cancelled: true })
      // A yes is told in two parts: first that the user has answered, then, 400 ms later, that the
      // download is done. Between them other work may want the card while this one still waits.
      respond({ requestId, answered: true })
      void clock.sleep(400).then(() => {
        // The model must be on disk before the result is told, because whoever waited may check
        // for it again at once.
        modelsOnDisk.add('animator')
        respond({ requestId, result: true })
      })
    })
  }

  function tellMissing(request: MediaRequestPayload) {
    // Other requests to the window get no answer from here.
    if (request.kind !== 'artifact-check-models') return
    const models = request.requiredModels.filter(({ model: name }) => !modelsOnDisk.has(name))
    questions.answer({ requestId: request.requestId, result: { models } })
  }

  // Called at the start and again by `newWindow`. Each call gives a new window object to the
  // running work, while cards and models on disk belong to the world and remain.
  function openWindow() {
    const window = {
      destroyed: false,
      on() {},
      push(channel: string, payload: never) {
        const { requestId } = payload as { requestId: string }
        // Confirms that the question has arrived, for each message, before any delay. The answers
        // follow later on the clock: 1 ms for a prompt, 5 for a check of models, 500 for speech.
        questions.heard(requestId)
        if (channel === 'permissions:prompt') void clock.sleep(1).then(() => showQuestion(payload))
        if (channel === 'artifact:request') void clock.sleep(5).then(() => tellMissing(payload))
        if (channel !== 'chat:ask') return
        const clip = { audioBase64: '', voice: '', engine: 'kokoro' }
        void clock.sleep(500).then(() => questions.answer({ requestId, result: clip }))
      },
    }
    work.followWindow(window as never)
  }

  const stopListening = events.onKernelEvent((event) => {
    if (event.type === 'chat-chunk') {
      const { type } = event.chunk
      // The first end of a turn counts; a later one, such as an abort behind an error, doesn't
      // replace it.
      if (type === 'finish' || type === 'abort' || type === 'error') ends[event.turnId] ??= type
    } else if (event.type === 'chat-turn-done') {
      // Relies on the closing chunk being seen before the turn is reported as done. A turn that is
      // done without one must have been stopped.
      must(event.turnId in ends || stopped.has(event.turnId), 'a chat ends with an answer, a failure or a stop')
      open.delete(event.turnId)
    } else if (event.type === 'queue-event') {
      followLine(event)
    }
  })

  /** Who has asked for the card, in this order, and hasn't had a turn yet. */
  const line: string[] = []

  /** Who asks its user something lets others go first. */
  const askers = new Set<string>()

  // Rebuilds the queue from its events alone and checks its order: with a line of x and y, a start
  // of y is a fault as long as x is neither stopped nor waiting for its user.
  function followLine({ runKey, action, position }: KernelQueueEvent) {
    const isNew = action === 'enqueued' && position !== undefined && !line.includes(runKey)
    // Nothing takes a run out of `askers` again. Having yielded once, it may be passed by others
    // for the rest of its life and isn't put in line anew.
    if (action === 'yielded') askers.add(runKey)
    else if (isNew && !askers.has(runKey)) line.push(runKey)
    // The place is -1 for a run that isn't in line. The slice below is then empty, so its start
    // can't count as overtaking.
    const place = line.indexOf(runKey)
    const overtaken = line.slice(0, Math.max(0, place)).filter((id) => !stopped.has(id) && !askers.has(id))
    must(action !== 'started' || overtaken.length === 0, `${runKey} doesn't overtake ${overtaken[0]}`)
    // Whoever has started or finished leaves the line. If it queues once more for a later step, it
    // begins at the end.
    if (place >= 0 && (action === 'started' || action === 'finished')) line.splice(place, 1)
  }

  async function startChat(config: ReturnType<typeof localModel>, steps: Step[], more: object = {}) {
    const tools = ['comfyUI', 'media', 'synthesizeTextToSpeech'].map(spec)
    const request = turnRequest(`!${JSON.stringify(steps)}`, config, { tools, mediaAgent, ...more })
    const { turnId } = await chat.submitChatTurn(request)
    // The turn counts as open until its `chat-turn-done` event, which removes it again. A `cancel`
    // move reaches it through this entry.
    open.set(turnId, () => chat.cancelChatTurn(request.conversationKey, turnId))
    return turnId
  }

  // `k` goes to the partner's server with its own service name; the other names share the main one
  // and therefore replace each other on the card.
  function local(name: string) {
    const backend = name === 'k' ? 'karvex' : 'llamaCPP'
    return localModel({ backend, modelId: name, readiness: loadOf(name) })
  }

  function loadOf(llmModelName: string) {
    return { serviceName: llmModelName === 'k' ? 'karvex-backend' : 'llamacpp-backend', llmModelName } as const
  }

  function startPicture(name: string, batchSize = 1) {
    const runId = nameOf('picture')
    const params = { prompt: '', negativePrompt: '', seed: 1, inferenceSteps: 1, width: 8, height: 8, batchSize }
    open.set(runId, () => orchestrator.cancelArtifactRun(runId))
    const run = { runId, mode: 'imageGen' as const, preset: presetOf(name), params, inputs: [] }
    // Not awaited, so the schedule goes on while the picture is queued. The final state is noted
    // whether it was made, failed or cancelled.
    void orchestrator.submitArtifactRun({ ...run, owner: { kind: 'panel' } }).then(({ state }) => {
      ends[runId] = state
      open.delete(runId)
    })
    return runId
  }

  // One counter serves all kinds, so ids can't collide. The prefix matters too: `newWindow` finds
  // the pictures by it.
  const nameOf = (kind: string) => `${kind}-${(count += 1)}`

  // For work that only has to end, no matter how; a rejection is as good as a success. Without a
  // `cancel` of its own, a cancel move marks it as stopped but doesn't shorten it.
  function during(id: string, promise: Promise<unknown>, cancel = () => {}) {
    open.set(id, cancel)
    void promise.catch(() => {}).finally(() => open.delete(id))
  }

  // Marked before the cancelling itself, because events may follow at once and the checks need to
  // know by then. An empty id, when nothing is open, matches no work.
  function cancel(id = '') {
    stopped.add(id)
    open.get(id)?.()
  }

  const service = (name = 'llamacpp-backend') => backends.service(name)!

  // Sets a move off and mostly doesn't wait for what it causes, so that the next move can fall
  // into the middle of it. Only the two moves that pass time carry the clock forward.
  async function make(next: Move) {
    switch (next.move) {
      case 'chat':
        return void (await startChat(local(next.model), next.script, { homeAgentDiagnostics: next.phone }))
      case 'cloud':
        return void (await startChat(cloudModel('http://cloud'), next.script))
      case 'agent': {
        const [sessionId, turnId] = [nameOf('agent'), nameOf('turn')]
        const modelConfig = { source: 'local', model: next.model, baseUrl: '', contextWindow: 8192 } as const
        const config = { sessionId, workspaceDir: '/', modelConfig, readiness: loadOf(next.model) }
        const turn = agents.startAgentTurn(turnId, `!${JSON.stringify(next.script)}`, config as never)
        return during(turnId, turn, () => agents.cancelAgentTurn(sessionId))
      }
      case 'picture':
        return void startPicture(next.preset, next.batchSize)
      case 'title':
        return during(
          nameOf('title'),
          chat.summarizeConversationText({
            messagesText: `!${JSON.stringify([{ do: 'say', ms: next.ms }])}`,
            model: local(next.model),
          }),
        )
      case 'choose':
        // Set before the load begins, as a request that is already on its way may meet the new
        // model from now on.
        hasChosen = true
        return during(nameOf('load'), chat.ensureChatBackendReady(loadOf(next.model)))
      case 'launch':
        return programs.willLaunch(next.launch)
      case 'cancel':
        // With three things open, a `which` of 5 cancels the one at index 2. With nothing open the
        // divisor is 1 and not 0, the index finds nothing, and `cancel` gets its default.
        return cancel([...open.keys()][next.which % Math.max(1, open.size)])
      case 'answer':
        return cards.shift()?.(next.yes)
      case 'crashChat':
        return programs.of('chat')[0]?.exit(null, 'SIGSEGV')
      case 'crashComfy':
        return endComfy()
      case 'hangComfy':
        return comfy.hang()
      case 'stop':
        return during(nameOf('stop'), service(next.service).stop())
      case 'start':
        return during(nameOf('start'), service(next.service).start())
      case 'newWindow':
        // The pictures of the one before end with it.
        for (const id of open.keys()) if (id.startsWith('picture')) stopped.add(id)
        return openWindow()
      case 'visitorLeaves':
        // Everything open now is about to be ended from outside. It has to be marked first, or its
        // missing answers would count as faults.
        for (const id of open.keys()) stopped.add(id)
        during(nameOf('visitor'), work.endWork('The visitor left'))
        // Nobody can ask for anything until it has ended.
        return clock.pass(5500, check)
      case 'install':
        // The server is stopped and kept away for 300 ms in the way an installation does it,
        // inside `betweenTurns`, while chats and pictures may already wait.
        return during(
          nameOf('install'),
          work.betweenTurns(async () => {
            await service().stop()
            await clock.sleep(300)
          }),
        )
      case 'device':
        return during(nameOf('device'), service().selectDevice(next.id))
      case 'build':
        return during(nameOf('build'), service().updateSettings({ llamaCppBuildVariant: next.variant } as never))
      case 'pass':
        // `check` goes along with the clock, so a moment in which the card is shared wrongly is
        // seen even if it is over by the end of the pass.
        return clock.pass(next.ms, check)
    }
  }

  function check() {
    must(chatModels().length === 0 || !comfy.isWorking(), 'a chat model and ComfyUI never have the card together')
    // One of each program: the other's ends when this one has loaded.
    const models = chatModels()
    // The partner's model `k` may be there beside one of the main server: `k` and `a` give 2 - 1 =
    // 1, which is allowed, while `a` and `b` give 2 and break the rule.
    must(models.length - Number(models.includes('k')) <= 1, 'a program has one chat model on the card')
  }

  // Gives up after 2000 rounds of 5 seconds, which is 10,000,000 ms on the simulated clock. A
  // title that takes `FOR_EVER` lasts far longer, so something must end it. One waiting card is
  // answered with yes in each round.
  async function until(isOver: () => boolean, what: string) {
    for (let round = 0; round < 2000 && !isOver(); round += 1) {
      cards.shift()?.(true)
      await clock.pass(5000, check)
    }
    must(isOver(), `${what} comes to an end; open: ${[...open.keys()].join(', ')}`)
  }

  /** Everything ends, and then the card does what it is asked. */
  async function finish() {
    await clock.pass(20_000, check)
    // The user ends it.
    if (comfy.isHanging()) endComfy()
    await until(() => open.size === 0, 'everything')
    // Being over for the caller isn't the end of it all: releases, reloads and unloading may
    // follow. They get ten seconds before the checks that nothing is held or queued.
    await clock.pass(10_000, check)
    must(orchestrator.turnQueueHolder() === null, 'nobody has the place')
    must(orchestrator.textRequestsOpen() + orchestrator.artifactRunsQueued() === 0, 'nothing is queued')
    must(!comfy.isWorking(), 'ComfyUI rests')
    await until(() => service(COMFY).currentStatus !== 'starting', 'a start that nobody waits for')
    // The trial below tells something only about a world that has kept the rules so far.
    if (faults.length > 0) return
    // Launches that `launch` moves have spoiled but nobody has used yet would otherwise hit the
    // last trial, which has to go well.
    programs.forgetLaunches()
    // A chat and a picture at once, neither with a fault, and with a model that needs no download.
    // Both must succeed whatever the schedule did before, and afterwards `b` has to be on the card
    // again.
    const answered = await startChat(local('b'), [])
    const picture = startPicture('2 none painter')
    await until(() => open.size === 0, 'the next work')
    await clock.pass(10_000, check)
    must(ends[answered] === 'finish', `the next chat is answered, not: ${ends[answered]}`)
    must(ends[picture] === 'completed', `the next picture is made, not: ${ends[picture]}`)
    must(chatModels().join() === 'b', `its model comes back, not: ${chatModels().join()}`)
  }

  /** In the order in which the application ends its parts. */
  async function close() {
    for (const id of open.keys()) stopped.add(id)
    for (const { abort } of agentState.turns.values()) abort.abort()
    // The servers are stopped after the work has ended. The other way round, running turns would
    // lose their server and end as failures.
    during(nameOf('close'), work.endWork('The application ends').then(backends.stop))
    await until(() => open.size === 0, 'the application')
    must(programs.running().length === 0, 'no server outlives the application')
  }

  // The clock doesn't wait for modules.
  await chat.prepareModelCalls()
  await backends.start()
  // Not awaited yet: both starts wait on the simulated clock, which stands still until the pass
  // below. Awaiting them here would wait for ever.
  const started = Promise.all([service().start(), service(COMFY).start()])
  await clock.pass(1000)
  await started
  openWindow()
  return { faults, make, settle: clock.settle, check, finish, close, stop: stopListening }
}

// A workflow without a size is worth a line each time.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

/**
 * Building blocks for the fixed schedules below. `animate` needs the model that isn't on disk, so
 * together with `paint` it brings up the question about a download.
 */
const paint = { name: 'comfyUI', input: { prompt: '', workflow: '1 none painter' } }
const animate = { name: 'comfyUI', input: { prompt: '', workflow: '1 none animator' } }
const delegated = { name: 'media', input: { request: `!${JSON.stringify([callOf(paint, animate)])}` } }
const stopChat: Move = { move: 'stop', service: 'llamacpp-backend' }
const stopComfy: Move = { move: 'stop', service: COMFY }
const picture: Move = { move: 'picture', batchSize: 1, preset: '1 none painter' }
const chatOf = (name: string, ...steps: Step[]): Move => ({ move: 'chat', phone: false, model: name, script: steps })

/**
 * A function declaration, since `delegated` above already uses it while the module loads.
 */
function callOf(...tools: Extract<Step, { do: 'call' }>['tools']): Step {
  return { do: 'call', ms: 40, tools }
}

/** Each has gone wrong once. */
const examples: [Move[], boolean][] = [
  [{ move: 'agent', model: 'a', script: [] }, { move: 'choose', model: 'a' }, stopChat, picture],
  [chatOf('a', callOf(paint)), { move: 'pass', ms: 700 }, stopComfy, chatOf('a')],
  [{ move: 'agent', model: 'a', script: [callOf(delegated)] }, chatOf('b'), stopComfy],
  [{ move: 'choose', model: 'a' }, { move: 'choose', model: 'b' }, picture],
  [{ move: 'title', model: 'a', ms: FOR_EVER }, chatOf('a')],
  [
    stopComfy,
    { move: 'launch', launch: 'refuses' },
    { move: 'pass', ms: 4000 },
    { move: 'start', service: COMFY },
    { move: 'pass', ms: 700 },
    { move: 'hangComfy' },
  ],
].map((schedule) => [schedule as Move[], false])

/**
 * Left undefined unless it is set, and then no seed is passed on, so fast-check picks one itself.
 */
const SEED = process.env.SCHEDULES_SEED

test('no order of work and faults keeps the card, or anybody waiting', async () => {
  // Each schedule runs twice over in kind: a random flag decides whether it may finish or is
  // closed in the middle of its work. The fixed examples all carry `false` and so go through
  // `finish`.
  await fc.assert(
    fc.asyncProperty(moves, fc.boolean(), async (schedule, closesEarly) => {
      // A new world for each run, also while a failing schedule is shrunk, so the outcome depends
      // on nothing but the moves.
      const world = await createWorld()
      for (const next of schedule) {
        await world.make(next)
        // Lets the promises that the move has set off run as far as they get without time passing.
        // Only then is the state fit to be checked.
        await world.settle()
        world.check()
      }
      // Closing early leaves out the wait for open work, so the application has to end while
      // chats, pictures and loads are still under way.
      if (!closesEarly) await world.finish()
      await world.close()
      world.stop()
      // Compared as a list, so a failure shows each broken rule with the moment on the simulated
      // clock at which it broke.
      expect(world.faults).toEqual([])
    }),
    { examples, numRuns: Number(process.env.SCHEDULES ?? 200), ...(SEED !== undefined && { seed: Number(SEED) }) },
  )
}, 3_600_000)
