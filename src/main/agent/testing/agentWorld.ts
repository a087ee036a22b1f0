/** Agent mode on the real runtime, event stream and queue, for tests against a model server on this machine. */
import { join } from 'node:path'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { AgentModeTurnConfig } from '../../../common/types/agent.ts'
import type { KernelEvent } from '../../../common/types/kernel.ts'
import { createEventBus } from '../../kernel/events/eventBus.ts'
import { createOrchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import { createUserWaits } from '../../kernel/orchestrator/userWaits.ts'
import { createAgentMode, type AgentModeDeps } from '../agentMode.ts'
import { textOfResult } from '../turns/translator.ts'
import type { AgentTurnEnd } from '../turns/turnEnds.ts'

interface AgentWorldOptions extends Partial<AgentModeDeps> {
  /** Of a world before: its conversations go on. */
  appData?: string
  /** Where the local server listens; asked for every request. */
  server(): string
}

export function createAgentWorld({ server, appData = temporaryFolder(), ...overrides }: AgentWorldOptions) {
  const workspace = temporaryFolder()
  const events: KernelEvent[] = []
  const eventBus = createEventBus()
  // Subscribed before the orchestrator and agent mode are built, so that nothing they send is
  // missed. `void` drops the new length that `push` returns.
  eventBus.onKernelEvent((event) => void events.push(event))
  const lines: string[] = []
  const ends: AgentTurnEnd[] = []
  const write = (message: string) => void lines.push(message)
  const log = { info: write, warn: write, error: write }
  // The queue itself is real and only what it drives is replaced: no chat is ever stopped, and an
  // artifact run ends at once as failed, without items.
  const orchestrator = createOrchestrator({
    gpu: {
      stopChatForMedia: async () => {},
      freeComfyMemory: async () => {},
      restartChatBackend: async () => {},
      chatRequestsOpen: () => 0,
    },
    runner: {
      startArtifactRun: async () => ({ state: 'failed', items: [] }),
      cancelActiveArtifactRun() {},
      artifactRunTag: () => ({ runId: '' }),
      prepareRunModels: async () => ({ state: 'ready' }),
    },
    events: eventBus,
    warn: write,
  })
  const userWaits = createUserWaits(orchestrator)
  const agentMode = createAgentMode({
    dataFolder: () => appData,
    workerEntry: join(import.meta.dirname, '..', 'toolbox', 'worker.ts'),
    unfinishedNotes: join(appData, 'unfinished'),
    isPackaged: true,
    readDocumentText: async () => '',
    findShell: async () => undefined,
    forgetDeletedSessions: async () => {},
    isDeveloperMode: () => false,
    // `server()` is called inside the request, so a server that has moved to another port between
    // two requests is still reached. The address comes from here, not from the `baseUrl` of the
    // turn's config.
    createModelFetch: () => (request) => fetch(`${server()}/v1/chat/completions`, request),
    modelLimits: () => ({}),
    isDraftModelLoaded: () => false,
    canSearchWeb: () => false,
    preview: { closeServer: async () => {}, closeBrowser: async () => {} },
    builtIn: [],
    mcpCapability: (serverId) => ({ id: `mcp:${serverId}`, label: serverId, summary: serverId }),
    queue: orchestrator,
    withoutModel: orchestrator.withoutModel,
    events: eventBus,
    readiness: { makeTurnReady: async () => {} },
    missingChatModels: async () => [],
    requestDownloadConsent: async () => {},
    noteAnswerTurn() {},
    reportAgentTurnEnd: (end) => void ends.push(end),
    rejectPendingToolCalls() {},
    log,
    ...overrides,
  })
  // Counts per world: a second world on the same `appData` begins again with `turn-1`.
  let turns = 0

  // The changes are laid over the defaults one level deep, so a test that passes `modelConfig` has
  // to give all of it. Without another `sessionId`, turns of one world belong to the same session.
  function configOf(changes: Partial<AgentModeTurnConfig> = {}): AgentModeTurnConfig {
    return {
      sessionId: 'zmbx-agent-1',
      workspaceDir: workspace,
      modelConfig: { source: 'local', model: 'maker---model.gguf', baseUrl: server(), contextWindow: 32_768 },
      capabilities: [],
      ...changes,
    }
  }

  /** Runs a turn to its end. Gives what it answered and what the window was told. */
  async function run(prompt: string, changes?: Partial<AgentModeTurnConfig>) {
    const turnId = `turn-${(turns += 1)}`
    const answer = await agentMode.startAgentTurn(turnId, prompt, configOf(changes))
    // Read only after the turn has settled. Events that arrive later are missing here, but
    // `toldOf` can be asked again with the same id.
    return { answer, ...toldOf(turnId) }
  }

  // Works on what `events` holds at the moment of the call. Events without a `turnId` belong to no
  // turn and are passed over; for an unknown id the lists are empty and `last` is undefined.
  function toldOf(turnId: string) {
    const own = events.filter((event) => 'turnId' in event && event.turnId === turnId)
    const chunks = own.flatMap((event) => (event.type === 'agent-chunk' ? [event.chunk] : []))
    return {
      chunks,
      states: own.flatMap((event) => (event.type === 'agent-turn-state' ? [event.state] : [])),
      text: chunks.map((chunk) => (chunk.type === 'text-delta' ? chunk.delta : '')).join(''),
      /** What each tool call came to, in order. */
      results: chunks.flatMap((chunk) =>
        chunk.type === 'tool-output-available'
          ? [textOfResult(chunk.output)]
          : chunk.type === 'tool-output-error'
            ? [`Error: ${chunk.errorText}`]
            : [],
      ),
      errors: chunks.flatMap((chunk) => (chunk.type === 'error' ? [chunk.errorText] : [])),
      last: own.at(-1)?.type,
    }
  }

  return {
    ...agentMode,
    orchestrator,
    userWaits,
    appData,
    workspace,
    events,
    onKernelEvent: eventBus.onKernelEvent,
    lines,
    ends,
    configOf,
    run,
    toldOf,
  }
}

/** One answer of the model after another, as the fake model server understands them. */
export function answers(...steps: string[]): string {
  // A single step stays as it is; `answers('a', 'b')` gives the lines `a`, `!then` and `b`.
  return steps.join('\n!then\n')
}

export function call(tool: string, input: object): string {
  // JSON writes a line break inside a string as `\n`, so the call stays on one line and its input
  // can't be taken for a `!then` between steps.
  return `!call ${tool} ${JSON.stringify(input)}`
}
