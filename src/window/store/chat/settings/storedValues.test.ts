/*
 * Passes one bag of sound and damaged values through the reader and expects exactly the sound ones
 * back.
 */
import { expect, test } from 'vitest'
import { readSettingsBag } from './storedValues.ts'

test('a damaged value counts as never stored, and costs only itself', () => {
  const good = {
    backend: 'cloud',
    selectedModels: { llamaCPP: 'a', cloud: null },
    maxTokens: 5,
    thinkingEnabled: false,
    ragMode: 'standard',
    builtinToolEnablement: 'left to its own rules',
    builtinToolPresetEnablement: { Draft: true },
    stashedStandardContextSize: null,
  }
  // NaN is a number by type but not finite, and other is no backend; unknown goes because only
  // listed fields are read.
  const damaged = {
    selectedEmbeddingModels: { other: 'b' },
    systemPrompt: 7,
    contextSize: '8192',
    temperature: NaN,
    reasoningEffort: 'endless',
    metricsEnabled: 1,
    builtinToolDefaultPresets: { 'comfyUI:image': 3 },
    selectedDeviceId: {},
    unknown: true,
  }
  expect(readSettingsBag({ ...good, ...damaged })).toEqual(good)
})
