import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'

let app: App
let page: Page
let workspace: string

beforeAll(async () => {
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 5 }) })
  page = app.page
  workspace = join(app.folders.home, 'Open day')
  await mkdir(workspace)
  await writeFile(join(workspace, 'notes.md'), 'Boats leave every half hour.')
  await field().waitFor()
  // The system's own dialog for folders is out of a test's reach.
  await app.hostApi.agentMode.writeWorkspaceState({ workspaceDir: workspace, lastWorkspaceByKind: { pick: workspace } })
  await page.reload()
  await field().waitFor()
  await button('Chat').hover()
  await button('Agent Maker').click()
  await page.getByText(`Workspace: ${workspace}`).waitFor()
})
afterAll(() => app?.stop())

const field = () => page.getByRole('textbox', { name: 'Prompt' })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const contentOf = (name: string) => readFile(join(workspace, name), 'utf8').catch(() => '')

async function send(...lines: string[]) {
  await field().fill(lines.join('\n'))
  await field().press('Enter')
}

test('an agent works in the chosen folder, and one can see how', async () => {
  await send(
    '!call write {"path":"list.txt","content":"one\\n"}',
    '!then',
    '!call read {"path":"notes.md"}',
    '!then',
    '!say Done.',
  )
  await page.getByText('Used 2 tools').click()
  await page.getByRole('button', { name: /read.*notes\.md/ }).waitFor()
  expect(await contentOf('list.txt')).toBe('one\n')
  await button('Send').waitFor()
})

test('a turn goes on while the window reloads, and ends when it is stopped', async () => {
  await send('!call write {"path":"begun.txt","content":"yes"}', '!then', '!say Begun.', '!wait 60000')
  await expect.poll(() => contentOf('begun.txt')).toBe('yes')
  await page.reload()
  await page.getByText('Begun.').last().waitFor()
  await button('Stop generating').click()
  await button('Send').waitFor()
})

test('a set-up is saved as an agent, which works off its steps', async () => {
  await button('Agent Maker Settings').click()
  await page.getByRole('button', { name: /^Steps/ }).click()
  for (const [index, name] of ['first.txt', 'second.txt'].entries()) {
    await button('Add step').click()
    await page
      .getByLabel(`Prompt of step ${index + 1}`)
      .fill(`Write.\n!call write {"path":"${name}","content":"${index}"}\n!then\n!say Ready.`)
  }
  await page.getByPlaceholder('Untitled agent').fill('Writer')
  await button('Save').click()
  // Document search has no model on this computer.
  await button('Save anyway').click()
  await button('Run “Writer” now').click()
  await page.getByText('Last run completed').waitFor()
  expect([await contentOf('first.txt'), await contentOf('second.txt')]).toEqual(['0', '1'])
})
