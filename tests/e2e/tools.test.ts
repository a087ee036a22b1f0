/** Chats that look things up: the web, and the tools of MCP servers, as the user sees them. */
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'
import { askAndWait, promptField } from './prompt.ts'

/**
 * Checks in one running app that a model's calls reach a web search, a web page and MCP servers,
 * and what the user sees of them. The web is a small local server, and the MCP servers are Node
 * programs entered in `mcp.json` before the app starts. The fake model makes the calls that are
 * spelled out in the prompt, so a test decides what is called. The tests build on each other: the
 * second starts the MCP servers that the third one calls.
 */
const repository = join(import.meta.dirname, '..', '..')
const everything = join(repository, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js')
const misbehaving = join(repository, 'tests/fakes/mcp/server.mjs')

const web = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html; charset=utf-8')
  // Any other address gets the list of results, so the search finds its page whatever path and
  // query it uses.
  if (request.url === '/tides') return response.end('<title>Tides</title>High water at 07:42')
  response.end(`<div class="result"><a class="result__a" href="/tides">Tide table</a>
    <p class="result__snippet">For today</p></div>`)
})

let app: App
let page: Page
let site: string

beforeAll(async () => {
  // Port 0 lets the system choose a free one. It is known once the server listens, and the
  // settings written below need it.
  await once(web.listen(0, '127.0.0.1'), 'listening')
  site = `http://127.0.0.1:${(web.address() as AddressInfo).port}`
  // The command is the Node that runs these tests, so nothing has to be found in the `PATH`.
  const server = (displayName: string, ...args: string[]) => ({ displayName, command: process.execPath, args })
  app = await startApp({
    async prepare({ resources }) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 5 })
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ webSearchAddress: site }))
      const mcpServers = {
        everything: { ...server('Everything', everything), description: 'Shows all that servers can do.' },
        odd: { ...server('Odd', misbehaving), env: { SECRET: 'x' } },
        crashing: server('Crashing', misbehaving, '--crash'),
      }
      await writeFile(join(resources, 'mcp.json'), JSON.stringify({ mcpServers }))
    },
  })
  page = app.page
  await field().waitFor()
})
afterAll(async () => {
  await app?.stop()
  // `close` by itself would wait for connections that a browser keeps open.
  web.closeAllConnections()
  web.close()
})

const field = () => promptField(page)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const newest = () => page.getByRole('article', { name: 'Assistant response' }).last()

test('a question is looked up on the web, and the answer names its sources', async () => {
  await askAndWait(page, '!call searchWeb {"query":"tides"}', '!then', `!call browseWeb {"url":"${site}/tides"}`)
  expect(await newest().innerText()).toContain('High water at 07:42')
  await newest().getByRole('button', { name: 'Browsed 1 page' }).click()
  // `\s+` stands for the line breaks that `innerText` puts between the parts of the list.
  expect(await newest().innerText()).toMatch(new RegExp(`Search: “tides”\\s+Tides\\s+${site}/tides`))
})

test('the settings show which MCP servers run, what they offer, and why one does not', async () => {
  await button('Chat Settings').click()
  const panel = page.getByRole('complementary', { name: 'Chat Settings' })
  // The name may stand anywhere in the row, so "Odd" still finds it after it has been renamed to
  // "Odd one".
  const row = (name: string) => panel.getByRole('listitem').filter({ hasText: name }).first()
  for (const name of ['Everything', 'Odd', 'Crashing']) {
    await row(name).getByRole('button', { name: 'Start' }).click()
  }
  await row('Everything').getByText('Connected · tools: 12').click()
  await row('Everything').getByText('get-sum').waitFor()
  // This program is started with `--crash` and ends by itself. The row has to show its exit code
  // together with what it said last.
  await row('Crashing').getByText('The server has ended with code 3: No calendar at ~/club.ics').waitFor()

  await row('Odd').getByRole('button', { name: 'Odd actions' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await page.getByRole('textbox', { name: 'Display Name *' }).fill('Odd one')
  await button('Update Server').click()
  // Saving has ended the running server, which is why it is started once more below.
  await row('Odd one').getByText('Disconnected').waitFor()
  const { mcpServers } = JSON.parse(await readFile(join(app.folders.resources, 'mcp.json'), 'utf8'))
  // Arguments and environment weren't touched in the dialog, so they must come through the edit
  // unchanged, as must the key `odd` under the new display name.
  expect(mcpServers.odd).toMatchObject({ displayName: 'Odd one', args: [misbehaving], env: { SECRET: 'x' } })
  await row('Odd one').getByRole('button', { name: 'Start' }).click()
  await row('Odd one').getByText('Connected · tools: 6').waitFor()
  await panel.getByRole('button', { name: 'Close' }).click()
})

test('a tool of a public server is called, and one that dies in the middle only fails its call and comes back', async () => {
  await askAndWait(page, '!call mcp__everything__get-sum {"a":2,"b":3}')
  expect(await newest().innerText()).toMatch(/get-sum[\s\S]*The sum of 2 and 3 is 5/)
  await askAndWait(page, '!call mcp__odd__exit {}')
  expect(await newest().innerText()).toMatch(/exit[\s\S]*Failed to call MCP tool exit/)
  // The call before has ended the server's process. Nobody presses Start here: the next call alone
  // has to bring it back.
  await askAndWait(page, '!call mcp__odd__echo {"text":"again"}')
  expect(await newest().innerText()).toMatch(/echo[\s\S]*Completed/)
})
