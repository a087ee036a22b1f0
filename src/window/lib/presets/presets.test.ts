/*
 * Pins the rules that decide what a preset opens, what its stored keys are called, and whether it
 * may be used. Most cases are plain calls listed in one array or table, so a failure shows the
 * whole row of results at once. The tests on the drive and on the service share `withDrive` and
 * `stopped`, which they copy and vary but do not change.
 */
import { expect, test } from 'vitest'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import {
  modelMeetsPresetRequirements,
  requiredServiceGate,
  trevanePresetHidden,
  type TrevanePresetContext,
} from './gates.ts'
import { agentEmptyStateKind, buttonModeFor, presetToMode } from './modes.ts'
import { currentPresetName, presetDisplayName, renamePresetKeys } from './names.ts'

// The second row is in the category audio and still opens the agent: the flag outranks the
// category. A Comfy preset without a usable category falls back to making images.
test.each([
  [chatPreset('Speech', { ttsPreset: true }), 'chat'],
  [chatPreset('Agent', { agentPreset: true, category: 'audio' }), 'agent'],
  [chatPreset('Speech', { category: 'audio' }), 'audio'],
  [comfyPreset('Draft'), 'imageGen'],
  [comfyPreset('Odd', { category: 'uncategorized' }), 'imageGen'],
  [comfyPreset('Edit', { category: 'edit-images' }), 'imageEdit'],
  [comfyPreset('Film', { category: 'create-videos' }), 'video'],
])('$name of category $category opens %s', (preset, mode) => expect(presetToMode(preset)).toBe(mode))

test('agent mode is reached through chat, and greets by what its preset makes', () => {
  expect([buttonModeFor('agent'), buttonModeFor('video')]).toEqual(['chat', 'video'])
  // No name at all and a name without a greeting of its own both give the folder. The former name
  // "Game Maker Quick" gives the same kind as "Rudiv Uzovo", its current one.
  expect(['Agent', undefined, 'Dodo Rurid', 'Rudiv Uzovo', 'Game Maker Quick'].map(agentEmptyStateKind)).toEqual([
    'folder',
    'folder',
    'game-agent',
    'quick-coder',
    'quick-coder',
  ])
})

test('what is stored under a former name follows the preset, and never replaces what its current name has', () => {
  expect(['Game Maker', 'Dodo Rurid Quick', 'Assistant'].map(currentPresetName)).toEqual([
    'Dodo Rurid',
    'Rudiv Uzovo',
    'Assistant',
  ])
  // Only the part before the first colon is the preset's name. "Slow:er" therefore keeps its own
  // colon while the name in front of it changes.
  expect(
    renamePresetKeys({ 'Game Maker': 1, 'Game Maker Quick:Fast': 2, 'Dodo Rurid Quick:Slow:er': 3, Assistant: 4 }),
  ).toEqual({ 'Dodo Rurid': 1, 'Rudiv Uzovo:Fast': 2, 'Rudiv Uzovo:Slow:er': 3, Assistant: 4 })
  // With both keys present the value under the former name is dropped, whatever the order of the
  // keys.
  expect(renamePresetKeys({ 'Game Maker': 'old', 'Dodo Rurid': 'current' })).toEqual({ 'Dodo Rurid': 'current' })
  const unchanged = { Assistant: 1 }
  // `toBe` asks for the very same object, so a caller can tell by identity that nothing had to be
  // renamed.
  expect(renamePresetKeys(unchanged)).toBe(unchanged)
  // The shown name may differ from the stored one, so it must not be used as a key.
  expect(['Agent', 'Dodo Rurid'].map(presetDisplayName)).toEqual(['Agent Maker', 'Dodo Rurid'])
})

test('a model must have every capability that the preset asks for', () => {
  const nothing = {
    vision: false,
    toolCalling: false,
    reasoning: false,
    coding: false,
    agentic: false,
    npuSupport: false,
  }
  const model = { supportsAgentic: true, supportsToolCalling: true }
  // A model that declares nothing passes as long as nothing is asked. In the last case agentic is
  // met but coding is not declared, and one gap is enough to refuse.
  expect([
    modelMeetsPresetRequirements({}, nothing),
    modelMeetsPresetRequirements(model, { ...nothing, agentic: true, toolCalling: true }),
    modelMeetsPresetRequirements(model, { ...nothing, agentic: true, coding: true }),
  ]).toEqual([true, true, false])
})

const withDrive: TrevanePresetContext = { trevaneSsdDetected: true, services: [], disabledBackends: [] }
const stopped = { serviceName: 'sdcpp-backend', status: 'stopped' } as const
// The last column says whether the preset is hidden. A stopped service still counts as installed,
// but switching off its backend hides the preset again.
test.each([
  ['no partner needed, no drive', {}, { ...withDrive, trevaneSsdDetected: false }, false],
  ['no drive', { requiresTrevane: true }, { ...withDrive, trevaneSsdDetected: false }, true],
  ['the drive alone is enough', { requiresTrevane: true }, withDrive, false],
  ['service unknown', { requiresTrevane: true, requiresService: 'sdcpp-backend' }, withDrive, true],
  [
    'service installed',
    { requiresTrevane: true, requiresService: 'sdcpp-backend' },
    { ...withDrive, services: [stopped] },
    false,
  ],
  [
    'service switched off',
    { requiresTrevane: true, requiresService: 'sdcpp-backend' },
    { ...withDrive, services: [stopped], disabledBackends: ['sdcpp-backend'] },
    true,
  ],
] as const)('partner preset: %s', (_, preset, context, hidden) => {
  // `as const` makes the lists of the table readonly, so they are copied into arrays that the
  // context type accepts.
  expect(
    trevanePresetHidden(preset, {
      ...context,
      services: [...context.services],
      disabledBackends: [...context.disabledBackends],
    }),
  ).toBe(hidden)
})

test('a preset that lacks its service says which to install', () => {
  const gate = (services: Parameters<typeof requiredServiceGate>[1]) =>
    requiredServiceGate('sdcpp-backend', services, () => 'sd.cpp')
  const refused = { enabled: false, reason: 'Install sd.cpp on the Setup page to use this preset.' }
  // A service that is absent from the list and one marked as not installed are refused alike. A
  // stopped one passes, and so does a preset that names no service.
  expect([
    gate([]),
    gate([{ ...stopped, status: 'notInstalled' }]),
    gate([stopped]),
    requiredServiceGate(undefined, [], () => ''),
  ]).toEqual([refused, refused, { enabled: true }, { enabled: true }])
})
