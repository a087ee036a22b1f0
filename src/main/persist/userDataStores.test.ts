/*
 * Runs the stores together on one test data folder and judges them by the names that lie there
 * afterwards. One flag, which the stores read through their wired deps, decides whether the same
 * set of saves counts as the owner's or as a Shared Use run's. On this basis the tests check what
 * a wipe takes, what a hold lets through and which visitor files go.
 */
import { appendFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { saveAgentSession } from './agentSessionFiles.ts'
import { saveAgentTask } from './agentTaskFiles.ts'
import { recordChannelMessage } from './channelMessageMap.ts'
import { saveConversation } from './conversationFiles.ts'
import { grantPermission } from './grantsStore.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { saveMediaItems } from './mediaItemFiles.ts'
import { writePreferenceSection } from './preferencesFile.ts'
import { writeRagDocumentSection } from './ragDocumentFiles.ts'
import { getMediaDir, getVisitorFilesList } from './userDataPaths.ts'
import {
  demoWipeSteps,
  holdUserDataWrites,
  resumeUserDataWrites,
  wipeDemoStores,
  wireUserDataStores,
} from './userDataStores.ts'
import { noteVisitorFile } from './visitorFiles.ts'
import { writeAgentWorkspaceState } from './workspaceStateFiles.ts'

const data = useTestUserData()
/**
 * The stores ask for this through a closure, so a test changes the mode by assigning it, without
 * wiring them again.
 */
let isDemo = false

beforeEach(() => {
  isDemo = false
  wireUserDataStores({ isDemoMode: () => isDemo, emitStored() {}, tellUser() {}, cancelConversationTurn() {} })
})

const times = { createdAt: 1, updatedAt: 1 }
const saveEverywhere = () =>
  Promise.all([
    saveConversation({ id: '100', meta: null, ragHashes: [], messages: [] }),
    saveAgentSession({ id: 'a', workspaceDir: '', title: '', messages: [], ...times }),
    saveAgentTask({ id: 'a', name: '', workspaceDir: '', settingsTemplate: {}, steps: [], ...times }),
    writeAgentWorkspaceState({ workspaceDir: '', lastWorkspaceByKind: {} }),
    recordChannelMessage('telegram', '1', 'a'),
    saveMediaItems([{ id: 'a', type: 'image', state: 'done', mode: 'imageGen', imageUrl: 'a.png' }]),
    writePreferenceSection('theme', 'dark'),
    grantPermission('download:remote-turns', 'remember'),
    writeRagDocumentSection({ ragList: [] }),
  ])

/**
 * Folders are entries, too, and toEqual compares by position, so the order counts. No name here
 * may contain "-demo", as the first test filters by that.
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
  isDemo = true
  await saveEverywhere()
  expect((await data.names()).filter((name) => !name.includes('-demo'))).toEqual(ownFiles)
  await wipeDemoStores()
  expect(await data.names()).toEqual(ownFiles)

  // What is being written just now goes, too.
  const inFlight = saveEverywhere()
  // The saves haven't been awaited yet, and they must still resolve: without a cause a wipe
  // removes their files but doesn't refuse them.
  await wipeDemoStores()
  await inFlight
  expect(await data.names()).toEqual(ownFiles)

  await saveEverywhere()
  // With a cause the refusal holds from the call on: the next save is made while these steps are
  // still pending.
  const steps = demoWipeSteps.map(({ run }) => run('signal'))
  await expect(saveEverywhere()).rejects.toThrow('This Shared Use session has ended')
  await Promise.all(steps)
  expect(await data.names()).toEqual(ownFiles)
})

test('while the mode is switched the writes in flight land, and no other begins', async () => {
  const inFlight = saveEverywhere()
  // The names are compared before inFlight is awaited, so the hold itself has to wait for the
  // writes.
  await holdUserDataWrites()
  expect(await data.names()).toEqual(ownFiles)
  await inFlight
  await expect(saveEverywhere()).rejects.toThrow('Nothing can be saved while Shared Use is being switched')
  resumeUserDataWrites()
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
  // Noted in the owner's mode, so it never gets onto the list.
  await noteVisitorFile(at('input/owner.png'))
  isDemo = true
  // The maze is a folder and goes with its game.json; secret.txt is listed as well, but lies
  // outside the media, audio and games folders, so the wipe passes over it.
  for (const name of ['input/visitor.png', 'made.png', '../games/maze', '../secret.txt'])
    await noteVisitorFile(at(name))
  // Half a line, as a crash leaves it: it parses to no entry, and the lines before it still count.
  await appendFile(getVisitorFilesList(), '"torn')
  await wipeDemoStores()
  // Only names with a dot are compared, so emptied folders don't matter, but a leftover
  // visitor-files.txt would.
  expect((await data.names()).filter((name) => /\./.test(name))).toEqual(['media/input/owner.png', 'secret.txt'])
})
