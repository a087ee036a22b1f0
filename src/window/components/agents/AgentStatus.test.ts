/*
 * Clicks the workspace folder in the mounted status and reads the newest error from the store. The
 * folder can't be opened in either case; what differs is whether it still exists.
 */
import { mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { openAgentWindow, settled } from '../../store/agents/testing.ts'
import { useErrors } from '../../store/errors.ts'
import { usePromptStore } from '../../store/prompt.ts'
import AgentStatus from './AgentStatus.vue'

test.each([
  { isThere: false, told: 'The workspace folder is missing: /work' },
  { isThere: true, told: 'No file manager' },
])('a folder that doesn’t open is told in the user’s words: $told', async ({ isThere, told }) => {
  await openAgentWindow({
    answers: {
      'agentMode:openWorkspaceFolder': () => ({ success: false, error: 'No file manager' }),
      // Decides which message wins: a missing folder is named with its path, otherwise the error
      // of the failed opening is passed on.
      existsPath: () => isThere,
    },
  })
  usePromptStore().setModeOnly('agent')
  const status = mount(AgentStatus, { global: { plugins: [getActivePinia()!] } })
  await status.get('.folder').trigger('click')
  await settled()
  expect(useErrors().recentErrors[0]?.userMessage).toBe(told)
})
