import SettingsMcp from '../components/tools/SettingsMcp.vue'
import ShowWebBrowser from '../components/tools/ShowWebBrowser.vue'
import WebSearchAddress from '../components/tools/WebSearchAddress.vue'
import english from '../i18n/tools/en-US.json'
import { useWebBrowser } from '../store/tools/webBrowser.ts'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  start() {
    // It follows the browser from now on.
    useWebBrowser()
  },
  places: { chatSettings: [SettingsMcp], appSettings: [WebSearchAddress], activityLine: [ShowWebBrowser] },
}
