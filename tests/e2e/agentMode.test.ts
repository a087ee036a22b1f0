/*
 * Lets an agent work in the real application with a fake model, whose prompts spell out the tool
 * calls and replies, and compares the window with the files in a workspace folder. One
 * application, page and folder are shared by all tests, which depend on their order: the agent
 * saved as “Writer” is the one that gets a schedule, and the old session put in place later is the
 * one read from disk at the end. Turns that must still be running when something happens to them
 * end in a long wait.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'
import { findFaults } from './axe.ts'
import { ask, choosePreset, promptField } from './prompt.ts'

let app: App
let page: Page
let workspace: string

beforeAll(async () => {
  app = await startApp({
    async prepare({ resources }) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 5 })
      // Finishing the set-up adds the product mode to this file and keeps what is in it, so the
      // passcode is there when Shared Use is entered in the last test.
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ demoModePasscode: 'open sesame' }))
    },
  })
  page = app.page
  // Installed before the reload, so that the window's timers run on a clock that the schedule test
  // can move forward.
  await page.clock.install()
  workspace = join(app.folders.home, 'Open day')
  await mkdir(workspace)
  await writeFile(join(workspace, 'notes.md'), 'Boats leave every half hour.')
  await field().waitFor()
  // The system's own dialog for folders is out of a test's reach.
  await app.hostApi.agentMode.writeWorkspaceState({ workspaceDir: workspace, lastWorkspaceByKind: { pick: workspace } })
  // The workspace was written past the window, which learns of it by loading again.
  await page.reload()
  await field().waitFor()
  await choosePreset(page, 'Chat', 'Agent Maker')
  await page.getByText('Workspace: ~/Open day').waitFor()
})
afterAll(() => app?.stop())

const field = () => promptField(page)
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A missing file reads as empty, so a poll can begin before the agent has created it.
 */
const contentOf = (name: string) => readFile(join(workspace, name), 'utf8').catch(() => '')

test('an agent works in the chosen folder, and one can see how', async () => {
  await ask(
    page,
    '!call write {"path":"list.txt","content":"one\\n"}',
    '!then',
    '!call read {"path":"notes.md"}',
    '!then',
    '!say Done.',
  )
  await page.getByText('Used 2 tools').click()
  await page.getByRole('button', { name: /read.*notes\.md/ }).waitFor()
  expect(await contentOf('list.txt')).toBe('one\n')
  // The button for sending comes back when the turn is over; a check before that would see a
  // half-finished page.
  await button('Send').waitFor()
  expect(await findFaults(page)).toEqual([])
})

test('a turn goes on while the window reloads, and ends when it is stopped', async () => {
  await ask(page, '!call write {"path":"begun.txt","content":"yes"}', '!then', '!say Begun.', '!wait 60000')
  // Proves that the agent is at work before the window goes away.
  await expect.poll(() => contentOf('begun.txt')).toBe('yes')
  await page.reload()
  // The prompt contains the word as well, so the last match is the reply.
  await page.getByText('Begun.').last().waitFor()
  await button('Stop generating').click()
  await button('Send').waitFor()
})

test('a set-up is saved as an agent, which works off its steps', async () => {
  await button('Agent Maker Settings').click()
  await page.getByRole('button', { name: /^Steps/ }).click()
  // The index is both the content of the file and, plus one, the number in the label: step 1
  // writes 0 to first.txt, step 2 writes 1 to second.txt.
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

test('a schedule fires while the user chats', async () => {
  await page.getByRole('button', { name: 'Schedule “Writer”' }).click()
  const interval = page.getByRole('spinbutton', { name: 'Interval' })
  await interval.fill('5')
  // Whoever scrolls on over the field means the page.
  await interval.hover()
  // The field has the focus and the pointer is on it, a state in which a browser may let the wheel
  // change a number. The 5 has to stay.
  await page.mouse.wheel(0, 100)
  await page.getByRole('button', { name: /^Interval unit/ }).click()
  await page.getByRole('menuitemradio', { name: 'minutes' }).click()
  await button('Save schedule').click()
  await page.getByText(/^Steps: 2 · Next run: /).waitFor()
  // Emptied, because the run before left the same contents; a 1 can now come only from the
  // scheduled run.
  await Promise.all(['first.txt', 'second.txt'].map((name) => writeFile(join(workspace, name), '')))

  await choosePreset(page, 'Chat', 'Assistant')
  await ask(page, 'Good evening')
  await page.getByRole('region', { name: 'Assistant reply' }).getByText('You said: Good evening').waitFor()
  // Whoever skips more than a minute and a half has slept through the time that was set, which is a full minute.
  for (let minute = 0; minute < 6; minute += 1) await page.clock.fastForward('01:00')
  // The second step writes this file, so its content shows that the run got as far as the last
  // step.
  await expect.poll(() => contentOf('second.txt')).toBe('1')
  expect(await page.getByRole('region', { name: 'Assistant reply' }).last().innerText()).toContain('Good evening')
})

test('a setting that is gone is named, and the session works again without it', async () => {
  const at = Date.now()
  // The session asks for a tool server that isn't set up here, as if it had been removed since.
  await app.hostApi.agentMode.saveSession({
    id: 'zmbx-agent-old',
    title: 'Plan the week',
    workspaceDir: workspace,
    presetName: 'Agent',
    createdAt: at,
    updatedAt: at,
    settings: { capabilities: ['mcp:calendar'] },
    messages: [{ id: 'plan', role: 'user', parts: [{ type: 'text', text: 'Plan the week' }] }],
  })
  await page.reload()
  // The schedule test ended in another preset, so the agent's has to be chosen again.
  await choosePreset(page, 'Chat', 'Agent Maker')
  await button('History').click()
  await page
    .getByRole('button', { name: /^Plan the week/ })
    .first()
    .click()
  await page.getByText('MCP server “calendar” is no longer available.').waitFor()
  // Sending stays blocked until the missing server is taken out of the settings, which the click
  // on its label does.
  expect(await button('Send').isDisabled()).toBe(true)
  await button('Agent Maker Settings').click()
  await page.getByLabel('calendar').click()
  await ask(page, 'And now?')
  await page.getByText('You said: And now?').waitFor()
})

test('whoever turns Shared Use on keeps what an agent has said until then', async () => {
  await ask(page, '!say Half of it is done.', '!wait 60000')
  // Exact, because the prompt holds the same sentence behind its command and would match
  // otherwise.
  await page.getByText('Half of it is done.', { exact: true }).waitFor()
  expect(await app.hostApi.demoMode.enter()).toEqual({ success: true })
  // Read from the disk, not the window: the unfinished reply must have been stored by the time
  // entering has succeeded.
  const stored = await readFile(join(app.folders.userData, 'agent-sessions', 'zmbx-agent-old.json'), 'utf8')
  expect(JSON.parse(stored).messages.at(-1)).toMatchObject({
    role: 'assistant',
    parts: expect.arrayContaining([expect.objectContaining({ text: 'Half of it is done.' })]),
  })
})
