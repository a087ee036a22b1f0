/** An agent at work on the real server, with tools of its own and of two servers that npm and uv fetch. */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApp, type App } from '../e2e/app.ts'
import { ask, choosePreset, promptField } from '../e2e/prompt.ts'
import { CATALOGUE_MODEL } from '../fakes/llama-server/start.ts'
import { environment, PATIENCE_MS, placeChatModel, placeLlamaServer, placeUv } from './computer.ts'
import { writeScriptedModel } from './scriptedModel.ts'

/** With the spaces that the server's grammar wants. */
const call = (name: string, input: string) => `<tool_call>\n{"name": "${name}", "arguments": ${input}}\n</tool_call>`
/**
 * Goes into the tool call as it stands, so it has to be valid JSON.
 */
const NOON = '{"source_timezone": "Europe/Oslo", "time": "12:00", "target_timezone": "Asia/Tokyo"}'

/** Each answer of a tool leads to the next step. */
const SCRIPT = [
  { when: '', say: 'Nobody has told me what to do.' },
  { when: 'Add up the tickets', say: call('get-sum', '{"a": 17, "b": 25}') },
  { when: 'The sum of 17 and 25 is 42', say: call('convert_time', NOON) },
  { when: 'time_difference', say: call('write', '{"path": "tickets.txt", "content": "42 tickets"}') },
  { when: 'Successfully wrote', say: 'All tickets are counted and noted.' },
]

/**
 * Filled by `beforeAll`; `workspace` is set within `prepare`, where the home folder becomes known.
 */
let app: App
let page: Page
let workspace: string

// Puts real uv and llama-server, the scripted model and the list of MCP servers into the
// application's folders, then waits for the prompt field, so that the test begins with a usable
// page.
beforeAll(async () => {
  app = await startApp({
    env: await environment(),
    async prepare({ home, resources }) {
      workspace = join(home, 'Tickets')
      await mkdir(workspace)
      await placeUv(resources)
      await placeLlamaServer(resources)
      const model = join(home, 'scripted.gguf')
      await writeScriptedModel(model, SCRIPT)
      // The scripted file takes the place of a model from the catalogue, under the path where that
      // one would lie.
      await placeChatModel(resources, CATALOGUE_MODEL, model)
      const mcpServers = {
        everything: {
          displayName: 'Everything',
          command: 'npx',
          args: ['-y', '@modelcontextprotocol/server-everything'],
        },
        time: { displayName: 'Time', command: 'uvx', args: ['mcp-server-time', '--local-timezone=Europe/Oslo'] },
      }
      // The `displayName` values are the labels that the test clicks later.
      await writeFile(join(resources, 'mcp.json'), JSON.stringify({ mcpServers }))
    },
  })
  page = app.page
  // Fetching the tools and a real server's answers can outlast Playwright's usual limit.
  page.setDefaultTimeout(PATIENCE_MS)
  await promptField(page).waitFor()
})
// `app` is unset if the start failed; the `?.` keeps that first error from being joined by a
// second.
afterAll(() => app?.stop())

// The steps follow `SCRIPT`: 17 + 25 gives 42, that answer calls for the time, the time for the
// file, and the written file for the closing sentence. A step whose tool doesn't answer as
// expected breaks the chain, and the wait for that sentence runs out.
test('a task is worked off with files and tools, and its result told', async () => {
  // The system's own dialog for folders is out of a test's reach.
  await app.hostApi.agentMode.writeWorkspaceState({ workspaceDir: workspace, lastWorkspaceByKind: { pick: workspace } })
  // Comes after the state is written; the wait for "Workspace: ~/Tickets" then shows that the page
  // has taken it up.
  await page.reload()
  await promptField(page).waitFor()
  await choosePreset(page, 'Chat', 'Agent Maker')
  await page.getByText('Workspace: ~/Tickets').waitFor()
  await page.getByRole('button', { name: 'Agent Maker Settings' }).click()
  await page.getByRole('button', { name: /^MCP servers/i }).click()
  // Without `exact`, Playwright would also take labels that merely contain "time".
  for (const server of ['Everything', 'Time']) await page.getByLabel(server, { exact: true }).click()

  await ask(page, 'Add up the tickets, please.')
  await page.getByText('All tickets are counted and noted.').waitFor()
  // The script could tell of success by itself; the file shows that the tool wrote, and that its
  // relative path was resolved in the workspace.
  expect(await readFile(join(workspace, 'tickets.txt'), 'utf8')).toBe('42 tickets')
})
