/** Puts installed speech services into an application's folder of resources, with engines that hum (the files beside this one). */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { QWEN3_TTS_MODEL_REPOS } from '../../../src/common/lib/speech/speechModels.ts'
import { installFakeUv } from '../uv/install.ts'

/** With these variables new environments find the engines. */
export const speechEnvironment = { FAKE_PYTHON_PACKAGES: import.meta.dirname }

/** What a model says of itself. */
export function modelConfig(name: string): string {
  const kinds = { CustomVoice: 'custom_voice', VoiceDesign: 'voice_design', Base: 'base' }
  const kind = Object.entries(kinds).find(([part]) => name.endsWith(part))?.[1]
  return JSON.stringify(kind ? { tts_model_type: kind } : { model_type: 'whisper' })
}

export function installSpeech(resources: string, { models = true } = {}): void {
  installFakeUv(resources)
  for (const project of ['qwen3-tts', 'whisper-backend']) {
    const env = { ...process.env, ...speechEnvironment }
    for (const step of ['venv', 'sync'])
      execFileSync(join(resources, 'uv.exe'), [step, '--directory', resources, '--project', project], { env })
  }
  if (!models) return
  const repos = { TTS: Object.values(QWEN3_TTS_MODEL_REPOS), STT: ['openai/whisper-base'] }
  for (const [kind, names] of Object.entries(repos)) {
    for (const name of names) {
      const folder = join(resources, 'models', kind, name.replace('/', '---'))
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'config.json'), modelConfig(name))
    }
  }
}
