/*
 * Checks which settings and documents a turn takes at its start, and how the picker follows the
 * conversation on screen. The tests share a desktop conversation on screen and a Home Agent
 * conversation beside it. They start turns in either, change the live settings or the active
 * conversation, and compare what the turn holds with what the window shows.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chatPreset } from '../../../../testing/presets.ts'
import { openChatWindow } from '../../testing.ts'

// Set before each test, because the restore after the previous one has undone it.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

/** A desktop with two presets in the picker, and the Home Agent's, which answers from afar. */
async function openDesktop() {
  const opened = await openChatWindow({
    presets: [
      chatPreset('Assistant', { displayPriority: 9, systemPrompt: 'Assist.', enableRAG: true }),
      chatPreset('Writer', { systemPrompt: 'Write.' }),
      chatPreset('Home Agent', {
        systemPrompt: 'Answer from home.',
        enableRAG: true,
        excludeFromChatPresetPicker: true,
        temperature: 0.1,
      }),
    ],
    answers: {
      'ragDocuments:read': () => ({
        success: true,
        section: { ragList: ['plans', 'diary'].map((hash) => ({ hash, isChecked: true })) },
      }),
    },
  })
  const remoteKey = opened.conversations.createConversation({ kind: 'homeAgent', presetName: 'Home Agent' })
  // The window follows activeKey asynchronously, so the picker may be read only after the pending
  // promises have run.
  const show = async (key: string) => {
    opened.conversations.activeKey = key
    await flushPromises()
  }
  return { ...opened, remoteKey, desktopKey: opened.conversations.activeKey, show }
}

test('turns side by side keep to their own preset and documents, whatever the user does meanwhile', async () => {
  const { chat, conversations, presets, remoteKey, desktopKey } = await openDesktop()
  chat.updateFileCheckStatus('diary', true)
  // 'gone' isn't in the document list, so the remote turn ends up with ['plans'].
  conversations.setThreadRagHashes(remoteKey, ['plans', 'gone'])
  // Changes the live settings, which the desktop turn takes. The remote turn keeps its preset's
  // 0.1.
  chat.temperature = 0.9

  // Both turns start before the changes below, none of which may reach them.
  const [desktop, remote] = [chat.startTurn(desktopKey), chat.startTurn(remoteKey)]
  chat.temperature = 0
  chat.systemPrompt = 'Else.'
  chat.setBuiltinToolEnabled('browseWeb', false)
  chat.uncheckAllFiles()

  const taken = [desktop, remote].map(({ preset, settings, documentHashes }) => [
    preset?.name,
    settings.systemPrompt,
    settings.temperature,
    documentHashes,
  ])
  expect(taken).toEqual([
    ['Assistant', 'Assist.', 0.9, ['diary']],
    ['Home Agent', 'Answer from home.', 0.1, ['plans']],
  ])
  // The browseWeb switch was set after the start. It doesn't show here, as structuredClone copies
  // nested objects too.
  expect([desktop, remote].map(({ settings }) => settings.builtinToolEnablement)).toEqual([{}, {}])
  // The phone's turn left the desktop where it was, and both threads know what they ran on.
  expect([
    presets.activePresetName,
    conversations.getThreadMeta(remoteKey),
    conversations.getThreadMeta(desktopKey),
  ]).toEqual([
    'Assistant',
    { presetName: 'Home Agent', variant: null, kind: 'homeAgent' },
    { presetName: 'Assistant', variant: null, kind: 'main' },
  ])
})

test('opening a conversation brings its preset back; one without a preset leaves the picker alone', async () => {
  const { chat, conversations, presets, desktopKey, remoteKey, show } = await openDesktop()
  // Starting a turn stamps the Assistant on this thread, which is what brings it back later
  // although the Writer is chosen next.
  chat.startTurn(desktopKey)
  chat.applyPresetToGlobals('Writer', null)
  const fresh = conversations.createConversation()
  const gone = conversations.createConversation({ presetName: 'Removed' })
  const seen: (string | null)[] = []
  // `fresh` comes up after different presets: it keeps the Writer the first time and the Assistant
  // the second. `gone` names a preset that doesn't exist and changes nothing either.
  for (const key of [fresh, gone, desktopKey, fresh, remoteKey, fresh, remoteKey, desktopKey]) {
    await show(key)
    seen.push(presets.activePresetName)
  }
  // The Home Agent isn't in the picker: leaving its thread for a new conversation brings the last chat preset back.
  expect(seen).toEqual([
    'Writer',
    'Writer',
    'Assistant',
    'Assistant',
    'Home Agent',
    'Assistant',
    'Home Agent',
    'Assistant',
  ])
})

test('a turn in the thread on screen runs on what is shown, even before the window has followed', async () => {
  const { chat, conversations, presets, remoteKey } = await openDesktop()
  // Set directly and not through `show`, so nothing has been awaited when the turn starts.
  conversations.activeKey = remoteKey
  expect(chat.startTurn(remoteKey).settings.systemPrompt).toBe('Answer from home.')
  // The prompt alone would also be right if the turn had used the preset's own settings. This
  // shows that startTurn has moved the live ones along, at once.
  expect([presets.activePresetName, chat.systemPrompt]).toEqual(['Home Agent', 'Answer from home.'])
})
