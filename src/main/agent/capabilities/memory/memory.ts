/**
 * Knowledge that lasts longer than a session: notes that the agent takes by itself, a search in earlier sessions, and
 * procedures written down as skills. It acts before and after turns, not only when the model calls a tool.
 */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { ExtensionAPI, ExtensionContext } from '@mariozechner/pi-coding-agent'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { codedTextOf, ENGLISH, type CodedText, type TextCode } from '../../../../common/lib/codedTexts.ts'
import { replaceFileSync } from '../../../kernel/files/atomicFile.ts'
import type { Log } from '../../../observability/log.ts'
import { loadAgentRuntime } from '../../runtime/loadRuntime.ts'
import { textResult, type AgentTool } from '../../tools/agentTool.ts'
import type { AgentCapability, CapabilityHost } from '../capability.ts'
import { readLearnedSkills } from './learnedSkills.ts'
import { createMemoryNotes, noteSubjects, type MemoryNotes, type NoteSubject } from './notes.ts'
import { createReading, providerOf, type ReadingDeps } from './reading.ts'
import { createReviewer } from './review.ts'
import { openSessionIndex, type SessionHit, type SessionIndex } from './sessionIndex.ts'
import { createUnreadSessions } from './unreadSessions.ts'

const SOURCE = 'capabilities/memory'
/** Each review is a model call on the user's own hardware. */
const SETTINGS = {
  memoryMode: 'policy-only',
  reviewEnabled: true,
  reviewTransport: 'direct',
  nudgeInterval: 10,
  flushMinTurns: 6,
  flushOnCompact: true,
  flushOnShutdown: true,
  correctionDetection: true,
  autoConsolidate: true,
}
/**
 * Tested only at the start of a prompt. "No, use tabs" counts as a correction; "Now add a test"
 * doesn't, because of the word boundary after "no".
 */
const CORRECTION = /^(no\b|nope|wrong|stop\b|actually|i said|i told you|don't|do not|never|always|not like)/i
const SUBJECTS: Record<NoteSubject, string> = { general: 'In general', user: 'About the user', project: 'This project' }

/**
 * Each command here needs an entry under the same name, slash included, in `answers` of
 * extendSession.
 */
const commands = [
  { command: '/memory-insights', description: 'Show what is currently remembered.' },
  { command: '/memory-skills', description: 'List the procedures the agent has written down.' },
  { command: '/memory-consolidate', description: 'Merge and tidy up stored memory.' },
  { command: '/memory-index-sessions', description: 'Index past sessions for search.' },
]

export interface MemoryDeps extends ReadingDeps {
  /** Into the transcript of the session's turn. */
  tellInTurn(sessionId: string, text: string, coded?: CodedText): void
}

export function createMemoryCapability(deps: MemoryDeps): AgentCapability {
  const { log } = deps
  // Made once and handed to each session that is extended, so that `live` tells a reading which of
  // the other sessions are still going on.
  const memory = { ...deps, ...createReading(deps), live: new Map<string, number>() }
  return {
    id: 'memory',
    label: 'Persistent memory',
    summary:
      'Remember facts, preferences and procedures across sessions, search past sessions, and write skills from what worked.',
    commands,
    buildSkills({ agentDir }) {
      const skills = readLearnedSkills(agentDir)
      if (skills.length > 0) log.info(`memory contributed ${skills.length} learned skill(s)`, SOURCE)
      return skills
    },
    extend: (api, host) => extendSession(api, host, memory),
  }
}

interface Memory extends MemoryDeps, ReturnType<typeof createReading> {
  /** The files of sessions that go on, with the answers after which they are worth reading. */
  live: Map<string, number>
}

/**
 * Sets up one session. The hooks share `file`: the start of a turn sets it, the end of a turn
 * books answers under it, and the shutdown takes it out of `live`.
 */
function extendSession(api: ExtensionAPI, host: CapabilityHost, { log, live, readNext, tellInTurn }: Memory) {
  const notes = createMemoryNotes(host.agentDir, host.workspaceDir)
  writeSettings(notes, host, log)
  /** As they stood when the session began: a prompt that changes makes a local server read everything again. */
  const remembered = describe(notes)
  // Opened at the first search or index command, then kept until the shutdown. Holding the promise
  // lets calls that overlap share one opening.
  let sessionIndex: Promise<SessionIndex> | undefined
  const unread = createUnreadSessions(host.agentDir)
  const end = new AbortController()
  let file = ''

  async function sessions(): Promise<SessionIndex> {
    sessionIndex ??= openSessionIndex(host.agentDir).catch((error: unknown) => {
      // Another program may hold its file for a moment.
      sessionIndex = undefined
      // Passed on, so that this caller hears of the failure and only the next one tries again.
      throw error
    })
    const index = await sessionIndex
    // Runs at each use, not just after opening, so that what other sessions have said since then
    // is found too.
    await index.update()
    return index
  }

  api.on('before_agent_start', ({ prompt, systemPrompt }, { sessionManager }) => {
    file = sessionManager.getSessionFile() ?? ''
    const isCorrected = SETTINGS.correctionDetection && CORRECTION.test(prompt.trim())
    // Set anew with each prompt. After a correction 6 unread answers are enough, otherwise it
    // takes 10: with 7 answers a session is read after "No, use tabs", but not after "Go on".
    live.set(file, isCorrected ? SETTINGS.flushMinTurns : SETTINGS.nudgeInterval)
    return { systemPrompt: `${systemPrompt}\n\n${remembered}` }
  })
  api.on('agent_end', ({ messages }, { model }) => {
    // Counts answers of the model, not turns: nine tool calls one after the other and a closing
    // text are ten.
    const answers = messages.filter(({ role }) => role === 'assistant').length
    // Comes before the check below, so that the answers of a turn that was stopped or failed are
    // counted as well. Such a turn only sets off no reading.
    unread.add(file, { workspaceDir: host.workspaceDir, answers, provider: providerOf(host) })
    const last = messages.at(-1)
    if (last?.role !== 'assistant' || last.stopReason !== 'stop') return
    // The turn doesn't wait for it.
    void readNext({ host, unread, model, signal: end.signal }, (name) => live.get(name) ?? SETTINGS.flushMinTurns)
  })
  api.on('session_shutdown', async () => {
    // Breaks off a reading that this session has set off, so that the shutdown doesn't wait for a
    // model.
    end.abort()
    // From now on the lookup passed to readNext finds nothing for this file and falls back to 6
    // answers, so a session with 7 becomes due for the next one that reads.
    live.delete(file)
    ;(await sessionIndex?.catch(() => undefined))?.close()
  })

  api.registerTool(rememberTool(notes))
  // `file` is looked up at the time of the call, as it is empty until the first turn starts. The
  // search gets it so that the running session doesn't find itself.
  api.registerTool(searchTool(async (query) => (await sessions()).search(query, basename(file))))

  const tell = (code: TextCode) => tellInTurn(host.sessionId, ENGLISH[code], { code })
  const answers: Record<string, (context: ExtensionContext) => unknown> = {
    '/memory-insights'() {
      // Asks the notes again instead of using `remembered`, so a fact noted during this session is
      // shown although the prompt doesn't have it yet.
      const known = noteSubjects.filter((subject) => notes.read(subject).length > 0)
      if (known.length === 0) tell('memory/none')
      for (const subject of known) {
        tell(`memory/${subject}`)
        tellInTurn(host.sessionId, listOf(notes.read(subject)))
      }
    },
    '/memory-skills'() {
      const skills = readLearnedSkills(host.agentDir)
      if (skills.length === 0) tell('memory/no-skills')
      else tellInTurn(host.sessionId, listOf(skills.map(({ name, description }) => `${name}: ${description}`)))
    },
    async '/memory-consolidate'({ model }) {
      const reviewer = createReviewer(await loadAgentRuntime(host.agentDir), notes)
      // False means that the model's answer was not taken over and the notes are as before.
      tell((await reviewer.consolidate(model)) ? 'memory/tidy' : 'memory/kept')
    },
    async '/memory-index-sessions'() {
      // Opening and updating is all there is to do, and sessions() does both.
      await sessions()
      tell('memory/indexed')
    },
  }
  for (const { command, description } of commands) {
    // Registered without the slash: "/memory-insights" becomes "memory-insights".
    api.registerCommand(command.slice(1), {
      description,
      async handler(_args, context) {
        try {
          await answers[command](context)
        } catch (error) {
          // A failed command is answered in the transcript, where the user sees it, and doesn't
          // break the turn.
          tellInTurn(host.sessionId, extractMessage(error), codedTextOf(error))
        }
      },
    })
  }
}

const listOf = (lines: string[]) => lines.map((line) => `- ${line}`).join('\n')

function rememberTool(notes: MemoryNotes): AgentTool {
  return {
    name: 'memory',
    label: 'memory',
    description:
      'Remember one short fact for later sessions, or forget one. Use it when the user asks you to remember something, or states a lasting preference.',
    promptSnippet: 'Remember or forget a fact across sessions',
    parameters: {
      type: 'object',
      additionalProperties: false,
      required: ['action', 'about', 'text'],
      properties: {
        action: { type: 'string', enum: ['remember', 'forget'] },
        about: {
          type: 'string',
          enum: noteSubjects,
          description: 'user: the person; project: this folder; general: everything else.',
        },
        text: { type: 'string', description: 'One sentence. To forget a note, its exact text.' },
      },
    },
    // Forgetting goes by the exact text, so the model is told when nothing matched and can try
    // again with the right wording.
    async execute(_id, { action, about, text }: { action: string; about: NoteSubject; text: string }) {
      if (action === 'forget') return textResult(notes.remove(about, text) ? 'Forgotten.' : 'There is no such note.')
      notes.add(about, text)
      return textResult('Remembered.')
    },
  }
}

function searchTool(search: (query: string) => Promise<SessionHit[]>): AgentTool {
  return {
    name: 'search_sessions',
    label: 'search_sessions',
    description: 'Search what was said in earlier sessions, by words. Returns excerpts with their dates.',
    promptSnippet: 'Search earlier sessions',
    parameters: {
      type: 'object',
      additionalProperties: false,
      required: ['query'],
      properties: { query: { type: 'string', description: 'Words to look for.' } },
    },
    // No hits join to an empty text, which gives way to a sentence, so that the model doesn't get
    // a blank result.
    async execute(_id, { query }: { query: string }) {
      const hits = await search(query)
      return textResult(
        hits.map(({ date, role, excerpt }) => `${date} ${role}: ${excerpt}`).join('\n\n') || 'Nothing was found.',
      )
    },
  }
}

/**
 * With one note about the user it gives "# Memory", then "About the user:" and "- Likes tabs." on
 * lines of their own. Subjects without notes are left out, heading and all.
 */
function describe(notes: MemoryNotes): string {
  const sections = noteSubjects.flatMap((subject) => {
    const known = notes.read(subject)
    return known.length > 0 ? [`${SUBJECTS[subject]}:\n${listOf(known)}`] : []
  })
  return `# Memory\n${sections.join('\n\n') || 'Nothing is remembered yet.'}`
}

/** For whoever wants to know how this memory works. */
function writeSettings({ memoryDir }: MemoryNotes, { agentDir }: CapabilityHost, log: Log) {
  // A failure is only logged: the session can do without the settings file.
  try {
    mkdirSync(memoryDir, { recursive: true })
    // Written at each start of a session from the constants above and not read back here, so a
    // change made in the file has no effect on this code and is overwritten.
    replaceFileSync(join(agentDir, 'memory.json'), `${JSON.stringify({ memoryDir, ...SETTINGS }, null, 2)}\n`)
  } catch (error) {
    log.warn(`failed to write the memory config: ${extractMessage(error)}`, SOURCE)
  }
}
