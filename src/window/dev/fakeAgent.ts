/**
 * An agent at work, for the window without its main process. The address may ask for more: `?steps=200` for the tool calls of a
 * turn, `?sessions=500` for a long history, each session with the steps of `?history=1000`, which say
 * `?bytes=2000` more.
 */
import type { AgentSessionRecordWire } from '../../common/types/agent.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'
import { fakeAgentEngine, type FakeAgentEngine } from '../testing/agentEngine.ts'
import type { FakeHostApi } from '../testing/hostApi.ts'

const address = new URLSearchParams(location.search)
const WORKSPACE = '/home/you/Documents/open-day'
/**
 * Milliseconds between the stages of a turn. `??` replaces only an absent parameter, so `?pause=0`
 * means no waiting and not 400.
 */
const PAUSE_MS = Number(address.get('pause') ?? 400)

/**
 * Live turns and the history both go through this list and begin again at its end: step 5 takes
 * entry 5 % 4 = 1, which is `read`.
 */
const CALLS: [tool: string, input: Record<string, unknown>, says: string][] = [
  ['ls', { path: '.' }, 'notes.md\nprogramme.docx\nindex.html'],
  ['read', { path: 'notes.md' }, 'Open day, 14 June. Boats leave every half hour.'],
  ['bash', { command: 'unzip -p programme.docx word/document.xml' }, 'Soup on the jetty at six'],
  [
    'edit',
    { path: 'index.html', edits: [{ oldText: '<ul>', newText: '<ul>\n  <li>Soup on the jetty at six</li>' }] },
    'Edited index.html',
  ],
]

export function fakeAgent(host: FakeHostApi): void {
  // The callback names `engine` inside its own initialiser, which holds as long as no turn begins
  // before the assignment. `work` isn't awaited, so turns of several sessions can overlap.
  const engine = fakeAgentEngine({ onTurn: (sessionId) => void work(engine, sessionId) })
  engine.connect(host)
  for (const record of history()) engine.records.set(record.id, record)
  // The engine's answers are spread first, so an entry written below wins over one of the same
  // name.
  host.answer({
    ...engine.answers,
    // Whatever is asked for, the folder chosen is the workspace that the history's sessions use
    // too.
    showOpenDialog: () => ({ canceled: false, filePaths: [WORKSPACE] }),
    'agentMode:listCapabilities': () => CAPABILITIES,
    'mcp:listServers': () => [
      { id: 'weather', name: 'weather', instructions: 'Ask for the hours of sun before you plan anything outdoors.' },
      { id: 'library', name: 'library' },
    ],
  })
}

const CAPABILITIES = [
  [
    'web-debug',
    'Web debugging',
    'Open pages from the workspace in a real browser, play-test them and read their console.',
  ],
  ['web', 'Web access', 'Search the web and read public pages, e.g. to fetch current news or documentation.'],
  [
    'media',
    'Media generation',
    'Generate and transform images, videos and 3D models; results are saved into the workspace.',
  ],
  ['rag', 'Document search', 'Answer questions about large documents by searching them instead of reading them whole.'],
  ['notify', 'Channel notifications', 'Sends the user a notification on their Home Agent channel.'],
].map(([id = '', label = '', summary = '']) => ({ id, label, summary, requires: [], commands: [] }))

/**
 * Plays one turn: thoughts and tool calls, then a text word by word, then the usage. The turn may
 * end during any of the waits, so chunks go through `say`, which drops them once the engine has no
 * turn id for the session.
 */
async function work(engine: FakeAgentEngine, sessionId: string): Promise<void> {
  const isOver = () => engine.turnIdOf(sessionId) === undefined
  const say = (...chunks: ZmbxUiMessageChunk[]) => isOver() || engine.say(sessionId, ...chunks)
  await pause()
  // The chunk is built even when the turn is over and its id is undefined; `say` then drops it.
  say({ type: 'start', messageId: `${engine.turnIdOf(sessionId)}-assistant` }, { type: 'start-step' })
  // The default of 5 steps gives ls, read, bash, edit and ls again, with a thought before steps 0
  // and 4.
  for (let step = 0; step < Number(address.get('steps') ?? 5) && !isOver(); step++) {
    const [toolName, input, output] = CALLS[step % CALLS.length]!
    const toolCallId = `call${step}`
    if (step % 4 === 0) {
      const id = `thought${step}`
      const reasoningStarted = Date.now()
      say({ type: 'reasoning-start', id, providerMetadata: { zmbx: { reasoningStarted } } })
      say({ type: 'reasoning-delta', id, delta: 'The notes come first, then the programme.' })
      await pause()
      // The end carries both times, so this chunk alone tells how long the thought took: about one
      // pause.
      const zmbx = { reasoningStarted, reasoningFinished: Date.now() }
      say({ type: 'reasoning-end', id, providerMetadata: { zmbx } })
    }
    say({ type: 'tool-input-available', toolCallId, toolName, input, dynamic: true })
    // This doesn't pass through `say`, so it needs a check of its own.
    if (!isOver()) engine.tell({ type: 'agent-tool-progress', sessionId, toolCallId, toolName, text: output })
    await pause()
    say({
      type: 'tool-output-available',
      toolCallId,
      output: { content: [{ type: 'text', text: output }] },
      dynamic: true,
    })
  }
  say({ type: 'text-start', id: 'text' })
  // The lookahead splits before each space and keeps it: 'The', ' page', ' is'. The deltas joined
  // give the sentence unchanged.
  for (const delta of 'The page is up to date: the last boat is back at five, and there is **soup at six**.'.split(
    /(?= )/,
  )) {
    say({ type: 'text-delta', id: 'text', delta })
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS / 10))
  }
  // The figures agree with each other: 39,400 + 1,600 = 41,000 tokens, which is 62 % of 65,536,
  // rounded down.
  const contextUsage = { tokens: 41_000, contextWindow: 65_536, percent: 62 }
  const lastStep = { inputTokens: 39_400, outputTokens: 1600 }
  const messageMetadata = { usage: { inputTokens: 400_000, outputTokens: 12_000 }, contextUsage, lastStep }
  say({ type: 'text-end', id: 'text' }, { type: 'finish', messageMetadata } as ZmbxUiMessageChunk)
  engine.end(sessionId)
}

function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
}

/**
 * Builds one question and one answer for each session. Without `?sessions` the length is 0 and the
 * history stays empty.
 */
function history(): AgentSessionRecordWire[] {
  const steps = Number(address.get('history') ?? 10)
  return Array.from({ length: Number(address.get('sessions') ?? 0) }, (_, index) => {
    const title = `Sort the scans of week ${index + 1}`
    const parts = Array.from({ length: steps }, (_step, step) => {
      const [toolName, input, output] = CALLS[step % CALLS.length]!
      // The call id joins session and step, as in '2.7', so that it is unique in the whole
      // history. The padding adds one space for each byte asked for.
      return {
        type: 'dynamic-tool',
        toolCallId: `${index}.${step}`,
        toolName,
        state: 'output-available',
        input,
        output: output + ' '.repeat(Number(address.get('bytes') ?? 0)),
      }
    })
    const messages = [
      { id: `q${index}`, role: 'user', parts: [{ type: 'text', text: title }] },
      { id: `a${index}`, role: 'assistant', parts: [...parts, { type: 'text', text: 'Sorted.' }] },
    ] as ZmbxUiMessage[]
    // Each session is an hour older than the one before it, so index 0 is the newest.
    const at = Date.now() - index * 3_600_000
    return {
      id: `s${index}`,
      title,
      workspaceDir: WORKSPACE,
      presetName: 'Agent',
      createdAt: at,
      updatedAt: at,
      messages,
    }
  })
}
