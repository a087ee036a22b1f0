/** The Home Agent: what comes from Telegram, Slack and the page on the home network. */
import HomeAgentToggle from '../components/channels/HomeAgentToggle.vue'
import english from '../i18n/channels/en-US.json'
import { useHomeAgent } from '../store/channels/homeAgent.ts'
import { registerRemoteTurnPort } from '../store/models/prompts/ports.ts'
import HomeAgentSetupPage from '../views/channels/HomeAgentSetupPage.vue'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  start() {
    const homeAgent = useHomeAgent()
    registerRemoteTurnPort(homeAgent.remoteTurnPort)
    return { homeAgent }
  },
  setupPages: { homeAgent: HomeAgentSetupPage },
  places: { titleBar: [HomeAgentToggle] },
}
