import SettingsMcp from '../components/tools/SettingsMcp.vue'
import ShowWebBrowser from '../components/tools/ShowWebBrowser.vue'
import WebSearchAddress from '../components/tools/WebSearchAddress.vue'
import english from '../i18n/tools/en-US.json'
import { initLaminarTelemetry } from '../lib/tracing.ts'
import { useMediaAgentEvents } from '../store/tools/mediaAgentEvents.ts'
import { useWebBrowser } from '../store/tools/webBrowser.ts'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  start() {
    // They follow the main process from now on.
    // The browser may have been shown before this page was loaded.
    void useWebBrowser().refreshState()
    useMediaAgentEvents()
    void initLaminarTelemetry()
  },
  places: { chatSettings: [SettingsMcp], appSettings: [WebSearchAddress], activityLine: [ShowWebBrowser] },
}
