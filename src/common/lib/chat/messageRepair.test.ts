/*
 * Checks the repairs of stored histories: open tool calls are closed as failed, and inline audio
 * is taken out of speech results. Identity matters as much as content, since callers tell by it
 * whether anything changed, so several checks compare objects and not just their values.
 */
import { expect, test } from 'vitest'
import { completeOrphanedToolParts, repairMessages, sanitizeBulkyToolOutputs } from './messageRepair.ts'

const INTERRUPTED = 'Tool call did not complete (interrupted).'

// Covers both open states, input complete and input still streaming, and both kinds of tool part,
// named by type or dynamic.
test('an open tool call becomes a failed one, and its neighbours stay the same objects', () => {
  const text = { type: 'text', text: 'Searching' }
  const question = { role: 'user', parts: [{ type: 'text', text: 'Find it' }] }
  const repaired = completeOrphanedToolParts([
    question,
    {
      role: 'assistant',
      parts: [
        text,
        { type: 'tool-searchWeb', toolCallId: 'a', state: 'input-available', input: { query: 'x' } },
        { type: 'dynamic-tool', toolName: 'mcp', toolCallId: 'b', state: 'input-streaming' },
      ],
    },
  ])
  expect(repaired).toEqual([
    question,
    {
      role: 'assistant',
      parts: [
        text,
        {
          type: 'tool-searchWeb',
          toolCallId: 'a',
          state: 'output-error',
          input: { query: 'x' },
          errorText: INTERRUPTED,
        },
        { type: 'dynamic-tool', toolName: 'mcp', toolCallId: 'b', state: 'output-error', errorText: INTERRUPTED },
      ],
    },
  ])
  // Equal content would not be enough here: a copied message or part would look like a change to
  // whoever compares by identity.
  expect(repaired[0]).toBe(question)
  expect(repaired[1]?.parts[0]).toBe(text)
})

test('stored speech calls lose their inline audio and nothing else', () => {
  const speech = (output: object) => [{ role: 'assistant', parts: [{ type: 'tool-synthesizeTextToSpeech', output }] }]
  const kept = { ok: true, message: 'Saved', savedFilePath: '/clips/a.wav' }
  // The strict comparison also fails when the audio key stays behind with an undefined value,
  // which a plain one would let through.
  expect(sanitizeBulkyToolOutputs(speech({ ...kept, audioDataUri: 'data:audio/wav;base64,AAAA' }))).toStrictEqual(
    speech(kept),
  )
})

// Calls that ended, well or badly, are left alone. Null, numbers, an assistant message without
// parts and parts that are no records must pass through without throwing.
test.each([
  [
    'finished calls',
    [
      {
        role: 'assistant',
        parts: [
          { type: 'text', text: 'Here' },
          { type: 'tool-comfyUI', state: 'output-available', output: {} },
          { type: 'tool-comfyUI', state: 'output-error', errorText: 'No model' },
        ],
      },
    ],
  ],
  [
    'a speech call without inline audio',
    [{ role: 'assistant', parts: [{ type: 'tool-synthesizeTextToSpeech', output: { ok: true } }] }],
  ],
  ['messages of no known shape', [null, 7, { role: 'assistant' }, { role: 'assistant', parts: [null, 'text'] }]],
])('%s come back as the very same list', (_, messages: unknown[]) => {
  expect(repairMessages(messages)).toBe(messages)
})
