/** The Home Agent: what comes from Telegram, Slack and the page on the home network. */
import english from '../i18n/channels/en-US.json'
import { useHomeAgent } from '../store/channels/homeAgent.ts'
import { registerRemoteTurnPort } from '../store/models/prompts/ports.ts'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  start() {
    const homeAgent = useHomeAgent()
    registerRemoteTurnPort(homeAgent.remoteTurnPort)
    return { homeAgent }
  },
}
