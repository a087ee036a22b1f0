/**
 * A first day on Windows, as far as wine is one: set-up, a chat, an agent's work, and the end, with the programs that the
 * application installs there, and beside a virus scanner that holds each of them for a second. It takes minutes, so it is
 * started by hand: `npx vitest run --project windows`.
 */
import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { copyShippedResources } from '../../scripts/shippedResources.ts'
import { remoteHostApi } from '../e2e/app.ts'
import { ask, askAndWait, choosePreset, promptField } from '../e2e/prompt.ts'
import { CATALOGUE_MODEL } from '../fakes/llama-server/start.ts'
import { writeTree } from '../fakes/tree.ts'
import { PATIENCE_MS, placeChatModel } from '../real/computer.ts'
import { writeScriptedModel } from '../real/scriptedModel.ts'

/**
 * The input goes in as it is, so it has to be valid JSON already; only the name gets its quotes
 * here.
 */
const call = (name: string, input: string) => `<tool_call>\n{"name": "${name}", "arguments": ${input}}\n</tool_call>`
/**
 * The agent's turn is a chain: the request brings the bash call, its output "2 letters" the write
 * call, and the success of that the last sentence. The number comes from the two files in the
 * workspace. A changed text breaks the chain at that link.
 */
const SCRIPT = [
  { when: '', say: 'Good morning, Jörg.' },
  { when: 'Count the letters', say: call('bash', '{"command": "echo $(ls | wc -l) letters"}') },
  { when: '2 letters', say: call('write', '{"path": "notes/count.txt", "content": "Two letters"}') },
  { when: 'Successfully wrote', say: 'All letters are counted.' },
]

/** They bring gigabytes, or need a graphics card. */
const OTHERS = ['comfyui-backend', 'qwen3-tts-backend', 'whisper-backend']

const windows = join(import.meta.dirname, 'run')
/**
 * With || an empty variable counts as unset too.
 */
const cache = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'zembrix-windows')
const project = join(cache, 'project')
const resources = join(project, 'release', 'resources')
const user = join(cache, 'wine', 'drive_c', 'users', 'root')
const workspace = join(user, 'Letters')
/**
 * The workspace has to go as well: with the notes folder of an earlier run, ls would count 3, and
 * no line of the script answers "3 letters".
 */
const earlierDays = [resources, workspace, join(user, 'Documents', 'Zembrix'), join(user, 'AppData/Roaming/Zembrix')]

let app: ChildProcess
let page: Page

beforeAll(async () => {
  // Waits until the preparation is over. The status is null if it couldn't be started or was
  // killed, which fails here as well.
  expect(spawnSync(windows, ['prepare'], { stdio: 'inherit' }).status).toBe(0)
  for (const folder of earlierDays) rmSync(folder, { recursive: true, force: true })
  writeTree(workspace, { 'An Jörg.txt': '', 'An Anna.txt': '' })
  await copyShippedResources(project, resources)
  writeTree(resources, { 'settings.json': JSON.stringify({ disabledBackends: OTHERS }) })
  const model = join(cache, 'scripted.gguf')
  await writeScriptedModel(model, SCRIPT)
  await placeChatModel(resources, CATALOGUE_MODEL, model)

  // Only stdout is piped, because the port is read from it; errors go straight to the terminal.
  app = spawn(windows, ['start', '900'], { stdio: ['ignore', 'pipe', 'inherit'] })
  let output = ''
  const opened = new Promise((resolve) =>
    createInterface({ input: app.stdout! }).on('line', (line) => {
      output += `${line}\n`
      const found = /debugging port is (\d+)/.exec(line)
      if (found) resolve(found[1])
    }),
  )
  // An early exit becomes a failure that shows what was printed, instead of a wait until the time
  // is up. It also rejects when the application ends in the last test, but the race has handled it
  // by then.
  const ended = once(app, 'exit').then(() => Promise.reject(new Error(`The application has no window:\n${output}`)))
  const port = await Promise.race([opened, ended])
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  page = browser.contexts()[0]!.pages()[0]!
  page.setDefaultTimeout(PATIENCE_MS)
})
// There is no process if the preparation failed.
afterAll(() => void app?.kill())

const button = (name: string) => page.getByRole('button', { name, exact: true })

// The tests build on each other in this order: the agent needs what is installed here, and the
// last one ends the application.
test('what a chat needs is installed, and a model answers', async () => {
  await button('Install & Continue').click()
  await promptField(page).waitFor()
  await askAndWait(page, 'Good morning!')
  expect(await page.getByRole('region', { name: 'Assistant reply' }).innerText()).toContain('Good morning, Jörg.')
})

test('an agent runs a command and writes a file', async () => {
  // The same folder as workspace, as programs in wine see it: drive_c is C:.
  const workspaceDir = 'C:\\users\\root\\Letters'
  const lastWorkspaceByKind = { pick: workspaceDir }
  await remoteHostApi(page).agentMode.writeWorkspaceState({ workspaceDir, lastWorkspaceByKind })
  await page.reload()
  await promptField(page).waitFor()
  await choosePreset(page, 'Chat', 'Agent Maker')
  await ask(page, 'Count the letters, please.')
  // This sentence answers the result of the write call, so the file is there when it is read.
  await page.getByText('All letters are counted.').waitFor()
  expect(readFileSync(join(workspace, 'notes', 'count.txt'), 'utf8')).toBe('Two letters')
})

test('the application ends with its window', async () => {
  const session = await page.context().newCDPSession(page)
  await session.send('Page.close')
  // Code 0 and no signal: it ended by itself and wasn't killed.
  expect(await once(app, 'exit')).toEqual([0, null])
})
