import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { openChatWindow } from '../../store/chat/testing.ts'
import { chatPreset } from '../../testing/presets.ts'
import SettingsMcp from './SettingsMcp.vue'

test('the file of the MCP servers opens from their settings, and is shown in its folder', async () => {
  const { host } = await openChatWindow({ presets: [chatPreset('Assistant', { showTools: true })] })
  const panel = mount(SettingsMcp, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  for (const button of panel.findAll('footer button')) await button.trigger('click')
  // A mouse event among the arguments wouldn't cross the bridge.
  expect([host.callsOf('mcp:openConfig'), host.callsOf('mcp:openConfigInFolder')]).toEqual([[[]], [[]]])
  panel.unmount()
})
