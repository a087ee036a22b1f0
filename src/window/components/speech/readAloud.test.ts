/*
 * Plays whole conversations against a fake engine and collects what would be spoken. openWindow
 * starts readAnswersAloud on prepared stores and returns ask and answer, which flush after each
 * step so that the watcher sees a turn begin before it ends. Setting pendingVoiceTurn before ask
 * makes that question a spoken one.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'
import { useSpeechIO } from '../../store/speech/speechIO.ts'
import { answerChunks, fakeChatEngine } from '../../testing/chatEngine.ts'
import { pretend } from '../../testing/standIns.ts'
import { readAnswersAloud } from './readAloud.ts'

async function openWindow() {
  const { host, conversations, chat: settings } = await openChatWindow()
  const engine = fakeChatEngine(host)
  const [chat, speech] = [useOpenAiCompatibleChat(), useSpeechIO()]
  const heard: string[] = []
  pretend(speech, { speakRepliesAvailable: true, speak: async (text) => void heard.push(text) })
  pretend(settings, { speakRepliesAllowed: () => true })
  readAnswersAloud()
  let turns = 0

  async function ask(question: string) {
    void chat.generate(question)
    await flushPromises()
  }
  async function answer(text: string, key = conversations.activeKey) {
    // The counter gives each answer an id of its own, so that no answer is taken for an earlier
    // one.
    engine.say(key, ...answerChunks(`turn${++turns}`, text))
    engine.end(key)
    await flushPromises()
  }
  return { chat, speech, conversations, heard, ask, answer }
}

test('only the answer to a spoken question is read aloud, also when the next one is dictated meanwhile', async () => {
  const { speech, heard, ask, answer } = await openWindow()
  await ask('Typed')
  // The typed question has already begun, so this mark belongs to the next one: 'One' stays silent
  // and 'Two' is read.
  speech.pendingVoiceTurn = true
  await answer('One')
  expect(heard).toEqual([])
  await ask('Spoken')
  await answer('Two')
  await ask('Typed again')
  await answer('Three')
  expect(heard).toEqual(['Two'])
})

test('nobody is talked over who speaks the next question already', async () => {
  const { speech, heard, ask, answer } = await openWindow()
  speech.pendingVoiceTurn = true
  await ask('Spoken')
  // The question was spoken, but a recording is running by the time its answer ends.
  speech.isRecording = true
  await answer('Late')
  expect(heard).toEqual([])
})

test('an answer that was stopped, or left for another conversation, is not read, nor is another in its place', async () => {
  const { chat, speech, conversations, heard, ask, answer } = await openWindow()
  speech.pendingVoiceTurn = true
  await ask('Spoken')
  chat.stop()
  await answer('Half an')

  speech.pendingVoiceTurn = true
  await ask('Spoken')
  const left = conversations.activeKey
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  // This answer ends in a conversation that isn't the active one.
  await answer('Unheard', left)
  await ask('Typed')
  await answer('Silent')
  conversations.activeKey = left
  await flushPromises()
  // The first conversation is still remembered as spoken, since its answer ended out of sight. The
  // typed question has to clear that, or 'Silent, too' would be read.
  await ask('Typed there')
  await answer('Silent, too')
  expect(heard).toEqual([])
})
