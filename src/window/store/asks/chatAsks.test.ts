import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { ChatAskBody, ChatAskPayload, ConfigChange } from '../../../common/types/asks.ts'
import { parts } from '../../parts/parts.ts'
import { chatPreset } from '../../testing/presets.ts'
import { standIn } from '../../testing/standIns.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../chat/conversationNames.ts'
import { openChatWindow } from '../chat/testing.ts'
import { startAnswers } from './answers.ts'

/**
 * The preset on screen is the parameter, because settings of the Home Agent can be changed only
 * while its own preset is active.
 */
async function open(presetName: string) {
  const opened = await openChatWindow({
    presets: [chatPreset(presetName)],
    answers: {
      'chat:answer': () => undefined,
      stopService: () => 'stopped',
      startService: () => 'running',
      updateServiceSettings: () => undefined,
    },
  })
  standIn({ homeAgent: {} })
  startAnswers()
  let asked = 0
  const ask = async (body: ChatAskBody) => {
    // Each question needs a fresh id, since a repeated one counts as the same question and isn't
    // worked on again.
    opened.host.push('chat:ask', { ...body, requestId: `r${(asked += 1)}` } as ChatAskPayload)
    await flushPromises()
    // Returns all replies of the test so far, not just those to this question, with the ids
    // stripped for easier comparison.
    return opened.host.callsOf('chat:answer').map(([{ requestId: _requestId, ...answer }]) => answer)
  }
  return { ...opened, ask }
}

const change = (field: ConfigChange['field'], value: unknown): ConfigChange => ({
  field,
  label: field,
  from: '',
  to: '',
  value,
})

test('a voice reports its phases, and a question that nobody can answer gets an error', async () => {
  const { ask } = await open('Assistant')
  const clip = { audioBase64: 'AA==', mediaType: 'audio/wav', voice: 'Ryan', engine: 'kokoro' as const }
  standIn({
    speech: {
      async synthesizeClip({ text, onPhase }) {
        // Reported before the text is checked, so the failing call also sends its phase ahead of
        // the error.
        onPhase('generating')
        if (!text) throw new Error('no voice model')
        return clip
      },
      readyTranscriptionForInput: async () => {},
      transcribe: async (audio) => ({ text: `${audio.type} ${audio.size}` }),
    },
  })
  // The media part loads but brings no stores, so the thumbnail question below finds no `models3d`
  // and ends in an error.
  vi.spyOn(parts.media, 'load').mockResolvedValue({ part: {}, english: {} as never })
  const phase = { progress: true, phase: 'generating' }
  expect(await ask({ kind: 'speech-synthesize', text: 'Hi', voice: {} })).toEqual([phase, { result: clip }])
  // Skips the phase and the result of the first question.
  expect((await ask({ kind: 'speech-synthesize', text: '', voice: {} })).slice(2)).toEqual([
    phase,
    { error: 'no voice model' },
  ])
  // `AAAA` decodes to three zero bytes, hence the size 3 in the text; the type shows that
  // `mediaType` reached the blob.
  expect((await ask({ kind: 'speech-transcribe', audioBase64: 'AAAA', mediaType: 'audio/wav' })).at(-1)).toEqual({
    result: { text: 'audio/wav 3' },
  })
  expect((await ask({ kind: 'render-3d-thumbnail', modelBase64: 'AA==' })).at(-1)).toEqual({
    error: "This isn't available yet.",
  })
})

test('confirmed changes reach the live settings, and tell whether the model loads again', async () => {
  const { ask, chat } = await open(HOME_AGENT_CHAT_PRESET_NAME)
  const apply = (...changes: ConfigChange[]) => ask({ kind: 'home-agent-apply', targetBackend: 'llamaCPP', changes })
  // A temperature alone applies without loading the model again.
  expect(await apply(change('temperature', 0.3))).toEqual([{ result: { backendChanged: false } }])
  // Here model and context size change, so the reply says that the backend changed. `at(-1)`
  // passes over the reply to the first change.
  expect((await apply(change('model', 'own/eyes/eyes.gguf'), change('contextSize', 4096))).at(-1)).toEqual({
    result: { backendChanged: true },
  })
  // The 0.3 from the first question must survive the second one.
  expect([chat.temperature, chat.activeModel, chat.contextSize]).toEqual([0.3, 'own/eyes/eyes.gguf', 4096])
})

test('nothing changes once another preset is on screen', async () => {
  const { ask, chat } = await open('Assistant')
  // Read beforehand, so the last line can show that the refused change left no trace.
  const before = chat.temperature
  const answer = await ask({
    kind: 'home-agent-apply',
    targetBackend: 'llamaCPP',
    changes: [change('temperature', 0.1)],
  })
  expect(answer).toEqual([{ error: 'Home Agent settings can only be changed while the Home Agent preset is active.' }])
  expect(chat.temperature).toBe(before)
})
