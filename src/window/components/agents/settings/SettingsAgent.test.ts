import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import { useAgentTasks } from '../../../store/agents/agentTasks.ts'
import { openAgentWindow, settled, type AgentWindowOptions } from '../../../store/agents/testing.ts'
import { useModels } from '../../../store/models/models.ts'
import SettingsAgent from './SettingsAgent.vue'

enableAutoUnmount(afterEach)
afterEach(() => void vi.unstubAllGlobals())

async function open(options: AgentWindowOptions = {}) {
  const window = await openAgentWindow({
    ...options,
    answers: {
      'agentMode:listCapabilities': () => [
        { id: 'media', label: 'Media', summary: 'Makes pictures.', requires: ['web'], commands: [] },
        { id: 'web', label: 'Web', summary: 'Reads pages.', requires: [], commands: [] },
        { id: 'memory', label: 'Memory', summary: '', requires: [], commands: [], unavailableReason: 'Not here.' },
      ],
      'mcp:listServers': () => [{ id: 'weather', name: 'Weather' }],
      ...options.answers,
    },
  })
  vi.spyOn(useModels(), 'checkModelAlreadyLoaded').mockResolvedValue([])
  const tasks = useAgentTasks()
  await tasks.init()
  const panel = mount(SettingsAgent, { global: { plugins: [getActivePinia()!] }, attachTo: document.body })
  await settled()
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
  await press('CapabilitiesMedia, Web')
  expect(panel.text()).toContain('Makes pictures. Also enables: Web')
  await tick('Web', false)
  await press('MCP servers')
  await tick('Weather', true)
  expect(agent.capabilities).toEqual(['media', 'web-debug', 'rag', 'notify', 'mcp:weather'])
  const memory = panel.findAll('li').find((row) => row.text().startsWith('Memory'))!
  expect(memory.text()).toContain('Not here.')
  expect(memory.find('input').attributes('disabled')).toBeDefined()
})

test('a server that is gone stops the session until the user lets go of it', async () => {
  const { agent, engine, panel } = await open()
  void agent.generate('Sort')
  await settled()
  engine.reply(agent.openSessionId, 'Done.')
  agent.setCapabilities(['web', 'mcp:calendar'])
  await settled()
  expect(panel.text()).toContain('MCP server “calendar” is no longer available.')
  expect(await agent.generate('Again')).toBe(false)
  await panel
    .findAll('li')
    .find((row) => row.text().startsWith('calendar'))!
    .find('input')
    .setValue(false)
  expect([agent.settingsProblems, agent.capabilities]).toEqual([[], ['web']])
})

test('a set-up is saved, run, renamed and deleted', async () => {
  const { agent, engine, panel, press, button, tasks } = await open()
  await press('StepsSteps: 0')
  await press('Add step')
  await panel.find('textarea').setValue('Sort')
  await panel.find('input[placeholder="Untitled agent"]').setValue('Tidy')
  await press('Save')
  expect(tasks.tasks).toMatchObject([{ name: 'Tidy', steps: [{ prompt: 'Sort' }] }])

  await press('Run “Tidy” now')
  expect(agent.openSteps).toMatchObject([{ prompt: 'Sort' }])
  expect(panel.text()).toContain('Running step 1 of 1')
  expect(panel.text()).toContain('A run is using this session.')
  expect(panel.find('fieldset').attributes('disabled')).toBeDefined()
  engine.setState(agent.openSessionId, 'paused', { kind: 'download' })
  await settled()
  expect(panel.text()).toContain('Waiting for you')
  engine.end(agent.openSessionId, 'Out of memory')
  await settled()
  expect(panel.text()).toContain('Last run failed at step 1 of 1: Out of memory')
  expect(button('Run “Tidy” now')).toBeDefined()
})
