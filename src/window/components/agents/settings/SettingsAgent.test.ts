/*
 * Mounts the agent settings panel on a fake agent window and works it as a user would, by the
 * names of buttons, labels and menu entries. open() prepares the window, the answers of the host
 * and the panel; openWithAgents() adds two saved agents first. The tests then act through the
 * panel or directly on the stores, let pending work settle, and compare the text shown with the
 * state of the stores and the fake engine. Dialogs and menus are looked up in the whole document,
 * so each test depends on the previous panel having been unmounted.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import type { AgentSessionSettings, AgentTask } from '../../../../common/types/agent.ts'
import { useAgentTasks } from '../../../store/agents/agentTasks.ts'
import { openAgentWindow, settled, type AgentWindowOptions } from '../../../store/agents/testing.ts'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
import { useModels } from '../../../store/models/models.ts'
import { fakeAgentEngine } from '../../../testing/agentEngine.ts'
import { service } from '../../../testing/services.ts'
import DropDownNew from '../../widgets/menu/DropDownNew.vue'
import SettingsAgent from './SettingsAgent.vue'

// The panels are attached to the real document, so one that stayed would be found by the next
// test's document.querySelector.
enableAutoUnmount(afterEach)
afterEach(() => void vi.unstubAllGlobals())

const device = { id: '0', name: 'Example GPU', selected: true }

/**
 * The answers given by a test are spread last and win over the defaults here, while the defaults
 * it doesn't name stay.
 */
async function open(options: AgentWindowOptions = {}) {
  const window = await openAgentWindow({
    ...options,
    answers: {
      'agentMode:listCapabilities': () => [
        { id: 'media', label: 'Media', summary: 'Makes pictures.', requires: ['web'], commands: [] },
        { id: 'web', label: 'Web', summary: 'Reads pages.', requires: [], commands: [] },
        { id: 'notebook', label: 'Memory', summary: '', requires: [], commands: [], unavailableReason: 'Not here.' },
      ],
      'mcp:listServers': () => [{ id: 'weather', name: 'Weather' }],
      saveUserPreset: () => true,
      loadUserPresets: () => [],
      ...options.answers,
    },
  })
  // An empty list means that no model is missing, so nothing asks for a download unless a test
  // changes this.
  vi.spyOn(useModels(), 'checkModelAlreadyLoaded').mockResolvedValue([])
  const tasks = useAgentTasks()
  await tasks.init()
  // An element outside the document can't take the focus, and the keyboard test reads
  // document.activeElement.
  const panel = mount(SettingsAgent, { global: { plugins: [getActivePinia()!] }, attachTo: document.body })
  await settled()
  // An aria-label goes before the text. Without one, the texts inside run together, which is why a
  // section with the title “Steps” and the summary “Steps: 0” is pressed as “StepsSteps: 0”.
  const button = (name: string) =>
    panel.findAll('button').find((item) => (item.attributes('aria-label') ?? item.text()) === name)
  return {
    ...window,
    tasks,
    panel,
    button,
    async press(name: string) {
      await button(name)!.trigger('click')
      await settled()
    },
    // Goes from the exact label text to the box through the label's for. The attribute selector
    // also takes ids with characters that a # selector would need escaped.
    tick: async (name: string, on: boolean) => {
      const id = panel
        .findAll('label')
        .find((label) => label.text() === name)!
        .attributes('for')
      await panel.find(`[id="${id}"]`).setValue(on)
    },
    titles: () => panel.findAll('.section b').map((title) => title.text()),
  }
}

test.each([
  {
    preset: 'Agent',
    titles: ['Steps', 'Inferencing', 'Capabilities', 'Media tools', 'MCP servers'],
    says: ['Workspace folder', 'Save as default for new sessions', 'Saved agents'],
  },
  {
    preset: 'Dodo Rurid',
    titles: ['Inferencing', 'Capabilities', 'Media tools', 'MCP servers'],
    says: ['Game folder', 'Created when you describe your first game', 'Reset Preset Settings'],
  },
])('what the panel holds under $preset', async ({ preset, titles, says }) => {
  const { panel, titles: shown } = await open({ preset })
  // Compares the whole list, so a further section or another order fails too: the second preset
  // must not show Steps.
  expect(shown()).toEqual(titles)
  for (const words of says) expect(panel.text()).toContain(words)
})

test('the real shell is for developers, and for the folder that it was allowed in', async () => {
  vi.stubGlobal('envVars', { debugToolsEnabled: true })
  const { agent, press, tick, panel } = await open()
  await press('Shell')
  await tick('Use the real system shell in this folder', true)
  expect(agent.unsandboxed).toBe(true)
  expect(panel.text()).toContain('This applies only to /work')
})

test('capabilities and servers go into one list, and what can’t be used now stays as it is', async () => {
  const { agent, press, tick, panel } = await open()
  // The names shown for these two aren't the labels answered in open(): “Media” appears as “Media
  // generation” and “Web” as “Web access”.
  await press('CapabilitiesMedia generation, Web access')
  expect(panel.text()).toContain('saved into the workspace. Also enables: Web access')
  await tick('Web access', false)
  await press('MCP servers')
  await tick('Weather', true)
  // web has left the list and the server has joined it as mcp: plus its id. web-debug, rag and
  // notify have no row among the answers, and must survive the change all the same.
  expect(agent.capabilities).toEqual(['media', 'web-debug', 'rag', 'notify', 'mcp:weather'])
  const memory = panel.findAll('li').find((row) => row.text().startsWith('Memory'))!
  expect(memory.text()).toContain('Not here.')
  expect(memory.find('input').attributes('disabled')).toBeDefined()
})

test('a server that is gone stops the session until the user lets go of it', async () => {
  const { agent, engine, panel } = await open()
  // Not awaited, because the reply comes from the test itself, through engine.reply below.
  void agent.generate('Sort')
  await settled()
  engine.reply(agent.openSessionId, 'Done.')
  // The host lists just the server weather, so calendar counts as gone.
  agent.setCapabilities(['web', 'mcp:calendar'])
  await settled()
  expect(panel.text()).toContain('MCP server “calendar” is no longer available.')
  expect(await agent.generate('Again')).toBe(false)
  // The missing server must keep a row, or the user would have nothing to untick and the session
  // would stay blocked.
  await panel
    .findAll('li')
    .find((row) => row.text().startsWith('calendar'))!
    .find('input')
    .setValue(false)
  expect([agent.settingsProblems, agent.capabilities]).toEqual([[], ['web']])
})

test.each([
  {
    gone: { backend: 'cloud', cloudProviderId: 'removed' },
    problem: { field: 'cloudProvider', value: 'removed' },
    row: 'Provider',
    pick: 'custom',
  },
  {
    gone: { device: { id: '7', uuid: 'sold' } },
    problem: { field: 'device', value: '7' },
    row: 'Device',
    pick: '0',
  },
])('whoever picks what the marked row shows can go on: $row', async ({ gone, problem, row, pick }) => {
  // This first window only serves to leave a session in the engine, which the second window then
  // opens.
  const { agent, engine } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.reply(id, 'Done.')
  await settled()
  const record = engine.records.get(id)!
  // Changes the stored session behind the window's back, as if the provider or device had vanished
  // since it was last used.
  engine.records.set(id, { ...record, settings: { ...record.settings, ...gone } as AgentSessionSettings })

  // The same engine carries the session over, and the one device on offer has the id 0, so a
  // stored 7 matches nothing.
  const later = await open({ engine, services: [service('llamacpp-backend', { devices: [device] })] })
  useCloudMode().isFeatureEnabled = true
  await later.agent.switchSession(id)
  await settled()
  expect(later.agent.settingsProblems).toEqual([problem])
  const menu = later.panel.findAllComponents(DropDownNew).find(({ vm }) => vm.$attrs['aria-label'] === row)!
  // The menu already shows the replacement although the session still holds the old value: stored
  // 7, shown 0. Picking the value that is shown must therefore count as a change and clear the
  // problem.
  expect(menu.props('value')).toBe(pick)
  menu.vm.$emit('change', pick)
  await settled()
  expect(later.agent.settingsProblems).toEqual([])
})

test('the keyboard stays with a step that is added or moved', async () => {
  const { agent, press } = await open()
  const focused = () => document.activeElement?.getAttribute('aria-label')
  await press('StepsSteps: 0')
  await press('Add step')
  await press('Add step')
  expect(focused()).toBe('Prompt of step 2')
  // Taken before the move, so that the swapped order can be compared with it.
  const [first, second] = agent.openSteps
  await press('Move step 2 up')
  // The moved step is now the first and can't go further up, so the focus lands on its button for
  // the other direction.
  expect([agent.openSteps, focused()]).toEqual([[second, first], 'Move step 1 down'])
})

test('a set-up is saved and run, and one sees how it went', async () => {
  const { agent, engine, panel, press, button, tasks } = await open()
  await press('StepsSteps: 0')
  await press('Add step')
  await panel.find('textarea').setValue('Sort')
  await panel.find('input[placeholder="Untitled agent"]').setValue('Tidy')
  // A function, since the state is read twice: while the save is under way and after it.
  const isOff = () => panel.find('.save-bar .primary').attributes('disabled') !== undefined
  // press() would wait until the save is over, and the moment in between is what wasOff has to
  // catch.
  await button('Save')!.trigger('click')
  // A browser would take the keyboard from it, and a dialog that has asked couldn't give it back.
  const wasOff = isOff()
  await settled()
  expect(tasks.tasks).toMatchObject([{ name: 'Tidy', steps: [{ prompt: 'Sort' }] }])
  expect([wasOff, isOff()]).toEqual([false, false])

  await press('Run “Tidy” now')
  expect(agent.openSteps).toMatchObject([{ prompt: 'Sort' }])
  expect(panel.text()).toContain('Running step 1 of 1')
  expect(panel.text()).toContain('A run is using this session.')
  // The settings are locked as long as a run uses the session.
  expect(panel.find('fieldset').attributes('disabled')).toBeDefined()
  // A run that pauses for a download needs the user, and the panel must say so instead of showing
  // it as running.
  engine.setState(agent.openSessionId, 'paused', { kind: 'download' })
  await settled()
  expect(panel.text()).toContain('Waiting for you')
  engine.end(agent.openSessionId, 'Out of memory')
  await settled()
  expect(panel.text()).toContain('Last run failed at step 1 of 1: Out of memory')
  expect(button('Run “Tidy” now')).toBeDefined()
})

const tidy: AgentTask = {
  id: 'tidy',
  name: 'Tidy',
  workspaceDir: '/scans',
  settingsTemplate: {},
  steps: [{ id: 'a', prompt: 'Sort' }],
  createdAt: 1,
  updatedAt: 1,
}

/**
 * Fills the engine before the window opens, so that tasks.init() in open() finds both agents. The
 * second is a copy under another id and name, which lets a test see whether an action hit the
 * wrong one.
 */
async function openWithAgents(answers: AgentWindowOptions['answers'] = {}) {
  const engine = fakeAgentEngine()
  for (const task of [tidy, { ...tidy, id: 'mail', name: 'Newsletter' }]) engine.tasks.set(task.id, task)
  const opened = await open({ engine, answers })
  return {
    ...opened,
    // Opens the menu by keyboard and compares the trimmed text of the entries exactly. A missing
    // entry fails at the click.
    async fromMenu(of: string, entry: string) {
      const menu = opened.button(`More actions for “${of}”`)!
      await menu.trigger('keydown', { key: 'Enter' })
      await settled()
      const chosen = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')].find(
        ({ textContent }) => textContent.trim() === entry,
      )!
      chosen.click()
      await settled()
    },
  }
}

// The order matters: Save finds models missing and asks, the user agrees, the download hangs, and
// another agent is loaded before it ends. The save that then goes on must notice that the open
// agent is no longer the one it began with.
test('an agent that waits for its models isn’t saved over the one that is opened meanwhile', async () => {
  const download = Promise.withResolvers<{ success: true }>()
  const { agent, engine, press, tasks } = await openWithAgents({
    'permissions:requestDownload': () => download.promise,
  })
  const models = vi.mocked(useModels().checkModelAlreadyLoaded)
  // Reports each wanted model as not loaded, which makes Save ask for the download first.
  models.mockImplementation(async (wanted) =>
    wanted.map((model) => ({ ...model, model_path: '', already_loaded: false })),
  )
  tasks.loadAgent('tidy')
  agent.setCapabilities([])
  await settled()
  await press('Save')
  document.querySelector<HTMLElement>('[role=alertdialog] button')!.click()
  await settled()
  tasks.loadAgent('mail')
  // From here on no model is missing, so the save isn't held up by a second question once the
  // download resolves.
  models.mockResolvedValue([])
  download.resolve({ success: true })
  await settled()
  // “Newsletter” keeping its name shows that the waiting save didn't land on the agent opened
  // meanwhile.
  expect([...engine.tasks.values()].map(({ name }) => name)).toEqual(['Tidy', 'Newsletter'])
  expect(document.body.textContent).toContain('Could not save the agent.')
})

test('a name that was typed for one session isn’t the next one’s', async () => {
  const { agent, panel } = await open()
  const field = panel.find<HTMLInputElement>('input[placeholder="Untitled agent"]')
  await field.setValue('Tidy')
  agent.newSession()
  await settled()
  expect(field.element.value).toBe('')
})

test('a name that was typed before the folder was picked is still there', async () => {
  const { agent, host, panel } = await open()
  const field = panel.find<HTMLInputElement>('input[placeholder="Untitled agent"]')
  await field.setValue('Tidy')
  host.answer({ showOpenDialog: () => ({ canceled: false, filePaths: ['/photos'] }) })
  // Unlike a new session, as in the test before, a new folder must leave the typed name alone.
  await agent.pickWorkspaceFolder()
  await settled()
  expect([agent.workspaceDir, field.element.value]).toEqual(['/photos', 'Tidy'])
})

test('one saved agent at a time asks for a name or whether it may go', async () => {
  const { engine, panel, fromMenu, press, tasks } = await openWithAgents()
  await fromMenu('Tidy', 'Rename')
  const field = panel.find('input[aria-label="New name for “Tidy”"]')
  // A name of blanks counts as none.
  await field.setValue(' ')
  expect(panel.text()).toContain('Give the agent a name.')
  await field.setValue('Clean')
  // Asking about the second agent closes the first one's form, and the unsaved “Clean” goes with
  // it: further down the menu is still found under “Tidy”.
  await fromMenu('Newsletter', 'Delete')
  expect(panel.text()).toContain('Delete the agent “Newsletter”?')
  expect(panel.find('input[aria-label^="New name"]').exists()).toBe(false)
  await press('Delete')
  expect([...engine.tasks.keys()]).toEqual(['tidy'])

  await fromMenu('Tidy', 'Rename')
  await panel.find('input[aria-label="New name for “Tidy”"]').setValue('Clean')
  await panel.find('form.rename').trigger('submit')
  await settled()
  expect(tasks.tasks).toMatchObject([{ name: 'Clean' }])
})

test('a schedule says when it would run next, or what is wrong with it', async () => {
  const { press, tasks } = await openWithAgents()
  await press('Schedule “Tidy”')
  const dialog = document.querySelector<HTMLElement>('[role=dialog]')!
  // The dialog is reached through the document and not through a wrapper, so the input event that
  // Vue listens for has to be sent by hand.
  const type = async (selector: string, value: string) => {
    const field = dialog.querySelector<HTMLInputElement>(selector)!
    field.value = value
    field.dispatchEvent(new Event('input'))
    await settled()
  }
  expect(dialog.textContent).toContain('Next run: tomorrow at')
  await type('input[type=number]', '0')
  expect(dialog.textContent).toContain('Enter a whole number, at least 1.')
  await type('input[type=number]', '2')
  await type('input[type=datetime-local]', '')
  expect(dialog.textContent).toContain('Choose a start date and time.')
  await type('input[type=datetime-local]', '2099-05-16T07:30')
  dialog.querySelector('form')!.dispatchEvent(new Event('submit'))
  await settled()
  // Months count from 0 here, so 4 is May. Both this and the field mean local time, which makes
  // the test hold in any time zone.
  const startAt = new Date(2099, 4, 16, 7, 30).getTime()
  // The unit was never touched, so days is the default. A start that lies ahead is itself the next
  // run.
  expect(tasks.tasks[0]).toMatchObject({ schedule: { every: 2, unit: 'days', startAt }, nextRunAt: startAt })
  expect(document.querySelector('[role=dialog]')).toBeNull()
})

test('an agent becomes a preset with words of its own', async () => {
  const { press, host } = await openWithAgents()
  await press('Save “Tidy” as a preset')
  const dialog = document.querySelector<HTMLElement>('[role=dialog]')!
  const words = dialog.querySelector('textarea')!
  words.value = 'Tidies up'
  words.dispatchEvent(new Event('input'))
  await settled()
  dialog.querySelector('form')!.dispatchEvent(new Event('submit'))
  await settled()
  // The preset reaches the host as JSON text in the first argument. Its name comes from the agent,
  // as only the description was typed, and agentTaskId ties it to the saved agent.
  const [content] = host.callsOf('saveUserPreset')[0]!
  expect(JSON.parse(content)).toMatchObject({ name: 'Tidy', description: 'Tidies up', agentTaskId: 'tidy' })
})
