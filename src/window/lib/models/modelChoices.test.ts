/*
 * Runs one fixed list of models through the choice for a picker, each time in another situation,
 * and compares the names that are left. A row gives only what differs from a plain chat preset on
 * the llamaCPP backend; the rest is filled in before the call. The order of the names counts as
 * well as which ones are there.
 */
import { expect, test } from 'vitest'
import { llmModelChoices, type ChoiceModel, type ModelChoiceContext } from './modelChoices.ts'

/**
 * The given fields come last and so replace the defaults, which describe a catalogue model without
 * any abilities.
 */
const model = (name: string, fields: Partial<ChoiceModel> = {}): ChoiceModel => ({
  name,
  type: 'llamaCPP',
  isPredefined: true,
  ...fields,
})
const chat = { type: 'chat' }

/**
 * The favourite stands third on purpose: it has to move to the front, while the others keep this
 * order.
 */
const models = [
  model('plain'),
  model('sees', { supportsVision: true }),
  model('favourite', { favorite: true }),
  model('huge', { requiresTrevane: true, largeMoe: true }),
  model('agent', { supportsToolCalling: true, supportsAgentic: true }),
  model('tools', { supportsToolCalling: true }),
  model('added', { isPredefined: false }),
  model('added tools', { isPredefined: false, supportsToolCalling: true }),
  model('gpu', { type: 'karvex' }),
  model('npu', { type: 'karvex', npuSupport: true }),
  model('remote', { type: 'cloud', isPredefined: false }),
]

// "added tools" appears once tool calling is required, since it declares what is wanted, while
// "added" stays out until text alone or advanced mode lets it in. The comfy row requires tools in
// vain, as demands count for chat presets only.
test.each<[string, Partial<ModelChoiceContext>, string[]]>([
  ['without a preset', { preset: null }, ['favourite', 'plain', 'sees', 'agent', 'tools']],
  ['with the partner’s drive', { trevaneSsdDetected: true, preset: { ...chat, filterLargeMoeOnly: true } }, ['huge']],
  ['for tools', { preset: { ...chat, requiresToolCalling: true } }, ['agent', 'tools', 'added tools']],
  ['for agents', { preset: { ...chat, requiresToolCalling: true, requiresAgentic: true } }, ['agent']],
  [
    'for text alone',
    { preset: { ...chat, filterTxt2TxtOnly: true } },
    ['favourite', 'plain', 'agent', 'tools', 'added'],
  ],
  [
    'in advanced mode',
    { preset: { ...chat, advancedMode: true } },
    ['favourite', 'plain', 'sees', 'agent', 'tools', 'added', 'added tools'],
  ],
  [
    'under an image preset',
    { preset: { type: 'comfy', requiresToolCalling: true } },
    ['favourite', 'plain', 'sees', 'agent', 'tools'],
  ],
  ['on a graphics card', { backend: 'karvex' }, ['gpu']],
  ['on an NPU', { backend: 'karvex', onNpu: true }, ['npu']],
  ['of a provider', { backend: 'cloud', preset: { ...chat, requiresAgentic: true } }, ['remote']],
])('models %s', (_, context, expected) => {
  // The row is spread last, so its null preset really replaces the chat one.
  const found = llmModelChoices(models, {
    backend: 'llamaCPP',
    preset: chat,
    onNpu: false,
    trevaneSsdDetected: false,
    ...context,
  })
  expect(found.map(({ name }) => name)).toEqual(expected)
})
