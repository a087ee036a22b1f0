/** Agents at work in the real application: with its model server, its queue, its files, and a phone that is told. */
import { execFile } from 'node:child_process'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AgentModeTurnConfig } from '../../src/common/types/agent.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startTelegram, type FakeTelegram } from '../fakes/messengers/telegram.ts'
import { startApp, type App } from './app.ts'

const SESSION = 'zmbx-agent-e2e'
/**
 * Replaced after the restart, so the helpers read it when they are called and must not keep a page
 * or host API of the old one.
 */
let app: App
let telegram: FakeTelegram
let workspace: string

// The messenger starts first, because its address goes into the application's environment.
beforeAll(async () => {
  telegram = await startTelegram()
  app = await startApp({
    env: { ZMBX_TELEGRAM_API: telegram.url },
    async prepare({ resources }) {
      // This machine may have no key ring.
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ allowPlaintextSecretStorage: true }))
      await installLocalModel(resources, CATALOGUE_MODEL)
      // The same kind of empty environment that finishing the set-up makes for the required
      // service.
      await promisify(execFile)('python3', ['-m', 'venv', '--without-pip', join(resources, 'home-agent', '.venv')])
    },
  })
  workspace = join(app.folders.home, 'Agent work')
  await mkdir(workspace)
})
// The application goes first, so that it never runs without the messenger it talks to.
afterAll(async () => {
  await app?.stop()
  await telegram?.stop()
})

/**
 * A function, since the workspace is known only after the start.
 */
const config = (): AgentModeTurnConfig => ({
  sessionId: SESSION,
  workspaceDir: workspace,
  modelConfig: {
    source: 'local',
    backend: 'llamaCPP',
    model: CATALOGUE_MODEL.replaceAll('/', '---'),
    baseUrl: 'http://127.0.0.1:1',
  },
  readiness: { serviceName: 'llamacpp-backend', llmModelName: CATALOGUE_MODEL, contextSize: 32_768 },
  capabilities: ['notify'],
})
/**
 * JSON writes the line break in a content as \n, so a call stays on one line of the prompt.
 */
const call = (tool: string, input: object) => `!call ${tool} ${JSON.stringify(input)}`
const list = () => readFile(join(workspace, 'list.txt'), 'utf8').catch(() => '')

test('a task of ten steps is stopped, taken up again after a restart, and its result told on a phone', async () => {
  // Each edit looks for the text that the step before it left: step 3 replaces “step 2”. A step
  // that was skipped or done twice would break the chain.
  const steps = Array.from({ length: 10 }, (_, step) =>
    step === 0
      ? call('write', { path: 'list.txt', content: 'step 0\n' })
      : call('edit', { path: 'list.txt', edits: [{ oldText: `step ${step - 1}\n`, newText: `step ${step}\n` }] }),
  )
  // Steps 0 to 4, then a turn that doesn't end by itself and has to be cancelled.
  const prompt = [...steps.slice(0, 5), '!hang'].join('\n!then\n')
  const running = app.hostApi.agentMode.startTurn('turn-1', prompt, config())
  await expect.poll(list).toBe('step 4\n')
  await app.hostApi.agentMode.cancel(SESSION, 'turn-1')
  // The cancelled turn is awaited, so that it no longer runs when the application is ended.
  await running

  app = await app.restart()
  await setUpTelegram()
  // Begins with the edit that needs “step 4”, so it works only if the file has outlived the
  // restart.
  const rest = [...steps.slice(5), call('notify_user', { message: 'All ten steps are done.' }), '!say Finished.']
  expect(await app.hostApi.agentMode.startTurn('turn-2', rest.join('\n!then\n'), config())).toEqual({ success: true })
  expect(await list()).toBe('step 9\n')
  // The message may arrive after the turn has ended, and until then nothing may have been shown at
  // all.
  await expect.poll(() => telegram.shown.at(-1)?.text ?? '').toContain('All ten steps are done.')
})

async function setUpTelegram() {
  const { page } = app
  await page.getByRole('button', { name: 'Revisit Home Agent setup' }).click()
  await page.getByRole('button', { name: 'Telegram' }).first().click()
  await page.getByLabel('Bot token').fill(telegram.token)
  // Said before detecting, so that there is a message from which the chat can be found.
  telegram.say('/start')
  await page.getByRole('button', { name: 'Detect' }).click()
  await page.getByText('Chat ID: 42').waitFor()
  await page.getByRole('button', { name: 'Send Test Message' }).click()
  await page.getByRole('heading', { name: 'Connected & verified' }).waitFor()
  await page.getByRole('button', { name: 'Done' }).click()
}
