/*
 * Checks how the sources of running work merge into one list, and how that list holds up when
 * files can't be read. The table feeds `collectInFlightWork` directly with plain data. The last
 * test goes through `createInFlightWork`, whose stored window report carries over from one `list`
 * call to the next.
 */
import { expect, test } from 'vitest'
import type { InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import { collectInFlightWork, createInFlightWork, type InFlightWorkSources } from './inFlightWork.ts'

/**
 * Shares its session with the `Step` turn in the table, which is why that turn is left out there:
 * the run already stands for it.
 */
const marker = { sessionId: 's-1', stepIndex: 2, stepCount: 4 }
const markedTask = { id: 't-1', name: 'Weekly report', activeRun: marker }
/**
 * The same run as `markedTask`, but one step further: index 3 instead of 2 tells which of the two
 * sources a result came from.
 */
const reportedRun: InFlightWorkItem = {
  kind: 'task-run',
  taskId: 't-1',
  sessionId: 's-1',
  name: 'Weekly report',
  state: { status: 'step', index: 3, count: 4 },
}

/**
 * In the case about turns, `a` takes `paused` from its request, and `b` has none, so an agent turn
 * falls back to `queued`. For `c` the summary is skipped although it comes first, and the chat
 * request gives `queued`. `d` has no request either, but a chat turn falls back to `running`. An
 * empty name is left out altogether, and so is the title of a home agent turn.
 */
const cases: { what: string; given: Partial<InFlightWorkSources>; work: InFlightWorkItem[] }[] = [
  {
    what: 'a Task without a run is none',
    given: { tasks: [{ id: 't-2', name: 'Idle' }] },
    work: [],
  },
  {
    what: 'a run is known by its marker on disk',
    given: { tasks: [markedTask], agentTurns: [{ sessionId: 's-1', name: 'Step' }] },
    work: [{ ...reportedRun, state: { status: 'step', index: 2, count: 4 } } as InFlightWorkItem],
  },
  {
    what: "the window's report wins over the marker",
    given: {
      tasks: [markedTask],
      rendererWork: [reportedRun, { kind: 'home-agent-turn', state: { status: 'running' } }],
    },
    work: [reportedRun],
  },
  {
    what: 'turns tell where they stand; a title summary says nothing about its conversation',
    given: {
      agentTurns: [
        { sessionId: 'a', name: 'Fix the build' },
        { sessionId: 'b', name: '' },
      ],
      chatTurns: [
        { conversationKey: 'c', homeAgent: false, title: 'Holiday' },
        { conversationKey: 'd', homeAgent: true, title: 'Telegram' },
      ],
      textRequests: [
        { conversationKey: 'a', work: 'agent', state: 'paused' },
        { conversationKey: 'c', work: 'summary', state: 'running' },
        { conversationKey: 'c', work: 'chat', state: 'queued' },
      ],
    },
    work: [
      { kind: 'agent-turn', name: 'Fix the build', state: { status: 'paused' } },
      { kind: 'agent-turn', state: { status: 'queued' } },
      { kind: 'chat-turn', name: 'Holiday', state: { status: 'queued' } },
      { kind: 'home-agent-turn', state: { status: 'running' } },
    ],
  },
  {
    what: 'media runs that wait are counted by mode',
    given: {
      artifactRuns: [
        { mode: 'imageGen', executing: false },
        { mode: 'video', executing: false },
        { mode: 'imageGen', executing: true },
        { mode: 'imageGen', executing: false },
      ],
    },
    work: [
      { kind: 'media-run', mode: 'imageGen', state: { status: 'running' } },
      { kind: 'media-run', mode: 'imageGen', state: { status: 'queued', count: 2 } },
      { kind: 'media-run', mode: 'video', state: { status: 'queued', count: 1 } },
    ],
  },
  {
    what: 'an installation goes on after set-up was closed',
    given: { installations: ['comfyui-backend'] },
    work: [{ kind: 'installation', service: 'comfyui-backend', state: { status: 'installing' } }],
  },
]

test.for(cases)('$what', ({ given, work }) => {
  // Spread before `given`, so a case names just the sources it is about and the rest stay empty.
  const nothing = { agentTurns: [], chatTurns: [], textRequests: [], artifactRuns: [], tasks: [], installations: [] }
  // Order counts here: step runs, agent turns, chat turns, media runs, installations, then speech
  // work. Among media runs the executing ones precede the waiting groups.
  expect(collectInFlightWork({ ...nothing, rendererWork: [], ...given })).toEqual(work)
})

test('files that cannot be read cost a name or the Task Runs, not the list; a report replaces the one before', async () => {
  // Being async, it rejects instead of throwing at the call, and a rejection is what the `catch`
  // handlers in `list` turn into an empty name or no tasks.
  const unreadable = async () => {
    throw new Error('unreadable')
  }
  const work = createInFlightWork({
    openAgentTurnSessionIds: () => ['s-1'],
    readAgentSessionTitle: unreadable,
    openChatTurns: () => [],
    openTextRequests: () => [],
    openArtifactRuns: () => [],
    readAgentTasks: unreadable,
    installingServices: () => [],
  })
  work.setRendererWork([reportedRun])
  const reported = await work.list()
  // With the report gone, no run covers session `s-1` any more, so its agent turn appears: without
  // a name, as the title can't be read, and `queued`, as no text request tells otherwise.
  work.setRendererWork([])
  expect([reported, await work.list()]).toEqual([[reportedRun], [{ kind: 'agent-turn', state: { status: 'queued' } }]])
})
