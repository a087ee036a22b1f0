/**
 * A process that saves to every store as fast as it can until it is killed. Whatever a store reports as saved is
 * printed at once: a line with the place and the value. Values only grow; the first one is the process's argument.
 */
import { writeSync } from 'node:fs'
import { testDeps } from '../kit/testDeps.ts'
import { createUserData } from '../userData.ts'
import { toText } from './values.ts'

const userData = createUserData(testDeps())

/** Each saves a value and answers the place where it lies now. */
const saves: ((value: number) => Promise<string>)[] = [
  async (value) => {
    await userData.conversations.saveConversation(thread('edited', value))
    return 'conversation edited'
  },
  async (value) => {
    await userData.conversations.saveChatTurnConversation(thread('turn', value))
    return 'conversation turn'
  },
  async (value) => {
    const id = `new-${value % 40}`
    await userData.conversations.saveConversation(thread(id, value))
    return `conversation ${id}`
  },
  async (value) => {
    await userData.conversations.saveConversation(thread(`gone-${value}`, value))
    await userData.conversations.deleteConversation(`gone-${value}`)
    return `deleted gone-${value}`
  },
  async (value) => {
    const id = `session-${value % 10}`
    await userData.agentSessions.saveAgentSession({
      id,
      workspaceDir: '/work',
      title: toText(value),
      createdAt: 1,
      updatedAt: value,
      messages: [],
    })
    return `session ${id}`
  },
  async (value) => {
    const id = `task-${value % 3}`
    const task = {
      id,
      name: toText(value),
      workspaceDir: '/work',
      settingsTemplate: {},
      steps: [],
      createdAt: 1,
      updatedAt: 1,
    }
    await userData.agentTasks.saveAgentTask(task)
    return `task ${id}`
  },
  async (value) => {
    const id = `item-${value % 10}`
    await userData.mediaItems.saveMediaItems([
      { id, type: 'image', state: 'done', mode: 'imageGen', imageUrl: toText(value) },
    ])
    return `media ${id}`
  },
  async (value) => {
    const section = `section-${value % 3}`
    await userData.preferences.writePreferenceSection(section, toText(value))
    return `preference ${section}`
  },
  async (value) => {
    await userData.agentWorkspace.writeAgentWorkspaceState({ workspaceDir: toText(value), lastWorkspaceByKind: {} })
    return 'workspace folder'
  },
  async (value) => {
    await userData.ragDocuments.writeRagDocumentSection({ ragList: [{ text: toText(value) }] })
    return 'documents list'
  },
  async (value) => {
    const key = `grant-${value % 3}`
    await userData.grants.restorePermissionGrant({ key, origin: 'remember', createdAt: value })
    return `grant ${key}`
  },
  async (value) => {
    const ref = `message-${value % 10}`
    await userData.channelMessages.recordChannelMessage('telegram', ref, toText(value))
    return `channel ${ref}`
  },
  async (value) => {
    const clip = Buffer.from(toText(value)).toString('base64')
    await userData.saveGeneratedAudioFile(clip, `clip-${value % 5}`, { overwrite: true })
    return `audio clip-${value % 5}.wav`
  },
]

function thread(id: string, value: number) {
  return { id, meta: null, ragHashes: [], messages: [{ id: 'first', text: toText(value) }], lastMainKey: String(value) }
}

/** Three at a time, so that saves also wait behind each other and share a write. */
async function saveForEver(save: (value: number) => Promise<string>) {
  for (let value = Number(process.argv[2]); ; value += 3) {
    await Promise.all(
      [value, value + 1, value + 2].map(async (next) => {
        writeSync(1, `${await save(next)} ${next}\n`)
      }),
    )
  }
}

await Promise.all(saves.map(saveForEver))
