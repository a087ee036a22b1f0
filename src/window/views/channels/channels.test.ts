/*
 * Mounts the Home Agent setup page and its title bar toggle on a chat window whose host gives
 * canned answers, and checks what they show. The list of connected channels passed to `open`
 * decides what the host says is saved, and the service states decide whether the agent can run.
 * The stores read those answers first, and the components mounted afterwards draw from the stores.
 * So each test calls `open` before it mounts anything.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import HomeAgentToggle from '../../components/channels/HomeAgentToggle.vue'
import { useHomeAgent } from '../../store/channels/homeAgent.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useGlobalSetup } from '../../store/globalSetup.ts'
import { useSetupWizard } from '../../store/setup/setupWizard.ts'
import '../../testing/partTexts.ts'
import { service } from '../../testing/services.ts'
import { pretend } from '../../testing/standIns.ts'
import HomeAgentSetupPage from './HomeAgentSetupPage.vue'

const own = service('home-agent-backend')

/**
 * A kind listed in `verified` gets both a saved config and prefs that are verified and enabled;
 * any other kind gets null for both. The flush lets the store take in these answers before a test
 * mounts a component.
 */
async function open(verified: string[], services: ApiServiceInformation[] = [own]) {
  const { host } = await openChatWindow({
    services,
    answers: {
      'channel:loadConfig': (kind) => (verified.includes(kind) ? { chatId: '7', port: '50900' } : null),
      'channel:loadPrefs': (kind) => (verified.includes(kind) ? { verified: true, enabled: true } : null),
      'channel:savePrefs': () => ({ success: true }),
      'channel:inject': () => ({ status: 'ok' }),
      'channel:poll': () => [],
      'homeAgent:localWeb:getUrls': () => [],
    },
  })
  const homeAgent = useHomeAgent()
  await flushPromises()
  return { host, homeAgent }
}

// The page opens on the first channel still to be connected: LAN chat with none, Telegram once
// `local-web` is there. With all three of the last row it returns to LAN chat and shows the
// summary.
test.each([
  [[], 'LAN chat', false],
  [['local-web'], 'Telegram', false],
  [['local-web', 'telegram', 'slack'], 'LAN chat', true],
])('with %j connected, the page opens on %s', async (verified, name, isSummary) => {
  await open(verified)
  const page = mount(HomeAgentSetupPage)
  expect(page.get('[aria-current]').text()).toContain(name)
  expect(page.text().includes('Connected & verified')).toBe(isSummary)
})

test('a connected channel is set up anew without losing what is saved', async () => {
  const { homeAgent, host } = await open(['telegram'])
  useSetupWizard().homeAgentSetupOrigin = 'edit'
  const page = mount(HomeAgentSetupPage)
  const button = (text: string) => page.findAll('button').find((one) => one.text().includes(text))!
  await button('Telegram').trigger('click')
  expect(page.text()).toContain('Telegram chat ID: 7')
  expect(page.text()).toContain('reply to its message')
  await button('Reconfigure').trigger('click')
  expect(page.text()).toContain('Create a Telegram Bot')
  // Held from before Cancel, so the same live region is seen to go from empty to its message.
  const news = page.get('.work [role=status]')
  expect(news.text()).toBe('')
  await button('Cancel').trigger('click')
  expect(news.text()).toBe('Connected & verified')
  // Reconfigure followed by Cancel must not have written a config, or the saved chat ID could be
  // lost.
  expect(host.callsOf('channel:saveConfig')).toEqual([])
  expect(page.text()).not.toContain('master switch is off')
  homeAgent.toggleMaster()
  await flushPromises()
  expect(page.text()).toContain('master switch is off')
  // `find` gives undefined for a missing button in spite of the `!`, which is how the absence of
  // Back is checked.
  expect([button('Back'), button('Done') !== undefined]).toEqual([undefined, true])
})

test.each([
  ['On· 1 channel', 'is on', [own], ['telegram']],
  ['Off', 'connect Telegram or Slack first', [own], []],
  ['Off', 'starting', [service('home-agent-backend', { status: 'starting' })], ['telegram']],
  ['Stopped', 'Click to start it again', [service('home-agent-backend', { status: 'failed' })], ['telegram']],
  ['Off', 'not installed', [service('home-agent-backend', { status: 'notInstalled', isSetUp: false })], []],
])('the title bar says %s, and why (%s)', async (text, tip, services, verified) => {
  await open(verified, services)
  pretend(useGlobalSetup(), { loadingState: 'running' })
  const bar = mount(HomeAgentToggle)
  expect(bar.get('button').text()).toBe(text)
  // Only the text Off goes with a disabled button; Stopped stays clickable, as its tip offers a
  // new start.
  expect(bar.get('button').attributes('disabled') === undefined).toBe(text !== 'Off')
  expect(bar.get('.home-agent').attributes('data-tip')).toContain(tip)
  const gear = bar.get('[aria-label="Revisit Home Agent setup"]').attributes()
  // A disabled gear has to give the same reason as the toggle.
  expect(gear['data-tip']).toContain(gear.disabled === undefined ? 'Revisit' : tip)
})
