/*
 * Feeds hand-built settings, presets and worlds to `inferChat` and compares selected fields of
 * what it derives. A model list goes through `worldOf`, which turns it into offered models and
 * fills in the rest of the world; `infer` then lays a few settings over the initial ones and runs
 * the inference. Nothing is mounted or mocked, and no state passes between tests, so each case
 * depends only on its own arguments and the constant fixtures. Two tests also call the model list
 * functions directly, to hold the list and the turn to the same choice.
 */
import { expect, test } from 'vitest'
import { informationOf } from '../../../../common/lib/backends.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import type { CloudProvider } from '../cloudProviders.ts'
import { initialChatSettings, type ChatSettings } from './chatSettings.ts'
import { inferChat, type ChatInference, type ChatWorld } from './inference.ts'
import { markChosen, offeredChatModels, offeredEmbeddingModels, type ListedModel } from './models.ts'

/**
 * The two profiles differ in every value, so a result shows which one was taken. It states no
 * `maxContextSize`: under llama.cpp nothing from the catalogue caps its window.
 */
const thinker: ListedModel = {
  name: 'thinker',
  type: 'llamaCPP',
  supportsThinkingToggle: true,
  llamaCppArgs: '--jinja',
  inferenceDefaults: {
    topK: 20,
    minP: 0,
    repetitionPenalty: 1,
    reasoningEffort: 'low',
    thinking: { temperature: 1, topP: 0.95, presencePenalty: 0 },
    instruct: { temperature: 0.7, topP: 0.8, presencePenalty: 1.5 },
  },
}
/**
 * Order matters: a choice that isn't found falls back to the first model of its backend, here
 * `tiny` for llama.cpp. `thinker` is listed under two backends, so the lookup has to go by type as
 * well as name, and only the second copy has a ceiling and drafting.
 */
const catalogue: ListedModel[] = [
  { name: 'tiny', type: 'llamaCPP', maxContextSize: 2048 },
  thinker,
  { ...thinker, type: 'karvex', enableMtp: true, maxContextSize: 32768 },
  { name: 'blind', type: 'karvex' },
  { name: 'gguf-embed', type: 'embedding', backend: 'llamaCPP' },
  { name: 'kx-embed', type: 'embedding', backend: 'karvex' },
]
/**
 * The blanks and the trailing `/v1/` are there to be stripped from the address. `c` has no
 * capabilities entry, which makes its window unknown.
 */
const provider: CloudProvider = {
  id: 'far',
  name: 'Far',
  baseUrl: ' https://far.example/api/v1/ ',
  models: ['a/b', 'c'],
  modelCapabilities: {
    'a/b': {
      supportsVision: false,
      supportsToolCalling: true,
      supportsReasoning: false,
      reasoningAdvertised: false,
      contextLength: 128000,
    },
  },
}

/**
 * `fields` is spread last and so overrides any default, while the offered models are already built
 * from the same provider and services.
 */
function worldOf(models: ListedModel[] = catalogue, fields: Partial<ChatWorld> = {}): ChatWorld {
  const loaded = informationOf(fields.services ?? [], 'llamacpp-backend')?.loadedModels
  return {
    models: offeredChatModels(models, fields.cloudProvider, () => false, loaded),
    embeddingModels: offeredEmbeddingModels(models, () => false),
    services: [],
    llamaCppBuildVariant: 'standard',
    isCloudOn: false,
    cloudProvider: undefined,
    homeAgentProxyUrl: undefined,
    ...fields,
  }
}

/**
 * The device counts as an NPU because its id contains `NPU`, and only the selected device is
 * looked at.
 */
const onDevice = (name: BackendServiceName, id: string) => [
  service(name, { devices: [{ id, name: id, selected: true }] }),
]

/**
 * The merge is shallow: a given `selectedModels` replaces the whole record, which is why `choose`
 * names a model for each backend.
 */
function infer(settings: Partial<ChatSettings>, world = worldOf(), preset: ChatPreset | null = null): ChatInference {
  return inferChat({ ...initialChatSettings(), ...settings }, preset, world)
}

const choose = (name: string) => ({ selectedModels: { llamaCPP: name, karvex: name, cloud: name } })

// The numbers are the window, then the output budget. A known window caps the budget at half: 512
// leaves 256 of the initial 1024, and 32768 leaves 16384 of the 32768 asked for. A window of 0
// means unknown, so there the full 32768 stays.
test.each<[string, Partial<ChatSettings>, ChatWorld, number, number]>([
  ['llama.cpp allocates what is set', choose('thinker'), worldOf(), 8192, 1024],
  [
    'the model server on a GPU takes what the model can',
    { backend: 'karvex', maxTokens: 32768 },
    worldOf(),
    32768,
    16384,
  ],
  [
    'an unknown window bounds nothing',
    { backend: 'karvex', maxTokens: 32768, ...choose('blind') },
    worldOf(),
    0,
    32768,
  ],
  [
    'an NPU reads 8192 at most',
    { backend: 'karvex', contextSize: 16384 },
    worldOf(catalogue, { services: onDevice('karvex-backend', 'NPU') }),
    8192,
    1024,
  ],
  [
    'and less when less is set',
    { backend: 'karvex', contextSize: 512 },
    worldOf(catalogue, { services: onDevice('karvex-backend', 'NPU') }),
    512,
    256,
  ],
  ['a provider states its own', { backend: 'cloud' }, worldOf(catalogue, { cloudProvider: provider }), 128000, 1024],
  [
    'or stays silent',
    { backend: 'cloud', contextSize: 4096, ...choose('c') },
    worldOf(catalogue, { cloudProvider: provider }),
    0,
    1024,
  ],
])('context window and output budget: %s', (_, settings, world, contextWindow, budget) => {
  const { effectiveContextWindow, effectiveMaxTokens } = infer(settings, world)
  expect([effectiveContextWindow, effectiveMaxTokens]).toEqual([contextWindow, budget])
})

test('a model that was loaded has the context and the tools that its server has told', () => {
  const models: ListedModel[] = [{ name: 'own', type: 'llamaCPP', supportsToolCalling: true }]
  const seen = (contextSize: number, services: ChatWorld['services'] = []) => {
    const now = infer({ contextSize }, worldOf(models, { services }))
    // The icons beside its name, and the presets that need tools, go by what is offered.
    return [now.effectiveContextWindow, now.modelSupportsToolCalling, now.activeLlmModel?.supportsToolCalling]
  }
  // The reported window is an upper bound, not a replacement: 32768 asked for comes down to 8192,
  // but 4096 stays 4096. `takesTools: false` overrules the catalogue's `true`.
  const loadedModels = { own: { contextWindow: 8192, takesTools: false } }
  const told = [service('llamacpp-backend', { loadedModels })]
  expect([seen(32_768), seen(32_768, told), seen(4096, told)]).toEqual([
    [32_768, true, true],
    [8192, false, false],
    [4096, false, false],
  ])
})

// Names and fields depend on the backend: `repeat_penalty` and `min_p` for llama.cpp,
// `repetition_penalty` and no `min_p` for the model server. Zeros are sent like other values. The
// 40 drafted tokens asked for come down to 16.
test.each<[string, Partial<ChatSettings>, object, ChatWorld?]>([
  ['thinking', {}, { top_p: 0.95, top_k: 20, min_p: 0, presence_penalty: 0, repeat_penalty: 1 }],
  [
    'not thinking on the model server',
    { backend: 'karvex', thinkingEnabled: false, numAssistantTokens: 40 },
    { top_p: 0.8, top_k: 20, presence_penalty: 1.5, repetition_penalty: 1, num_assistant_tokens: 16 },
  ],
  [
    'on its NPU, which drafts nothing',
    { backend: 'karvex' },
    { top_p: 0.95, top_k: 20, presence_penalty: 0, repetition_penalty: 1 },
    worldOf(catalogue, { services: onDevice('karvex-backend', 'NPU') }),
  ],
  ['in the cloud', { backend: 'cloud' }, {}, worldOf(catalogue, { cloudProvider: provider })],
])('a request carries the sampling that the model recommends: %s', (_, settings, body, world) => {
  expect(infer({ ...choose('thinker'), ...settings }, world).samplingRequestBody).toEqual(body)
})

test('a reasoning effort is sent only to a model that reads one', () => {
  // Unset, the effort is the model's recommended one; `xhigh` overrides that. `tiny` recommends
  // none, so even an explicit choice is dropped.
  const efforts = (name: string) =>
    [undefined, 'xhigh' as const].map(
      (reasoningEffort) => infer({ ...choose(name), reasoningEffort }).effectiveReasoningEffort,
    )
  expect([efforts('thinker'), efforts('tiny')]).toEqual([
    ['low', 'xhigh'],
    [undefined, undefined],
  ])
})

test('documents are embedded on this computer, where it can be done soonest', () => {
  const karvexOnly = catalogue.filter(({ backend }) => backend !== 'llamaCPP')
  const llamaReady = [service('llamacpp-backend'), service('karvex-backend', { isSetUp: false })]
  const backendFor = (models: ListedModel[], services = llamaReady) =>
    infer({ backend: 'cloud' }, worldOf(models, { services })).embeddingBackend
  // In turn: set up and with a model; with a model though not set up, which beats a llama.cpp that
  // is set up without one; set up without a model; neither, which ends at llama.cpp. A local chat
  // backend embeds for itself, whatever the others offer.
  expect([
    backendFor(catalogue),
    backendFor(karvexOnly),
    backendFor([], [service('karvex-backend')]),
    backendFor([], []),
    infer({ backend: 'karvex' }).embeddingBackend,
  ]).toEqual(['llamaCPP', 'karvex', 'karvex', 'llamaCPP', 'karvex'])
})

test('a choice that is gone falls back to the first of its backend, in the list as in the turn', () => {
  // One choice of each kind: a name that isn't offered, one that is offered but isn't first, and
  // none at all.
  const choices = { llamaCPP: 'gone', karvex: 'blind', cloud: null }
  const world = worldOf(catalogue, { cloudProvider: provider })
  const active = markChosen(world.models, choices)
    .filter((model) => model.active)
    .map(({ type, name }) => `${type} ${name}`)
  expect(active).toEqual(['llamaCPP tiny', 'karvex blind', 'cloud a/b'])
  expect(infer({ selectedModels: choices }, world).activeModel).toBe('tiny')
})

test('in place of a model that its provider no longer lists no other is chosen, and paid for', () => {
  // Only a named cloud model stays missing; with a choice of null the first one listed is taken.
  const world = worldOf(catalogue, { cloudProvider: { ...provider, models: ['o1-pro-expensive'] } })
  const { activeModel, missingModel } = infer({ backend: 'cloud', ...choose('my-cheap-model') }, world)
  expect([activeModel, missingModel]).toEqual([undefined, 'my-cheap-model'])
})

test('a provider that lists no models offers one that can do everything', () => {
  // `favorite` comes from the predicate, which has to be asked about the key `cloud` for this to
  // be true.
  expect(offeredChatModels([], { ...provider, models: [] }, (pathKey) => pathKey === 'cloud')).toEqual([
    {
      name: 'default',
      type: 'cloud',
      downloaded: true,
      isPredefined: false,
      supportsToolCalling: true,
      supportsVision: true,
      supportsReasoning: true,
      supportsThinkingToggle: false,
      maxContextSize: undefined,
      favorite: true,
    },
  ])
})

test('requests go to the provider, or through the Home Agent to the local server', () => {
  const services = [service('llamacpp-backend', { baseUrl: 'http://llama' })]
  const urls = ({ currentBackendUrl, homeAgentUpstreamUrl, cloud }: ChatInference) => ({
    currentBackendUrl,
    homeAgentUpstreamUrl,
    cloud,
  })
  // `toEqual` ignores keys that are undefined, so the fields left out here must be undefined. A
  // cloud request bypasses the Home Agent even while its proxy is set, and `bearer` is the default
  // for a provider that names no style.
  expect(
    [
      infer({}, worldOf(catalogue, { services })),
      infer({}, worldOf(catalogue, { services, homeAgentProxyUrl: 'http://home' })),
      infer({ backend: 'cloud' }, worldOf(catalogue, { cloudProvider: provider, homeAgentProxyUrl: 'http://home' })),
    ].map(urls),
  ).toEqual([
    { currentBackendUrl: 'http://llama' },
    { currentBackendUrl: 'http://home', homeAgentUpstreamUrl: 'http://llama' },
    {
      currentBackendUrl: 'https://far.example/api',
      cloud: { providerId: 'far', upstreamBaseUrl: 'https://far.example/api', authStyle: 'bearer' },
    },
  ])
})

test("the partner's retrieval needs its preset, its build and room for a group", () => {
  const preset = chatPreset('Reader', { supportsTrevaneKmRag: true })
  const built = worldOf(catalogue, {
    services: [service('llamacpp-backend', { llamaCppTrevaneArtifactReady: true })],
    llamaCppBuildVariant: 'ssd-offload',
  })
  // Passing null for `active` does mean no preset, since a default parameter only replaces
  // undefined.
  const isOn = (name: string, world = built, active: ChatPreset | null = preset) =>
    infer({ ...choose(name), ragMode: 'trevaneKm' }, world, active).isTrevaneKmRag
  // `thinker` passes because an unknown ceiling counts as enough room; `tiny` fails with 2048
  // against the floor of 16384. The plain world has neither the build variant nor a service that
  // reports the artifact.
  expect([isOn('thinker'), isOn('tiny'), isOn('thinker', worldOf()), isOn('thinker', built, null)]).toEqual([
    true,
    false,
    false,
    false,
  ])
})
