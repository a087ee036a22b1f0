/**
 * The runtime sessions behind agent sessions. The one built last stays alive, so that the next turn goes on with it; a
 * turn whose configuration differs gets another. A turn that waits for its user keeps its session beside a newer one.
 */
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  AgentSession,
  AgentSessionEvent,
  DefaultResourceLoader,
  ExtensionFactory,
} from '@mariozechner/pi-coding-agent'
import { abortable } from '../../../common/lib/abortable.ts'
import { enabledCapabilityIds } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { failure, type TextCode } from '../../../common/lib/codedTexts.ts'
import type { AgentModeTurnConfig } from '../../../common/types/agent.ts'
import type { ChatModelConfig, ModelLimits } from '../../../common/types/chat.ts'
import { pathInside, realPathOf } from '../../kernel/files/folderPaths.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import type { AgentTracing } from '../../observability/tracing/agentRun.ts'
import { briefly, LOG_SOURCE, type AgentLog } from '../agentLog.ts'
import type { ActiveSession, AgentState, ModelLine, UsageTotals } from '../agentState.ts'
import type { CapabilityHost } from '../capabilities/capability.ts'
import type { CapabilityResolution } from '../capabilities/registry.ts'
import { compactionSettings, contextWindowOf } from '../runtime/budgets.ts'
import { timeAnswer } from '../runtime/callStats.ts'
import { createContextFit, type ContextFit } from '../runtime/contextFit.ts'
import { agentFolder, loadAgentRuntime, type AgentRuntime } from '../runtime/loadRuntime.ts'
import { createModelCalls, unanswered, type ModelCalls, type SendModelRequest } from '../runtime/modelCalls.ts'
import { createRunToEnd } from '../runtime/runToEnd.ts'
import { createTokenMeasure } from '../runtime/tokenMeasure.ts'
import { runOnlyWholeCalls } from '../runtime/wholeCalls.ts'
import type { FindShell } from '../toolbox/hostShell.ts'
import type { ReadDocumentText } from '../toolbox/readableText.ts'
import { SANDBOX_SKILLS_DIR } from '../toolbox/sandbox.ts'
import { createAgentToolAccess, type AgentToolAccess } from '../toolbox/toolAccess.ts'
import { stoppable } from '../tools/agentTool.ts'
import { buildSkillsPromptSection, writeAgentSkills } from '../tools/skills.ts'
import { TURN_CANCELLED } from '../turns/modelCheck.ts'
import { chatModelOf, copySampling, createRuntimeModel } from './agentModel.ts'
import { createExtensionUi } from './extensionUi.ts'
import type { SessionPointers } from './pointers.ts'
import { cutTornLine, keepWhole } from './sessionFile.ts'
import { buildWorkspaceInstructions } from './workspaceInstructions.ts'

/**
 * What the application lends to the sessions. Folder, developer mode, limits and draft model are
 * functions because they are asked when they are needed, and a session can outlive an earlier
 * answer.
 */
export interface SessionsDeps extends Pick<Orchestrator, 'withoutModel'> {
  /** For everything that agent mode keeps. A visitor of a Shared Use station has one of their own. */
  dataFolder(): string
  /**
   * Not read by the sessions themselves: the whole of these dependencies is handed on to the tool
   * access.
   */
  workerEntry: string
  /** See unfinished.ts. */
  unfinishedNotes: string
  readDocumentText: ReadDocumentText
  /** For commands on the real computer. */
  findShell: FindShell
  isDeveloperMode(): boolean
  /** Sends requests of that model, wherever its server is at the time. */
  createModelFetch(
    model: ChatModelConfig,
    options: { conversationKey: string; needsTools: true; onFailure(code: TextCode): void },
  ): SendModelRequest
  /** What the model's server has told of it so far. */
  modelLimits(model: ChatModelConfig): ModelLimits
  /**
   * Asked whenever the extra fields of a request are gathered. While it says no,
   * `num_assistant_tokens` is left out for the backend that knows it.
   */
  isDraftModelLoaded(): boolean
  /** A session has the tool for it from its start on, or never. */
  canSearchWeb(): boolean
  /**
   * Its mere presence also makes a llama.cpp server send timings with its tokens, by way of
   * `copySampling`.
   */
  tracing?: AgentTracing
  resolveCapabilities(host: CapabilityHost, enabled: string[], signal?: AbortSignal): Promise<CapabilityResolution>
  /** Tools of the session that wait for the window get an answer now. */
  rejectPendingToolCalls(reason: string, sessionId: string): void
  log: AgentLog
}

export type Sessions = ReturnType<typeof createSessions>

/** A model that fails is tried again, with longer and longer pauses. */
const RETRY = { enabled: true, maxRetries: 3, baseDelayMs: 1000, provider: { maxRetries: 0 } }
/**
 * Gives a command that rejects when it is called, so the extension that asked gets an error and
 * the live session stays as it is.
 */
const NOT_IN_AGENT_MODE = (action: string) => async () => {
  throw new Error(`'${action}' is not available in Zembrix's agent mode.`)
}

/**
 * `state` is shared with the turns: `active` is the session that the next turn may reuse, and
 * `turns` finds the running turn by the session's id. The functions below look the turn up
 * whenever they need it, because a session outlives the turn that it was built for.
 */
export function createSessions(deps: SessionsDeps, state: AgentState, pointers: SessionPointers) {
  const { log } = deps
  // Made with the first session, as it needs the loaded runtime, and shared by those after it.
  // Each session opens an address of its own in it and closes that when it ends.
  let modelCalls: ModelCalls | undefined

  /** The session for a turn, reused or new. */
  async function ensureSession(submitted: AgentModeTurnConfig, signal: AbortSignal): Promise<ActiveSession> {
    // The policy comes before the key. Otherwise a session with the host shell would be found
    // again by the same settings after developer mode was switched off.
    const config = withShellPolicy(submitted)
    const configKey = configKeyOf(config) + deps.canSearchWeb()
    const { active } = state
    // The same key isn't enough: a capability that was down when the session was built, and is up
    // by now, has tools that this session never got.
    if (active?.configKey === configKey && !active.lacksTools()) {
      reapplySession(active, config)
      return active
    }
    // The turn that waits for its user still runs on it, and ends it when it is over itself.
    if (active && state.turns.get(active.sessionId)?.live === active) state.active = undefined
    // It may have much to remember, and a stop doesn't wait for that.
    await abortable(endActiveSession(), signal, TURN_CANCELLED)
    // `active` is already empty here, so when the build fails or is stopped, the next turn finds
    // no session and builds one.
    state.active = await createSession(config, configKey, signal)
    return state.active
  }

  /** The window remembers the choice also after developer mode was switched off. */
  function withShellPolicy(config: AgentModeTurnConfig): AgentModeTurnConfig {
    if (!config.unsandboxed || deps.isDeveloperMode()) return config
    log.warn('agent tools: host shell requested but developer mode is off — sandboxed', LOG_SOURCE)
    return { ...config, unsandboxed: false }
  }

  // The order follows from what each step needs. The capabilities decide on skills and tools, the
  // model needs the line and the limits, the settings read messages from the opened session file,
  // and the runtime's session takes all of these.
  async function createSession(
    config: AgentModeTurnConfig,
    configKey: string,
    signal: AbortSignal,
  ): Promise<ActiveSession> {
    const { sessionId, modelConfig } = config
    // The real path, because the stored pointer is compared with it letter by letter: a folder
    // opened through a symbolic link still finds its conversation.
    const workspaceDir = await realWorkspace(config.workspaceDir)
    state.lastSessionId = sessionId
    const agentDir = agentFolder(deps.dataFolder())
    const runtime = await loadAgentRuntime(agentDir)
    const calls = (modelCalls ??= createModelCalls(runtime))

    // This one object goes to the capabilities and into `live`. `reapplySession` therefore changes
    // it in place, as a new object wouldn't reach a capability that holds this one.
    const host = hostOf(config, workspaceDir, agentDir)
    const capabilities = await deps.resolveCapabilities(host, enabledCapabilityIds(config), signal)
    // The stop has also ended the start of its tools.
    if (signal.aborted) throw new Error(TURN_CANCELLED)
    logCapabilities(capabilities)
    const skills = await writeAgentSkills(skillsFolder(agentDir), capabilities.skillSources, log.warn)
    const line = connect({ isWorthRetry: true }, config)
    // One for the session, shared by the model, the limits, the compaction, the context fit and
    // the events, so that what one of them learns counts for the others.
    const measure = createTokenMeasure()
    // What the server says of its context window comes first. Only when it says nothing does the
    // measure's `refused()` take its place.
    const limits = () => {
      const told = deps.modelLimits(chatModelOf(modelConfig, config.readiness))
      return { ...told, contextWindow: told.contextWindow ?? measure.refused() }
    }
    // The requests and `live.sampling` share this object, so a change made to it in place reaches
    // the next request.
    const sampling = copySampling(modelConfig, deps.tracing !== undefined)
    const { model, authStorage, modelRegistry, close } = createRuntimeModel(modelConfig, {
      runtime,
      calls,
      sessionId,
      send: sendFor(sessionId, line),
      limits,
      measure,
      sampling,
      isDraftModelLoaded: deps.isDraftModelLoaded,
    })
    // `ownSession` is spread last, so what it names wins over the folder, the shell choice and the
    // skills given before it.
    const access = createAgentToolAccess(
      { workspaceDir, unsandboxed: config.unsandboxed === true, skills, ...capabilities.ownSession },
      { ...deps, runtime },
    )
    // From here on a failure has to give back the tool access and the model's address, because no
    // `live` session exists yet that somebody else could dispose of.
    try {
      // Nothing when the conversation is new, belongs to another folder or has lost its file.
      // `planPending` below relies on that: a conversation that is resumed doesn't wait for a plan
      // again.
      const stored = pointers.sessionFileOf(sessionId, workspaceDir)
      const sessionManager = openSessionFile(runtime, access.cwd, stored, sessionId)
      // Replaces the way entries are written, so it comes before the runtime's session can append
      // one. The function it returns is kept for `dispose`, which tries once more if the last
      // write failed.
      const finishFile = keepWhole(sessionManager, (error) =>
        log.warn(`session file not written: ${extractMessage(error)}`, LOG_SOURCE),
      )
      const settingsManager = runtime.SettingsManager.inMemory({ retry: RETRY })
      // Read from the session manager, since the session itself is built only further down, and
      // afresh with each call, as the conversation grows.
      const said = () => messagesIn(sessionManager)
      const window = () => contextWindowOf(modelConfig, limits())
      // Worked out whenever the runtime asks. A fixed value would miss a context window that the
      // server tells later and the length the conversation has reached by then.
      settingsManager.getCompactionSettings = () =>
        compactionSettings(window(), { ...runtime, measure, messages: said() })
      const fit = createContextFit({ measure, window, said })
      // An answer with `x-should-retry: false` makes `sendFor` clear `isWorthRetry`, and the
      // runtime then finds retries switched off. The next request sets it back before it is sent.
      settingsManager.getRetrySettings = () => ({ ...RETRY, enabled: line.isWorthRetry })
      // All skills are written to disk and given to the tools, but the prompt names only these.
      const announced = skills.filter(({ name }) => capabilities.announcedSkillNames.includes(name))
      // The loader gets the real folder, because it looks for context files there. The session
      // gets `access.cwd`, the folder as the tools see it, and the paths of those files are
      // translated to match.
      const resourceLoader = new runtime.DefaultResourceLoader({
        cwd: workspaceDir,
        agentDir,
        settingsManager,
        ...noDiscovery,
        ...promptOf(config, capabilities, [
          buildWorkspaceInstructions({
            cwd: access.cwd,
            ...(modelConfig.source === 'local' && { workspaceDir }),
            unsandboxed: config.unsandboxed === true,
          }),
          buildSkillsPromptSection(announced, host.skillsRoot),
        ]),
        agentsFilesOverride: ({ agentsFiles }) => ({
          agentsFiles: capabilities.ownSession ? [] : ownContextFiles(agentsFiles, workspaceDir, access.cwd),
        }),
        extensionFactories: [
          ...capabilities.extensionFactories,
          access.extension,
          runOnlyWholeCalls,
          fit.extension,
          endWithTurn(sessionId),
        ],
        // The runtime keeps the first tool of a name, and here the later one is to win.
        extensionsOverride: (loaded) => ({ ...loaded, extensions: loaded.extensions.toReversed() }),
      })
      // The loader reads its extensions here. Asked earlier, it would have none, and their tools
      // would be missing from the names given to the session.
      await resourceLoader.reload()
      const extensions = resourceLoader.getExtensions()
      // An extension that fails to load costs only itself: it is logged and the session is built
      // without it.
      for (const { error } of extensions.errors) log.warn(`extension error: ${briefly(error)}`, LOG_SOURCE)

      const { session } = await runtime.createAgentSession({
        cwd: access.cwd,
        agentDir,
        model,
        authStorage,
        modelRegistry,
        settingsManager,
        resourceLoader,
        sessionManager,
        customTools: access.definitions.map((tool) =>
          stoppable({
            ...tool,
            // Only the tools of the agent itself run inside `withoutModel`; those that extensions
            // bring are not wrapped here.
            execute: (...given) => deps.withoutModel(sessionId, () => tool.execute(...given)),
          }),
        ),
        tools: [
          ...access.definitions.map(({ name }) => name),
          ...extensions.extensions.flatMap((extension) => [...extension.tools.keys()]),
        ],
      })
      const live: ActiveSession = {
        configKey,
        sessionId,
        workspaceDir,
        session,
        measure,
        runToEnd: createRunToEnd(session),
        // True as soon as one capability that was down at the start no longer says so. One without
        // `isDown` counts as up.
        lacksTools: () => capabilities.resolved.some(({ wasDown, capability }) => wasDown && !capability.isDown?.()),
        host,
        line,
        usage: usageSoFar(session),
        planPending: capabilities.planHandoff !== undefined && stored === undefined,
        ...(sampling && { sampling }),
        ...(config.planningThinkingOnly && capabilities.planningEnd && { planningEnd: capabilities.planningEnd }),
        ...(capabilities.planHandoff && { planHandoff: capabilities.planHandoff }),
        // The file comes first, while nothing of the session has been taken down.
        async dispose() {
          finishFile()
          await dispose(live, access, close)
        },
      }
      await startExtensions(live)
      // An extension that registers a provider has the runtime look the model up again.
      session.agent.state.model = model
      // Filters the tools that are active at this moment, so it has to follow the start of the
      // extensions, which may add some.
      hideTools(session, capabilities.dormantToolNames)
      letNewToolsCountAtOnce(session)
      followEvents(live, fit)
      // Last, so that a build that failed doesn't overwrite the pointer to an earlier
      // conversation.
      savePointer(live)
      return live
    } catch (error) {
      access.dispose()
      close()
      throw error
    }
  }

  // Used for writing the skills and for telling where they are, so that both name the same folder.
  const skillsFolder = (agentDir: string) => join(agentDir, 'skills')

  // `skillsRoot` is the skills folder as the tools see it: the real one with the host shell,
  // otherwise the one inside the sandbox. The context window is settled here for the life of the
  // host, with the configured one where the server has told none.
  function hostOf(config: AgentModeTurnConfig, workspaceDir: string, agentDir: string): CapabilityHost {
    const { sessionId, toolSpecs = [], modelConfig, readiness, embeddingModel, embeddingBackend = 'llamaCPP' } = config
    return {
      sessionId,
      workspaceDir,
      toolSpecs,
      agentDir,
      skillsRoot: config.unsandboxed ? skillsFolder(agentDir) : SANDBOX_SKILLS_DIR,
      contextWindow: deps.modelLimits(chatModelOf(modelConfig, readiness)).contextWindow ?? modelConfig.contextWindow,
      ...(embeddingModel && { embeddingModel, embeddingBackend }),
      ...mediaOf(config),
    }
  }

  function logCapabilities({ resolved, dormantIds }: CapabilityResolution) {
    const ids = resolved.map(({ capability }) => capability.id).join(', ') || 'none'
    const dormant = dormantIds.length > 0 ? ` (dormant: ${dormantIds.join(', ')})` : ''
    log.info(`capabilities: ${ids}${dormant}`, LOG_SOURCE)
  }

  /** Every request first takes back the place in the queue that its turn may have given away for a question. */
  function sendFor(sessionId: string, line: ModelLine): SendModelRequest {
    // Looks up the turn and `line.send` with each request, since both change from turn to turn
    // while the session stays.
    return async (request) => {
      const turn = state.turns.get(sessionId)
      const stopped = turn?.abort.signal
      // Either signal may be missing. With none, `AbortSignal.any` gets an empty list and gives a
      // signal that never aborts.
      const signals = [request.signal, stopped].filter((signal) => signal instanceof AbortSignal)
      const signal = AbortSignal.any(signals)
      // What the request before this one left behind must not count for it.
      line.failure = undefined
      line.isWorthRetry = true
      try {
        // Before the place in the queue is taken back, so that a stopped turn doesn't take one.
        signal.throwIfAborted()
        await turn?.reclaim?.()
        // Taken after the wait for the queue, which thus doesn't count as time of the model.
        const startedAt = Date.now()
        turn?.trace?.noteRequest(request.body)
        const response = await line.send({ ...request, signal })
        line.isWorthRetry = response.headers.get('x-should-retry') !== 'false'
        return turn?.trace ? timeAnswer(response, startedAt, turn.trace.noteCallStats) : response
      } catch (error) {
        // A stop has to reach the runtime as an error. Any other failure is kept on the line and
        // handed back as an answer made from it.
        if (signal.aborted) throw error
        line.failure = error
        return unanswered(error)
      }
    }
  }

  /** The runtime goes on by itself a moment after it has compacted, also when the turn was stopped in between. */
  function endWithTurn(sessionId: string): ExtensionFactory {
    return (api) => {
      api.on('context', (_event, context) => {
        // No turn counts as stopped too: what the runtime begins by itself after the turn has gone
        // ends here, before the model is asked.
        if (state.turns.get(sessionId)?.abort.signal.aborted ?? true) context.abort()
      })
    }
  }

  /** One for each turn: a key that was corrected in the settings counts from the next one on. */
  function connect(
    line: Omit<ModelLine, 'send'>,
    { sessionId, modelConfig, readiness }: AgentModeTurnConfig,
  ): ModelLine {
    // The new sender is put on the line that was given, not on a copy, because `sendFor` and the
    // retry settings hold that object. `onFailure` writes to the same one.
    const send = deps.createModelFetch(chatModelOf(modelConfig, readiness), {
      conversationKey: sessionId,
      needsTools: true,
      onFailure(code) {
        line.failure = failure(code)
      },
    })
    return Object.assign(line, { send })
  }

  function openSessionFile(runtime: AgentRuntime, cwd: string, stored: string | undefined, sessionId: string) {
    const folder = join(deps.dataFolder(), 'pi', 'sessions')
    if (!stored) return runtime.SessionManager.create(cwd, folder)
    // Before the file is opened, as the runtime would append its next entry to the torn line.
    cutTornLine(stored)
    log.info(`resumed Pi session ${sessionId} (${stored})`, LOG_SOURCE)
    return runtime.SessionManager.open(stored, folder, cwd)
  }

  async function startExtensions(live: ActiveSession) {
    const { session, sessionId } = live
    // Between turns there is nobody to tell, and the notice goes only into the log.
    const tell = (text: string) => state.turns.get(sessionId)?.notice?.(text)
    // The runtime's own UI is fetched before the new one is bound, because the new one falls back
    // on it for whatever it doesn't define.
    await session.bindExtensions({
      uiContext: createExtensionUi(session.extensionRunner.getUIContext(), tell, log),
      commandContextActions: {
        waitForIdle: () => session.agent.waitForIdle(),
        async reload() {
          await session.reload()
          session.modelRegistry.refresh()
        },
        newSession: NOT_IN_AGENT_MODE('new session'),
        fork: NOT_IN_AGENT_MODE('fork'),
        navigateTree: NOT_IN_AGENT_MODE('navigate tree'),
        switchSession: NOT_IN_AGENT_MODE('switch session'),
      },
      shutdownHandler() {
        log.info('extension requested shutdown; ending the agent session', LOG_SOURCE)
        void endActiveSession()
      },
      onError: (error) => log.warn(`extension error: ${briefly(error)}`, LOG_SOURCE),
    })
  }

  function followEvents(live: ActiveSession, fit: ContextFit) {
    const { session, measure } = live
    session.subscribe((event) => {
      // Counted also when no turn listens. What was in the file before is already in `usageSoFar`,
      // so nothing is added twice.
      if (event.type === 'message_end') addUsage(live.usage, event.message)
      const told = event.type === 'compaction_end' && event.result ? withTrueSizes(event, event.result) : event
      state.turns.get(live.sessionId)?.onEvent?.(told)
    })

    function withTrueSizes(event: CompactionEnd, result: NonNullable<CompactionEnd['result']>) {
      // The larger of the runtime's figure and the measured one: an estimate of 30,000 tokens
      // beside a measured 42,000 is told as 42,000.
      const tokensBefore = Math.max(result.tokensBefore, measure.newest())
      return { ...event, result: { ...result, tokensBefore }, estimatedTokensAfter: fit.sizeOf(session.messages) }
    }
  }

  function savePointer({ sessionId, workspaceDir, session }: ActiveSession) {
    // An empty path makes `sessionFileOf` begin anew, since there is no file to go on with.
    pointers.save({ sessionId, workspaceDir, sessionFilePath: session.sessionFile ?? '', updatedAt: Date.now() })
  }

  /** What belongs to the turn and not to the session: its key and its media specialist. */
  function reapplySession(live: ActiveSession, config: AgentModeTurnConfig) {
    connect(live.line, config)
    // `mediaOf` names `mediaAgent` even when the turn has none, which wipes the one of the turn
    // before.
    Object.assign(live.host, mediaOf(config))
  }

  /** Called when a turn has ended: nobody else ends a session that was kept only for it. */
  async function releaseTurnSession(live: ActiveSession) {
    // The active session is left alive for the next turn. Any other was set aside by
    // `ensureSession` while its turn still ran on it.
    if (live !== state.active) await live.dispose()
  }

  async function endActiveSession() {
    const { active } = state
    // Emptied before the wait, so that a second call in the meantime doesn't dispose of the same
    // session again.
    state.active = undefined
    await active?.dispose()
  }

  // Calls that wait for the window are answered first. Then the extensions say goodbye while their
  // session still works, and only after that is it disposed of. The first two steps after the
  // answer catch their own errors, so that a failing extension doesn't keep the tools and the
  // model's address from being released.
  async function dispose({ session, sessionId }: ActiveSession, access: AgentToolAccess, close: () => void) {
    deps.rejectPendingToolCalls('Agent session ended.', sessionId)
    try {
      const { extensionRunner } = session
      if (extensionRunner.hasHandlers('session_shutdown')) {
        await extensionRunner.emit({ type: 'session_shutdown', reason: 'quit' })
      }
    } catch (error) {
      log.warn(`extension shutdown failed: ${briefly(extractMessage(error))}`, LOG_SOURCE)
    }
    try {
      session.dispose()
    } catch (error) {
      log.warn(`failed to dispose agent session: ${extractMessage(error)}`, LOG_SOURCE)
    }
    access.dispose()
    close()
  }

  return { ensureSession, reapplySession, releaseTurnSession, endActiveSession, savePointer }
}

type LoaderOptions = ConstructorParameters<typeof DefaultResourceLoader>[0]

/** Nothing is found by itself: what lies in the workspace must not steer the runtime. */
const noDiscovery = {
  noExtensions: true,
  noSkills: true,
  noThemes: true,
  noPromptTemplates: true,
  // The agent's own skills reach the model through a section of the prompt instead.
  skillsOverride: () => ({ skills: [], diagnostics: [] }),
} satisfies Partial<LoaderOptions>

function promptOf(
  { instructions = '' }: AgentModeTurnConfig,
  { ownSession, dormantPromptSection }: CapabilityResolution,
  [workspace, skills]: [workspace: string, skills: string],
): Pick<LoaderOptions, 'systemPromptOverride' | 'appendSystemPromptOverride'> {
  const own = instructions.trim()
  // A capability with a session of its own replaces the whole system prompt and appends nothing.
  // Instructions made of blanks alone are empty after `trim`, and the workspace section is used.
  if (ownSession) return { systemPromptOverride: () => own || workspace, appendSystemPromptOverride: () => [] }
  const sections = [workspace, skills, dormantPromptSection, own].filter(Boolean)
  // `undefined` leaves the runtime its built-in prompt, whatever the loader may have found, and
  // the sections follow it. The user's instructions come last.
  return { systemPromptOverride: () => undefined, appendSystemPromptOverride: () => sections }
}

/** The runtime also reads those of the folders above, which are none of the agent's business. */
function ownContextFiles(files: { path: string; content: string }[], workspaceDir: string, cwd: string) {
  return files.flatMap(({ path, content }) => {
    // Both sides are real paths, so a link can't make a file outside the workspace look as if it
    // were inside. With the folder `/home/app` and the cwd `/work`, `/home/app/docs/AGENTS.md`
    // becomes `/work/docs/AGENTS.md`.
    const below = pathInside(workspaceDir, realPathOf(path))
    return below ? [{ path: join(cwd, below), content }] : []
  })
}

async function realWorkspace(folder: string): Promise<string> {
  // A folder that can't be looked at counts as missing, and so does a path that leads to a file.
  const isFolder = await stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  )
  if (!isFolder) throw new Error(`Workspace folder does not exist: ${folder}`)
  return realpath(folder)
}

/** Whatever is missing here may change without costing the session. */
function configKeyOf(config: AgentModeTurnConfig): string {
  const { modelConfig } = config
  // A local server may come back at another address without costing the session, as `connect`
  // makes a new sender for each turn. A cloud model goes into the key whole.
  const { baseUrl: _, ...localModel } = modelConfig.source === 'local' ? modelConfig : { baseUrl: '' }
  // Defaults are filled in, so that a field left out and one set to its default give the same key:
  // `unsandboxed` missing or `false` both end up as `false`.
  return JSON.stringify([
    config.sessionId,
    config.workspaceDir,
    modelConfig.source === 'local' ? localModel : modelConfig,
    config.toolSpecs ?? [],
    config.instructions ?? '',
    enabledCapabilityIds(config),
    config.unsandboxed ?? false,
    config.planningThinkingOnly ?? false,
    config.embeddingModel ?? '',
    config.embeddingBackend ?? '',
  ])
}

function mediaOf(config: AgentModeTurnConfig): Pick<CapabilityHost, 'mediaAgent' | 'chatModel' | 'keepModelsLoaded'> {
  return {
    mediaAgent: config.mediaAgent,
    chatModel: chatModelOf(config.modelConfig, config.readiness),
    keepModelsLoaded: config.keepModelsLoaded ?? false,
  }
}

function hideTools(session: AgentSession, names: string[]) {
  if (names.length === 0) return
  // The hidden tools are only inactive. They stay registered and can be switched on later in the
  // session.
  session.setActiveToolsByName(session.getActiveToolNames().filter((name) => !names.includes(name)))
}

/** The runtime would offer a tool that was switched on in the middle of a turn only from the next prompt on. */
function letNewToolsCountAtOnce({ agent }: AgentSession) {
  // The hook that was there runs first and its answer is passed on untouched. Tools and prompt are
  // read after it, when whatever the call switched on is in place.
  const afterToolCall = agent.afterToolCall?.bind(agent)
  agent.afterToolCall = async (call, signal) => {
    const changed = await afterToolCall?.(call, signal)
    call.context.tools = agent.state.tools.slice()
    call.context.systemPrompt = agent.state.systemPrompt
    return changed
  }
}

type CompactionEnd = Extract<AgentSessionEvent, { type: 'compaction_end' }>
type RuntimeMessage = AgentSession['messages'][number]

function messagesIn(sessionManager: AgentSession['sessionManager']): RuntimeMessage[] {
  // Only the branch that the conversation is on now, as that is what the model gets to read.
  // Entries that are no messages are left out.
  return sessionManager.getBranch().flatMap((entry) => (entry.type === 'message' ? [entry.message] : []))
}

function usageSoFar({ sessionManager }: AgentSession): UsageTotals {
  const usage = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0, costUsd: 0 }
  // All entries, also those of branches that were left, because their tokens were spent as well.
  for (const entry of sessionManager.getEntries()) if (entry.type === 'message') addUsage(usage, entry.message)
  return usage
}

function addUsage(totals: UsageTotals, message: RuntimeMessage) {
  // Only answers of the model carry usage. Each request counts its whole input again: two answers
  // with 1,200 and 1,500 input tokens add up to 2,700.
  if (message.role !== 'assistant') return
  const { input, output, cacheRead, cacheWrite, cost } = message.usage
  totals.inputTokens += input
  totals.outputTokens += output
  totals.cacheReadTokens += cacheRead
  totals.cacheWriteTokens += cacheWrite
  totals.costUsd += cost.total
}
