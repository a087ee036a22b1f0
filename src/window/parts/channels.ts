/** The Home Agent: what comes from Telegram, Slack and the page on the home network. */
import HomeAgentToggle from '../components/channels/HomeAgentToggle.vue'
import english from '../i18n/channels/en-US.json'
import { useHomeAgent } from '../store/channels/homeAgent.ts'
import HomeAgentSetupPage from '../views/channels/HomeAgentSetupPage.vue'
import { loadPart } from './loadParts.ts'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  async start() {
    // A message may answer an agent, or ask for a picture.
    await Promise.all([loadPart('agents'), loadPart('media')])
    return { homeAgent: useHomeAgent() }
  },
  setupPages: { homeAgent: HomeAgentSetupPage },
  places: { titleBar: [HomeAgentToggle] },
}
