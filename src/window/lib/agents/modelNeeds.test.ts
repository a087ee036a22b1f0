/*
 * Checks which models an agent's runs would load and which of them the user is warned about. One
 * set of workflows and speech models serves the tests: `taskModelNeeds` turns it and a template
 * into certain and possible needs, `taskModelWarnings` narrows needs to missing models, and
 * `modelsToDownload` merges what is left. Order matters throughout, because the lists are compared
 * as they come.
 */
import { expect, test } from 'vitest'
import type { AgentSessionSettings } from '../../../common/types/agent.ts'
import { comfyPreset } from '../../testing/presets.ts'
import {
  modelKey,
  modelsToDownload,
  taskModelNeeds,
  taskModelWarnings,
  type ModelRef,
  type TaskModelNeed,
} from './modelNeeds.ts'

const needs = (...models: string[]) => ({ requiredModels: models.map((model) => ({ type: 'unet', model })) })
const workflows = [
  comfyPreset('HD Image', { toolCategory: 'create-images', ...needs('hd/flux') }),
  comfyPreset('Draft Image', {
    toolCategory: 'create-images',
    ...needs('base/sdxl'),
    variants: [
      { name: 'Standard', overrides: needs('std/x') },
      {
        name: 'Fast',
        overrides: {
          requiredModels: [{ type: 'lora', model: 'fast/lcm', additionalLicenceLink: 'https://a.example' }],
        },
      },
    ],
  }),
  comfyPreset('Wan Video', { toolCategory: 'create-videos', mediaType: 'video', ...needs('wan/t2v') }),
  comfyPreset('Edit By Prompt', { toolCategory: 'edit-images', ...needs('edit/kontext') }),
  comfyPreset('Animate', { toolCategory: 'edit-images', mediaType: 'video', ...needs('wan/i2v') }),
  comfyPreset('Image To 3D Model', { toolCategory: 'edit-images', mediaType: 'model3d' }),
]
const speech = {
  synthesizeTextToSpeech: { repo_id: 'tts', type: 'tts', backend: 'karvex' },
  transcribeAudio: { repo_id: 'stt', type: 'stt', backend: 'karvex' },
} as const

const name = (need: TaskModelNeed) => (need.kind === 'workflow' ? need.workflow : need.kind)
/**
 * Turns media on unless the template names its own capabilities, which replace this default.
 */
function maybe(template: AgentSessionSettings): string[] {
  return taskModelNeeds({ template: { capabilities: ['media'], ...template }, workflows, speech }).maybe.map(name)
}

// The 3D workflow names no models, so it never appears. In the second case the chosen default
// replaces Draft Image, and the switches remove the video, both edits and one speech tool. Without
// delegation only Wan Video goes: Animate makes a video too, but through the edit tool, which that
// rule leaves alone.
test.each<{ template: AgentSessionSettings; needed: string[] }>([
  { template: {}, needed: ['Draft Image', 'Wan Video', 'Edit By Prompt', 'Animate', 'speech', 'speech'] },
  {
    template: {
      builtinToolDefaultPresets: { 'comfyUI:image': 'HD Image' },
      builtinToolPresetEnablement: { 'Wan Video': false },
      builtinToolEnablement: { comfyUiImageEdit: false, transcribeAudio: false },
    },
    needed: ['HD Image', 'speech'],
  },
  {
    template: { toolDelegationEnabled: false },
    needed: ['Draft Image', 'Edit By Prompt', 'Animate', 'speech', 'speech'],
  },
  { template: { capabilities: ['rag'] }, needed: [] },
])('with $template a run may load: $needed', ({ template, needed }) => {
  expect(maybe(template)).toEqual(needed)
})

// `Fast` wins over `Standard` although it stands second, because its name contains "fast". Its
// list replaces `base/sdxl`, and the preset's `additionalLicenceLink` comes out as
// `additionalLicenseLink`.
test('a quick variant brings its own models, and its licence', () => {
  const [draft] = taskModelNeeds({ template: { capabilities: ['media'] }, workflows, speech: {} }).maybe
  expect(draft?.models).toEqual([
    { repo_id: 'fast/lcm', type: 'lora', backend: 'comfyui', additionalLicenseLink: 'https://a.example' },
  ])
})

test('the chat model comes first, the embedding model only for document search', () => {
  const chat: ModelRef[] = [{ repo_id: 'small', type: 'ggufLLM', backend: 'llama_cpp' }]
  const certain = (capabilities: string[]) =>
    taskModelNeeds({
      template: { capabilities },
      chat,
      embedding: { backend: 'llamaCPP', model: 'embed' },
      workflows,
      speech,
    }).certain
  expect(certain(['rag'])).toEqual([
    { kind: 'chat', models: chat },
    { kind: 'embedding', models: [{ repo_id: 'embed', type: 'embedding', backend: 'llama_cpp' }] },
  ])
  // The embedding model is passed in here as well; without `rag` it is left out.
  expect(certain(['web']).map(name)).toEqual(['chat'])
})

test('only what is missing is told, and asked for once', () => {
  const model = (id: string): ModelRef => ({ repo_id: id, type: 'vae', backend: 'comfyui' })
  const need = (workflow: string, ...ids: string[]): TaskModelNeed => ({
    kind: 'workflow',
    tool: 'comfyUI',
    mediaType: 'image',
    workflow,
    models: ids.map(model),
  })
  const missing = new Set(['lcm', 'vae'].map((id) => modelKey(model(id))))
  // `there` is not missing, so Video loses its only model and drops out. Draft and Edit both name
  // `vae`, which is downloaded once, in the place where it first came up.
  const all = { certain: [], maybe: [need('Draft', 'lcm', 'vae'), need('Edit', 'vae'), need('Video', 'there')] }
  const warnings = taskModelWarnings(all, missing).maybe
  expect(warnings.map(name)).toEqual(['Draft', 'Edit'])
  expect(modelsToDownload(warnings)).toEqual([model('lcm'), model('vae')])
})
