/*
 * Runs the stores together over one test folder and checks the rules they share: where the files
 * of a Shared Use run go, what a wipe takes, and when writes are refused. The stores ask
 * `isVisitor` through a callback, so a test can change the mode halfway without making new ones.
 * `saveEverywhere` leaves a small record in each store, and `ownFiles` is the folder listing
 * expected from it in the user's own run.
 */
import { existsSync } from 'node:fs'
import { appendFile, readFile, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { createUserData, type UserData } from './userData.ts'
import { getMediaDir, getVisitorFilesList } from './userDataPaths.ts'

const data = useTestUserData()
let isVisitor = false
let userData: UserData

beforeEach(() => {
  isVisitor = false
  userData = createUserData(testDeps({ isVisitor: () => isVisitor }))
})

const times = { createdAt: 1, updatedAt: 1 }
/**
 * The saves start together, and the promise rejects as soon as one is refused, while the others
 * run on.
 */
const saveEverywhere = () =>
  Promise.all([
    userData.conversations.saveConversation({ id: '100', meta: null, ragHashes: [], messages: [] }),
    userData.agentSessions.saveAgentSession({ id: 'a', workspaceDir: '', title: '', messages: [], ...times }),
    userData.agentTasks.saveAgentTask({
      id: 'a',
      name: '',
      workspaceDir: '',
      settingsTemplate: {},
      steps: [],
      ...times,
    }),
    userData.agentWorkspace.writeAgentWorkspaceState({ workspaceDir: '', lastWorkspaceByKind: {} }),
    userData.channelMessages.recordChannelMessage('telegram', '1', 'a'),
    userData.mediaItems.saveMediaItems([
      { id: 'a', type: 'image', state: 'done', mode: 'imageGen', imageUrl: 'a.png' },
    ]),
    userData.preferences.writePreferenceSection('theme', 'dark'),
    userData.grants.grantPermission('download:remote-turns', 'remember'),
    userData.ragDocuments.writeRagDocumentSection({ ragList: [] }),
  ])

/**
 * Folders are listed, too. There is no media/input, because creating the stores touches no file
 * and `open` isn't called here.
 */
const ownFiles = [
  'agent-sessions',
  'agent-sessions/a.json',
  'agent-sessions/index.json',
  'agent-tasks.json',
  'agent-workspace.json',
  'channel-message-map.json',
  'conversations',
  'conversations/100.json',
  'conversations/index.json',
  'media',
  'media/records',
  'media/records/a.json',
  'media/records/index.json',
  'permission-grants.json',
  'preferences.json',
  'rag',
  'rag/documents.json',
]

test('every store keeps a Shared Use run apart, and a wipe takes all of it and nothing else', async () => {
  await saveEverywhere()
  expect(await data.names()).toEqual(ownFiles)
  isVisitor = true
  await saveEverywhere()
  // With the demo names left out, the listing must be the same as before: the visitor's saves have
  // added nothing among the user's files.
  expect((await data.names()).filter((name) => !name.includes('-demo'))).toEqual(ownFiles)
  await userData.wipeDemo()
  expect(await data.names()).toEqual(ownFiles)

  // What is being written just now goes, too.
  const inFlight = saveEverywhere()
  await userData.wipeDemo()
  // A wipe without a cause lets these saves succeed, yet none of their files may remain.
  await inFlight
  expect(await data.names()).toEqual(ownFiles)

  await saveEverywhere()
  // Given a cause, a step also refuses later writes. The steps aren't awaited before the next
  // save, so the refusal must hold from the moment they start.
  const steps = userData.demoWipeSteps.map(({ run }) => run('signal'))
  await expect(saveEverywhere()).rejects.toThrow('This Shared Use session has ended')
  await Promise.all(steps)
  expect(await data.names()).toEqual(ownFiles)
})

test('a station that was switched off shows nobody what its last visitor has left', async () => {
  // Put on disk directly, as an earlier run would have left them: no store of this run knows of
  // them.
  for (const name of ['conversations-demo/100.json', 'conversations/200.json']) await data.put(name, '{}')
  // `open` wipes only if the run is a visitor's, so the mode is set first.
  isVisitor = true
  await userData.open()
  expect((await data.names()).filter((name) => name.endsWith('.json'))).toEqual(['conversations/200.json'])
})

test('while the mode is switched the writes in flight land, and no other begins', async () => {
  const inFlight = saveEverywhere()
  await userData.holdWrites()
  // Checked before `inFlight` is awaited: holding has itself waited until the running saves were
  // on disk.
  expect(await data.names()).toEqual(ownFiles)
  await inFlight
  await expect(saveEverywhere()).rejects.toThrow('Nothing can be saved while Shared Use is being switched')
  userData.resumeWrites()
  await saveEverywhere()
})

test('with a visitor go exactly the files that their run has written, also after a crash', async () => {
  for (const name of [
    'media/input/owner.png',
    'media/input/visitor.png',
    'media/made.png',
    'games/maze/game.json',
    'secret.txt',
  ])
    await data.put(name, 'x')
  const at = (name: string) => join(getMediaDir(), name)
  // Noted before the switch of mode, so this picture counts as the user's own and must survive the
  // wipe.
  await userData.noteVisitorFile(at('input/owner.png'))
  isVisitor = true
  // Two of these paths lead out of the media folder. The game's folder goes with the visitor, but
  // secret.txt stays although it was noted: being on the list isn't enough.
  for (const name of ['input/visitor.png', 'made.png', '../games/maze', '../secret.txt'])
    await userData.noteVisitorFile(at(name))
  // The list holds one JSON string on each line. This last one has no closing quote, as after a
  // crash, and must not keep the complete lines before it from being used.
  await appendFile(getVisitorFilesList(), '"torn')
  await userData.wipeDemo()
  // Names without a dot are left out, so folders don't count.
  expect((await data.names()).filter((name) => /\./.test(name))).toEqual(['media/input/owner.png', 'secret.txt'])
})

test('what ComfyUI still saves for a visitor who has left goes with the next one', async () => {
  isVisitor = true
  await userData.noteVisitorMark('0123abcd')
  const files = () => data.names().then((names) => names.filter((name) => /\./.test(name)))
  // Two names carry the noted mark, one of them in a subfolder; the third has another mark and
  // stays.
  for (const name of ['Made_0123abcd_00001_.png', 'films/Made_0123abcd_00001.mp4', 'Made_4567abcd_00001_.png'])
    await data.put(`media/${name}`, 'x')
  await userData.wipeDemo()
  // The list outlives the first wipe, because a file with this mark may still arrive.
  expect(await files()).toEqual(['media/Made_4567abcd_00001_.png', 'visitor-files.txt'])
  await data.put('media/Made_0123abcd_00002_.png', 'x')
  await userData.wipeDemo()
  // The second wipe takes the late file and the list as well.
  expect(await files()).toEqual(['media/Made_4567abcd_00001_.png'])
})

test.skipIf(process.platform === 'win32')(
  'a visitor’s file that somebody holds keeps no station from starting',
  async () => {
    isVisitor = true
    await data.put('media/made.png', 'x')
    // The system gives nothing from there away.
    await symlink('/proc/self', join(getMediaDir(), 'held'))
    // The file that can't be removed is noted first, so its failure comes before made.png has had
    // its turn.
    for (const name of ['held/comm', 'made.png']) await userData.noteVisitorFile(join(getMediaDir(), name))
    await userData.open()
    // One failure neither stops the start nor spares the other file, and the list shrinks to the
    // path that is still there.
    expect([existsSync(data.path('media/made.png')), await readFile(getVisitorFilesList(), 'utf8')]).toEqual([
      false,
      `${JSON.stringify(join(getMediaDir(), 'held/comm'))}\n`,
    ])
  },
)
