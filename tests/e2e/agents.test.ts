import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AgentModeTurnConfig } from '../../src/common/types/agent.ts'
import { installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'

const MODEL = 'maker/agent-GGUF/agent.gguf'
let app: App
let workspace: string

beforeAll(async () => {
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, MODEL) })
  workspace = join(app.folders.home, 'Agent work')
  await mkdir(workspace)
})
afterAll(() => app.stop())

const configFor = (sessionId: string): AgentModeTurnConfig => ({
  sessionId,
  workspaceDir: workspace,
  modelConfig: {
    source: 'local',
    backend: 'llamaCPP',
    model: MODEL.replaceAll('/', '---'),
    baseUrl: 'http://127.0.0.1:1',
  },
  readiness: { serviceName: 'llamacpp-backend', llmModelName: MODEL, contextSize: 16_384 },
  capabilities: [],
})

test('an agent works in a folder, is stopped, and takes its task up again after a restart', async () => {
  const config = configFor('zmbx-agent-e2e')
  const prompt = `!call write {"path":"list.txt","content":"one\\n"}\n!then\n!say Begun.\n!wait 60000`
  const running = app.hostApi.agentMode.startTurn('turn-1', prompt, config)
  await expect.poll(() => readFile(join(workspace, 'list.txt'), 'utf8').catch(() => '')).toBe('one\n')
  await app.hostApi.agentMode.cancel('zmbx-agent-e2e')
  await running
  app = await app.restart()
  const next = `!call edit {"path":"list.txt","edits":[{"oldText":"one","newText":"two"}]}\n!then\n!say Done.`
  expect(await app.hostApi.agentMode.startTurn('turn-2', next, config)).toEqual({ success: true })
  expect(await readFile(join(workspace, 'list.txt'), 'utf8')).toBe('two\n')
})
