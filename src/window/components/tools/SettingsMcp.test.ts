/*
 * Mounts the settings of the MCP servers in a chat window whose preset shows tools, and checks
 * what their buttons send to the host. The fake host records calls by channel, so the tests can
 * tell a request that was made from one that was held back. Questions appear in the document
 * outside the panel and are polled for, as they open asynchronously.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { toast } from '../../store/toast.ts'
import { chatPreset } from '../../testing/presets.ts'
import McpServerDialog from './McpServerDialog.vue'
import McpServerRow from './McpServerRow.vue'
import SettingsMcp from './SettingsMcp.vue'

test('at a locked station servers are neither added nor edited, and each try is explained', async () => {
  const { host } = await openChatWindow({ presets: [chatPreset('Assistant', { showTools: true })] })
  // Tool calling stays allowed, so that the test meets the lock on the settings and not a ban on
  // tools.
  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModeToolCallingDisabled: false }
  const panel = mount(SettingsMcp, { global: { plugins: [getActivePinia()!] } })
  const explained = vi.spyOn(toast, 'show')
  for (const button of panel.findAll('footer button').slice(0, 3)) await button.trigger('click')
  // Three presses give three explanations, and the host was never asked to open the file.
  expect([explained.mock.calls.length, host.callsOf('mcp:openConfig')]).toEqual([3, []])
  expect(panel.findComponent(McpServerDialog).exists()).toBe(false)
  panel.unmount()
})

test('the file of the MCP servers opens from their settings, and is shown in its folder', async () => {
  const { host } = await openChatWindow({ presets: [chatPreset('Assistant', { showTools: true })] })
  const panel = mount(SettingsMcp, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  for (const button of panel.findAll('footer button')) await button.trigger('click')
  // A mouse event among the arguments wouldn't cross the bridge.
  expect([host.callsOf('mcp:openConfig'), host.callsOf('mcp:openConfigInFolder')]).toEqual([[[]], [[]]])
  panel.unmount()
})

test('a server’s settings go only after a question that names it', async () => {
  const { host } = await openChatWindow({ presets: [chatPreset('Assistant', { showTools: true })] })
  const removeServer = vi.fn(() => {})
  host.answer({
    'mcp:listServers': () => [{ id: 'a', name: 'Timetable' }],
    'mcp:getServerStatus': () => ({ state: 'stopped' }),
    'mcp:removeServer': removeServer,
  })
  const panel = mount(SettingsMcp, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  // The row's event is emitted directly, so this covers what the panel does with it, not the row's
  // own button.
  panel.getComponent(McpServerRow).vm.$emit('remove')
  await expect.poll(() => document.querySelector('[role=alertdialog] b')?.textContent).toBe('Timetable')
  // Until the question is answered, nothing may reach the host.
  expect(removeServer).not.toHaveBeenCalled()
  document.querySelector<HTMLElement>('[role=alertdialog] .danger')!.click()
  // One call, and by the server's id 'a', not by the name that the question shows.
  await expect.poll(() => removeServer.mock.calls).toEqual([['a']])
  panel.unmount()
})
