/*
 * Checks which kind of running work locks the prompt bar in each mode, and what happens to the
 * typed text when that lock changes.
 */
import { expect, test } from 'vitest'
import { promptBusy, promptOnBusyChange } from './promptBusy.ts'

test('the prompt bar is busy only for the target it would send to', () => {
  const modes = ['chat', 'agent', 'audio', 'imageGen', 'video'] as const
  // One target is busy at a time, and the modes it locks are collected, so a mode that listens to
  // a wrong target shows up too.
  const busyIn = (targets: object) =>
    modes.filter((mode) => promptBusy(mode, { agentSession: false, conversation: false, panelRun: false, ...targets }))
  expect([busyIn({ agentSession: true }), busyIn({ conversation: true }), busyIn({ panelRun: true })]).toEqual([
    ['agent'],
    ['chat', 'audio'],
    ['imageGen', 'video'],
  ])
})

// `wasBusy` is the opposite of `busy`, so each row is a real change. Chat text is cleared only if
// it was submitted.
test.each([
  ['chat', true, true, { clearPrompt: true, resetSubmitted: true }],
  ['chat', true, false, { clearPrompt: false, resetSubmitted: true }],
  ['chat', false, false, { clearPrompt: false, resetSubmitted: true }],
  ['imageGen', true, true, { clearPrompt: false, resetSubmitted: false }],
  ['imageGen', false, true, { clearPrompt: false, resetSubmitted: true }],
] as const)('%s turns busy: %s, submitted: %s', (mode, busy, submitted, expected) =>
  expect(promptOnBusyChange(mode, { busy, wasBusy: !busy, submitted })).toEqual(expected),
)
