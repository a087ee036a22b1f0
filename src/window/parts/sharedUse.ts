/** The station for visitors: its set-up, the tour, help on the first click, and examples to try. */
import { h } from 'vue'
import DemoSamplePrompts from '../components/sharedUse/samples/DemoSamplePrompts.vue'
import FirstSample from '../components/sharedUse/samples/FirstSample.vue'
import DemoModeNotificationDots from '../components/sharedUse/tour/DemoModeNotificationDots.vue'
import DemoModeOverlayTour from '../components/sharedUse/tour/DemoModeOverlayTour.vue'
import english from '../i18n/sharedUse/en-US.json'
import { sharedUseOptions } from '../lib/storage/demoAwareStorage.ts'
import { isPromptLocked } from '../store/sharedUse/lock.ts'
import DemoModeSetupPage from '../views/sharedUse/DemoModeSetupPage.vue'
import type { Part } from './part.ts'

export { english }

/** Only a new page changes whether this is a station. */
const isStation = sharedUseOptions() !== null

export const part: Part = {
  setupPages: { sharedUse: DemoModeSetupPage },
  places: isStation
    ? {
        overlays: [DemoModeNotificationDots, DemoModeOverlayTour],
        promptNotes: isPromptLocked() ? [() => h(DemoSamplePrompts, { inline: true })] : [],
        promptEdge: [FirstSample],
      }
    : {},
}
