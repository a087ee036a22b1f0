/*
 * Follows help mode from a click to the text in its panel: finding the control that was meant,
 * turning a preset into a title and a body, and opening and closing the panel. It also checks that
 * the tour has texts and that names change with the partner's branding. A fresh window comes
 * before each test, so no open panel or branding carries over.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import { useOemBranding } from '../oemBranding.ts'
import { useContextualHelp } from './contextualHelp.ts'
import { findPresetByName, helpTopicFromPreset, helpTopicFromPresetVariant, resolveHelpTarget } from './topics.ts'
import { TOUR_STEPS, TOUR_STEPS_ALTERNATIVE } from './tour.ts'

// `void` drops the returned host, since vitest would run a function returned from this hook as a
// clean-up.
beforeEach(() => void freshWindow())

test('a click means the nearest control with help', () => {
  // The `em` repeats the id of a real control inside the panel, to prove that the panel's own area
  // wins over a known id.
  document.body.innerHTML = `
    <button id="send-button"><i></i></button>
    <section data-zmbx-preset-name="Draft"><b></b><p data-zmbx-preset-name="Draft" data-zmbx-variant-name="fast"><u></u></p></section>
    <div data-zmbx-help="preset-selector"><s></s></div>
    <div id="contextual-help-panel"><em id="send-button"></em></div>
    <main><q></q></main>`
  const resolve = (selector: string) => {
    // Leaves the element out so that plain objects can be compared; a null result becomes an empty
    // object.
    const { element: _, ...help } = resolveHelpTarget(document.querySelector(selector)) ?? { element: null }
    return help
  }
  // `u` stops at the paragraph, which names preset and variant, while `b` climbs past it to the
  // section and finds only the preset. `q` reaches the root without finding help.
  expect(['i', 'u', 'b', 's', 'em', 'q'].map(resolve)).toEqual([
    { kind: 'topic', topicId: 'send-button' },
    { kind: 'variant', presetName: 'Draft', variantName: 'fast' },
    { kind: 'preset', presetName: 'Draft' },
    { kind: 'topic', topicId: 'preset-selector' },
    {},
    {},
  ])
})

test('presets explain themselves', () => {
  const chat = chatPreset('Agent', {
    description: 'Works.',
    extendedDescription: 'Pick a folder.',
    tags: ['Files', 'Tools'],
  })
  const comfy = comfyPreset('Agent', {
    variants: [{ name: 'f', displayName: 'Fast' }],
    extendedDescription: { f: 'Quick.' },
  })
  // Both presets are called Agent, so the preferred type decides, not the order in the list.
  expect(findPresetByName([chat, comfy], 'Agent', 'comfy')).toBe(comfy)
  expect([
    helpTopicFromPreset(chat, 'Agent'),
    helpTopicFromPresetVariant(comfy, 'Agent', 'f'),
    helpTopicFromPreset(null, 'Gone'),
  ]).toEqual([
    { title: 'Agent Maker', body: 'Works.\n\nPick a folder.\n\nFiles · Tools' },
    { title: 'Fast', body: 'Quick.' },
    { title: 'Gone', body: 'This preset is not available at the moment.' },
  ])
})

test('every stop of the tour has something to say', () => {
  // Comparing the filtered list with an empty one makes a failure print the steps that lack a
  // text.
  expect([...TOUR_STEPS, ...TOUR_STEPS_ALTERNATIVE].filter(({ title, descr }) => !title || !descr)).toEqual([])
})

test('leaving help mode closes its panel', () => {
  const help = useContextualHelp()
  help.toggle()
  // Help mode is on, but an unknown id opens no panel.
  help.openPanel(document.body, 'unknown')
  expect([help.active, help.panelOpen]).toEqual([true, false])
  help.openPanel(document.body, 'send-button')
  expect([help.panelTopic?.title, help.panelOpen]).toEqual(['Send', true])
  // This second toggle switches off, which clears topic and anchor as well.
  help.toggle()
  expect([help.active, help.panelOpen]).toEqual([false, false])
})

test("names read differently on the partner's machines, as soon as that is known", async () => {
  freshWindow({ detectOem: () => ({ vendor: 'oskir', manufacturer: 'Oskir', overridden: false }) })
  const branding = useOemBranding()
  const names = () => [branding.arcadeLabel, ...['Agent', 'Dodo Rurid'].map(branding.presetLabel)]
  // Read before the answer about the machine has arrived, so the neutral names still hold.
  expect(names()).toEqual(['My Arcade', 'Agent Maker', 'Dodo Rurid'])
  await flushPromises()
  expect(names()).toEqual(['My Oskir Arcade', 'Agent Maker', 'Oskir Dodo Rurid'])
})
