import { expect, test } from 'vitest'
import { fillTemplate } from '../../common/lib/fillTemplate.ts'
import { mediaUrl } from '../../common/lib/mediaUrl.ts'
import { compareVersions } from './compareVersions.ts'
import { getTranslationLabel, mapModeToLabel, mapStatusToColor, mapToDisplayStatus } from './labels.ts'
import { promptBusy, promptOnBusyChange } from './promptBusy.ts'

test.each([
  ['0.10.0', '0.9.0', 1],
  ['b7446', 'b7500', -1],
  ['b7446', '7446', 0],
  ['2025.4.0', '2025.4', 0],
  ['2.3.0-nightly', '2.3.0', 0],
  ['1.0.0rc1', '1.0.0', 1],
])('version %s against %s', (a, b, sign) => expect(Math.sign(compareVersions(a, b))).toBe(sign))

test('labels', () => {
  expect([mapToDisplayStatus('stopped'), mapStatusToColor('installationFailed')]).toEqual([
    'Installed',
    'var(--state-failed)',
  ])
  expect([mapToDisplayStatus('uninitializedStatus'), mapStatusToColor('uninitializedStatus')]).toEqual([
    'uninitializedStatus',
    'var(--state-other)',
  ])
  expect([mapModeToLabel('agent'), mapModeToLabel('imageEdit')]).toEqual(['Agent', 'Image Edit'])
  expect(getTranslationLabel('SETTINGS_IMAGE_COMFY_', 'Canny - High Threshold')).toBe(
    'SETTINGS_IMAGE_COMFY_CANNY_HIGH_THRESHOLD',
  )
})

test('a template keeps what has no value, and never fills a filled text again', () => {
  expect(fillTemplate('{a} {b} {c} {not a key} {toString}', { a: 0, b: '{a}' })).toBe(
    '0 {a} {c} {not a key} {toString}',
  )
})

test('a media address keeps its path out of the host part, whatever the system writes paths with', () => {
  expect(mediaUrl('\\My Pictures\\Cat #1.png')).toBe('zmbx-media://media/My%20Pictures/Cat%20%231.png')
})

test('the prompt bar is busy only for the target it would send to', () => {
  const modes = ['chat', 'agent', 'audio', 'imageGen', 'video'] as const
  const busyIn = (targets: object) =>
    modes.filter((mode) => promptBusy(mode, { agentSession: false, conversation: false, panelRun: false, ...targets }))
  expect([busyIn({ agentSession: true }), busyIn({ conversation: true }), busyIn({ panelRun: true })]).toEqual([
    ['agent'],
    ['chat', 'audio'],
    ['imageGen', 'video'],
  ])
})

test.each([
  ['chat', true, true, { clearPrompt: true, resetSubmitted: true }],
  ['chat', true, false, { clearPrompt: false, resetSubmitted: true }],
  ['chat', false, false, { clearPrompt: false, resetSubmitted: true }],
  ['imageGen', true, true, { clearPrompt: false, resetSubmitted: false }],
  ['imageGen', false, true, { clearPrompt: false, resetSubmitted: true }],
] as const)('%s turns busy: %s, submitted: %s', (mode, busy, submitted, expected) =>
  expect(promptOnBusyChange(mode, { busy, wasBusy: !busy, submitted })).toEqual(expected),
)
