/*
 * Runs the notifier against a real Home Agent channel adapter whose send function only records
 * what it is given, so the tests check the actions and payloads that would go out. Each test gets
 * a fresh workspace folder and a fresh world, which joins the notifier with the turn ends and
 * generated media that it works on. A test drives it by sending directly, by entering turn states
 * as kernel events or by reporting a turn's end. What the notifier sends by itself comes later
 * than the call that caused it, so such tests wait or poll before they look.
 */
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { NotificationConfig } from '../../../common/types/homeAgent.ts'
import type { KernelEvent } from '../../../common/types/kernel.ts'
import type { AgentTurnState, PauseReason } from '../../../common/types/lifecycle.ts'
import { createGeneratedMedia } from '../files/generatedMedia.ts'
import { createTurnEnds } from '../turns/turnEnds.ts'
import { ALLOWED_ATTACHMENTS } from './attachments.ts'
import { homeAgentNotificationChannel } from './channel.ts'
import { createNotifier } from './notifier.ts'

/**
 * The base that tests spread and change in single fields. The spread is shallow, so a test that
 * gave its own templates would have to give all of them. The expected texts are these templates
 * filled in: a question with the summary "Which colour?" becomes "Waiting for you: a question
 * (Which colour?).".
 */
const CONFIG: NotificationConfig = {
  homeAgentEnabled: true,
  notificationChannel: 'telegram',
  autoNotify: true,
  sessionInView: null,
  realShellSessions: [],
  templates: {
    header: 'Agent · {title}',
    paused: 'Waiting for you: {reason}.',
    pauseReason: '{kind} ({summary})',
    pauseKinds: { download: 'a download', 'vram-warning': 'a warning', confirmation: 'a card', question: 'a question' },
    failed: 'Failed: {error}. Open Zembrix.',
    sessionLabel: '"{title}"',
    taskLabel: '"{task}" (step {step}/{steps})',
    untitled: 'An agent run',
    answerButton: 'Answer',
    answerOnComputer: 'Answer on your computer',
    answerInThread: 'Reply in thread.',
    answerByReply: 'Reply to answer.',
  },
}

let workspace: string
let world: ReturnType<typeof createWorld>

beforeEach(() => {
  workspace = temporaryFolder()
  world = createWorld()
})
afterEach(() => world.stop())

/**
 * The turn ends and the generated media go into the notifier and are also handed to the test, so
 * that what a test reports reaches the very objects that the notifier holds.
 */
function createWorld() {
  const log = { info() {}, warn: vi.fn(), error() {} }
  const turnEnds = createTurnEnds(log)
  const generated = createGeneratedMedia()
  const listeners = new Set<(event: KernelEvent) => void>()
  const recorded: string[] = []
  const sent: [action: string, payload: Record<string, unknown>][] = []
  // Actions that the service turns down, such as "voice". Tests add to it after the world is made,
  // and it is looked up at each send.
  const refuse: string[] = []
  // Raised before it is used, so the first message that is accepted gets 41. A refused one takes
  // no number.
  let ids = 40
  let isShown = true
  const notifier = createNotifier({
    ...turnEnds,
    ...generated,
    channel: homeAgentNotificationChannel(async (_kind, action, payload) => {
      // Recorded before the refusal is decided, so sent lists attempts and not just what arrived.
      sent.push([action, payload])
      if (refuse.includes(action)) return { success: false, error: 'too large' }
      return { success: true, messageId: (ids += 1) }
    }),
    isWindowShown: async () => isShown,
    readAgentSessionTitle: async () => 'Morning news',
    readAgentTasks: async () => [],
    recordChannelMessage: async (kind, ref, sessionId) => void recorded.push(`${kind} ${ref} ${sessionId}`),
    render3dThumbnail: async () => ({ base64: 'jpg', mime: 'image/jpeg' }),
    onKernelEvent(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    log,
  })
  notifier.setNotificationConfig(CONFIG)
  const stop = notifier.startAutoNotifications()
  /** Lets everything that goes by itself finish. */
  const settle = () => new Promise((resolve) => setTimeout(resolve, 20))
  return {
    ...notifier,
    ...turnEnds,
    ...generated,
    sent,
    recorded,
    refuse,
    stop,
    hideWindow: () => (isShown = false),
    // A plain message has its words in text, one with a file has them in caption.
    texts: () => sent.map(([, { text, caption }]) => text ?? caption),
    // Calls with no turnId belong to the same turn "t", which lets a test pause one turn several
    // times. It waits before it returns, so the caller can look at sent at once.
    async enter(state: AgentTurnState, pauseReason?: PauseReason, turnId = 't') {
      const event = { type: 'agent-turn-state', sessionId: 's', turnId, state, ...(pauseReason && { pauseReason }) }
      for (const listener of listeners) listener(event as KernelEvent)
      await settle()
    },
    settle,
  }
}

// The number 41 goes all the way round: the service gives it as messageId, the channel turns it
// into a string, and it is stored with the session that an answer to it would belong to.
test('a message names its session, says how to answer it, and is remembered', async () => {
  expect(await world.sendNotification('Done', { sessionId: 's' })).toEqual({ delivered: true })
  expect(world.sent).toEqual([['reply', { text: 'Agent · "Morning news"\nDone\nReply to answer.' }]])
  expect(world.recorded).toEqual(['telegram 41 s'])
})

test.each<[change: Partial<NotificationConfig>, reason: string]>([
  [{ homeAgentEnabled: false }, 'Home Agent is off'],
  [{ notificationChannel: null }, 'no Notification Channel set up'],
])('without a way to the user the agent is told why', async (change, reason) => {
  world.setNotificationConfig({ ...CONFIG, ...change })
  expect(await world.sendNotification('x', { sessionId: 's' })).toEqual({ delivered: false, reason })
  expect(world.sent).toEqual([])
})

// Refusing "document" hits only the model file. Its picture has gone out before, so the message
// counts as delivered with a note, and the voice file after it is still sent.
test('files follow in order, a 3D model with its picture, which is enough when the file is refused', async () => {
  for (const name of ['a.png', 'ship.glb', 'say.ogg']) writeFileSync(join(workspace, name), name)
  world.refuse.push('document')
  const attachments = { workspaceDir: workspace, paths: ['a.png', 'ship.glb', 'say.ogg'] }
  expect(await world.sendNotification('Look', { sessionId: 's', attachments })).toEqual({
    delivered: true,
    fileNotSentReason: 'ship.glb: too large',
  })
  expect(world.sent.map(([action, { caption, filename }]) => [action, caption, filename])).toEqual([
    ['photo', 'Agent · "Morning news"\nLook\nReply to answer.', 'a.png'],
    ['photo', '', 'ship.jpg'],
    ['document', '', 'ship.glb'],
    ['voice', '', 'say.ogg'],
  ])
})

// Here nothing stands in for the refused file, so the whole counts as not delivered, though the
// photo with the text is already there.
test('a file that is refused on the way is named, so that nobody sends again what has arrived', async () => {
  for (const name of ['a.png', 'say.ogg']) writeFileSync(join(workspace, name), name)
  world.refuse.push('voice')
  const attachments = { workspaceDir: workspace, paths: ['a.png', 'say.ogg'] }
  expect(await world.sendNotification('Look', { attachments })).toEqual({
    delivered: false,
    reason: 'too large (everything before say.ogg has arrived)',
  })
})

// Each bad path fails at a check of its own: ../x.png by its name alone, link.png only once the
// link is resolved, folder.png because it is no regular file, model.obj by its extension before it
// is looked for. ok.png has no fault and is still not sent.
test('one file that may not go keeps all of them back', async () => {
  const outside = temporaryFolder()
  writeFileSync(join(outside, 'x.png'), 'secret')
  symlinkSync(join(outside, 'x.png'), join(workspace, 'link.png'))
  mkdirSync(join(workspace, 'folder.png'))
  writeFileSync(join(workspace, 'ok.png'), '')
  writeFileSync(join(workspace, 'huge.mp4'), '')
  // Stretches the empty file to one byte over 50 MB without writing the contents; exactly 50 MB
  // would pass.
  truncateSync(join(workspace, 'huge.mp4'), 50 * 1024 * 1024 + 1)
  const paths = ['ok.png', '../x.png', 'link.png', 'none.png', 'folder.png', 'model.obj', 'huge.mp4']
  expect(await world.sendNotification('x', { attachments: { workspaceDir: workspace, paths } })).toEqual({
    delivered: false,
    reason: `../x.png: outside the workspace; link.png: outside the workspace; none.png: file not found; folder.png: file not found; model.obj: unsupported file type; huge.mp4: larger than the 50 MB telegram allows. Allowed attachments: ${ALLOWED_ATTACHMENTS}`,
  })
  // Spelled out here because the expected reason above is built from the same constant and would
  // follow a change unnoticed.
  expect(ALLOWED_ATTACHMENTS).toBe('photo: png, jpg, jpeg, webp; video: mp4, webm; voice: wav, mp3, ogg; 3D model: glb')
  expect(world.sent).toEqual([])
})

// Four state changes and a failure give two messages: the download pause brings none, and the
// confirmation comes after the same turn has already told of its question.
test('a session that nobody looks at tells once that it waits, and that it failed', async () => {
  const question: PauseReason = { kind: 'question', summary: 'Which colour?' }
  await world.enter('paused', { kind: 'download', summary: 'model' })
  await world.enter('running')
  await world.enter('paused', question)
  await world.enter('paused', { kind: 'confirmation' })
  world.reportAgentTurnEnd({ sessionId: 's', turnId: 't', outcome: 'failed', error: '400: retired.' })
  await world.settle()
  // The second line of each text, between the header and the line on how to answer.
  expect(world.texts().map((text) => String(text).split('\n')[1])).toEqual([
    'Waiting for you: a question (Which colour?).',
    'Failed: 400: retired. Open Zembrix.',
  ])
})

// The setting counts as it is at the call: turning autoNotify off right afterwards doesn't hold
// back the first message.
test('what has no session is told where notifications go by themselves', async () => {
  world.tellAwayUser('“Tidy” could not start.')
  world.setNotificationConfig({ ...CONFIG, autoNotify: false })
  world.tellAwayUser('Nobody asked for this.')
  await world.settle()
  expect(world.texts()).toEqual(['“Tidy” could not start.'])
})

test('a session on screen is quiet until its window is hidden', async () => {
  world.setNotificationConfig({ ...CONFIG, sessionInView: 's' })
  await world.enter('paused', { kind: 'question' })
  expect(world.sent).toEqual([])
  world.hideWindow()
  // Another turn, so that the result doesn't hang on how repeated pauses of one turn are treated.
  await world.enter('paused', { kind: 'question' }, 'other')
  expect(world.sent).toHaveLength(1)
})

// With autoNotify off and the session in view, only the noted answer makes turn "t" report. It
// goes to Slack in the thread 1.2, although the settings name Telegram.
test('a turn that an answer started reports under it, with what it has made', async () => {
  world.setNotificationConfig({ ...CONFIG, autoNotify: false, sessionInView: 's' })
  for (const name of ['a.png', 'b.png']) writeFileSync(join(workspace, name), name)
  // The user chose the folder by a link to it; its tools name the folder itself.
  const workspaceDir = join(temporaryFolder(), 'link')
  symlinkSync(workspace, workspaceDir)
  world.noteAnswerTurn({ sessionId: 's', turnId: 't', workspaceDir }, { channel: 'slack', replyTo: '1.2' })
  await world.enter('running')
  world.noteGeneratedMedia(workspace, ['a.png', 'b.png'])
  // Sent during the turn, a.png is not sent again at its end; only b.png is left to follow the
  // reply.
  await world.sendNotification('See', { sessionId: 's', attachments: { workspaceDir: workspace, paths: ['a.png'] } })
  // The emoji takes two UTF-16 units, the 3,800th and 3,801st. A cut between them would leave half
  // a character, so the expected text ends with the last x.
  world.reportAgentTurnEnd({ sessionId: 's', turnId: 't', outcome: 'completed', reply: `${'x'.repeat(3799)}😀 end` })
  const sent = () => world.sent.map(([action, { thread_ts, filename }]) => [action, thread_ts, filename])
  await expect.poll(sent).toEqual([
    ['photo', '1.2', 'a.png'],
    ['reply', '1.2', undefined],
    ['photo', '1.2', 'b.png'],
  ])
  expect(world.texts()[1]).toBe(`Agent · "Morning news"\n${'x'.repeat(3799)}…`)
  // Turn "u" was not started by an answer, so its end adds nothing to the three messages.
  world.reportAgentTurnEnd({ sessionId: 's', turnId: 'u', outcome: 'completed', reply: 'quiet' })
  await world.settle()
  expect(world.sent).toHaveLength(3)
})

// Queued shows no typing yet; running starts it and the pause stops it. The button replaces the
// line on how to answer, and it is there even though the message is itself a reply.
test('on the chat page typing shows while the answer is written, and the button names the session', async () => {
  world.noteAnswerTurn({ sessionId: 's', turnId: 't', workspaceDir: workspace }, { channel: 'local-web', replyTo: '7' })
  await world.enter('queued')
  await world.enter('running')
  await world.enter('paused', { kind: 'download' })
  expect(world.sent).toEqual([
    ['typing', { action: 'typing' }],
    ['typing', { action: 'stop' }],
  ])
  await world.sendNotification('Hi', { sessionId: 's' })
  expect(world.sent.at(-1)).toEqual([
    'keyboard',
    {
      text: 'Agent · "Morning news"\nHi',
      buttons: [[{ text: 'Answer', callback_data: 'answer' }]],
      answer_title: '"Morning news"',
      reply_to: '7',
    },
  ])
})

// The line about the computer takes the place of "Reply to answer.", which Telegram would
// otherwise get.
test('nobody answers a session with the real shell from afar', async () => {
  world.setNotificationConfig({ ...CONFIG, realShellSessions: ['s'] })
  await world.sendNotification('Hi', { sessionId: 's' })
  expect(world.texts()).toEqual(['Agent · "Morning news"\nHi\nAnswer on your computer'])
})
