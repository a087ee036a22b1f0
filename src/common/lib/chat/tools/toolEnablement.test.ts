/*
 * Tests where a preset's map of tool switches comes from and that it stays the preset's own. A
 * saved map goes first, then the older build's, then the fallback, and a tool without an entry
 * takes its default. Several tests compare objects by identity, since two presets that share one
 * map would still look equal by content.
 */
import { expect, test } from 'vitest'
import {
  allToolsOff,
  isToolEnabled,
  readLegacyToolEnablement,
  seedToolEnablementPerPreset,
  toolEnablementForPreset,
  type ToolEnablement,
} from './toolEnablement.ts'

// `constructor` exists on every plain object by inheritance. Only own keys count as entries, so it
// falls to the default, which is on.
test.each([
  ['comfyUI', {}, true],
  ['comfyUI', { comfyUI: false }, false],
  ['captureScreenshot', {}, false],
  ['captureScreenshot', { captureScreenshot: true }, true],
  ['constructor', {}, true],
])('the tool %s with the choices %j is on: %s', (tool, enablement, isOn) => {
  expect(isToolEnabled(enablement, tool)).toBe(isOn)
})

const legacy = { browseWeb: false }
const fallback = { comfyUI: false }

// 'yes' is no boolean, so that entry is dropped and the rest of the map still counts. An empty map
// is a choice and beats the older one, while a plain string is no map and lets the older one
// through.
test.each<[string, unknown, ToolEnablement | undefined, ToolEnablement]>([
  ['its own choices', { comfyUI: true, browseWeb: 'yes' }, legacy, { comfyUI: true }],
  ['its own choice of all defaults', {}, legacy, {}],
  ["the older build's", 'nonsense', legacy, legacy],
  ['the fallback', undefined, undefined, fallback],
])('a preset starts from %s', (_, saved, old, live) => {
  expect(toolEnablementForPreset(saved, old, fallback)).toEqual(live)
})

test('no preset shares its map with another one', () => {
  const settings = { Assistant: { temperature: 0.7 }, Painter: { builtinToolEnablement: {} }, Coder: {} }
  const seeded = seedToolEnablementPerPreset(settings, legacy)
  expect(seeded).toEqual({
    Assistant: { temperature: 0.7, builtinToolEnablement: legacy },
    Painter: settings.Painter,
    Coder: { builtinToolEnablement: legacy },
  })
  // A set tells objects apart by identity, so a size of three shows that both seeded presets got
  // copies.
  expect(new Set([legacy, seeded.Assistant?.builtinToolEnablement, seeded.Coder?.builtinToolEnablement]).size).toBe(3)
  // Seeding again changes nothing: once all presets have a map, the very same object comes back.
  expect(seedToolEnablementPerPreset(seeded, legacy)).toBe(seeded)
  for (const copy of [toolEnablementForPreset(legacy, undefined), toolEnablementForPreset(undefined, legacy)]) {
    expect(copy).not.toBe(legacy)
  }
  expect(allToolsOff()).not.toBe(allToolsOff())
})

// An empty older map counts as none, unlike a preset's own empty map.
test.each([
  ['{"backend":"llamaCPP","builtinToolEnablement":{"comfyUI":false}}', { comfyUI: false }],
  ['{"builtinToolEnablement":{}}', undefined],
  ['{}', undefined],
  ['{ not json', undefined],
  [undefined, undefined],
])("the older build's choices in %j", (persisted, enablement) => {
  expect(readLegacyToolEnablement(persisted)).toEqual(enablement)
})
