/**
 * On a guided station the first click on a control may show its help in place of what the control does. Which controls
 * have had theirs is forgotten with the page. The tour shows the help; it registers itself here. Part of the store.
 */
import { computed, ref, type Ref } from 'vue'
import type { DemoProfile } from '../../../common/types/sharedUse.ts'

const demoButtonIds = [
  'mode-button-chat',
  'mode-button-audio',
  'mode-button-imageGen',
  'mode-button-imageEdit',
  'mode-button-video',
  'camera-button',
  'microphone-button',
  'app-settings-button',
  'advanced-settings-button',
  'plus-icon',
] as const
export type DemoButtonId = (typeof demoButtonIds)[number] | 'mode-button-agent'

interface TourOverlayHandle {
  triggerFirstTimeHelp(buttonId: DemoButtonId): void
}

const FALLBACK_NOTIFICATION_DOT_BUTTONS: readonly string[] = [
  'mode-button-chat',
  'mode-button-imageGen',
  'mode-button-imageEdit',
  'camera-button',
  'microphone-button',
  'app-settings-button',
  'advanced-settings-button',
  'plus-icon',
] satisfies DemoButtonId[]
export const FALLBACK_ENABLED_MODES: readonly string[] = ['chat', 'agent', 'imageGen', 'imageEdit', 'video']

const MODE_BUTTON = 'mode-button-'

export function setUpFirstTimeHelp(profile: Readonly<Ref<DemoProfile | null>>, guidance: Readonly<Ref<boolean>>) {
  const notificationDotButtonIds = computed(
    () => profile.value?.notificationDotButtons ?? FALLBACK_NOTIFICATION_DOT_BUTTONS,
  )
  const visited = ref(new Set<string>())
  const tourOpen = ref(false)
  let overlay: TourOverlayHandle | undefined

  /** The button of a mode that this station doesn't offer has nothing to show. */
  function restart(): void {
    const modes: readonly string[] = profile.value?.enabledModes ?? FALLBACK_ENABLED_MODES
    visited.value = new Set(
      notificationDotButtonIds.value.filter(
        (id) => id.startsWith(MODE_BUTTON) && !modes.includes(id.slice(MODE_BUTTON.length)),
      ),
    )
  }

  /** True: the click was for the help alone. Without a tour to show it, clicks do what they always do. */
  function triggerFirstTimeHelp(id: DemoButtonId): boolean {
    if (!guidance.value || !overlay || visited.value.has(id)) return false
    visited.value.add(id)
    overlay.triggerFirstTimeHelp(id)
    return true
  }

  restart()
  return {
    restart,
    members: {
      notificationDotButtonIds,
      tourOpen,
      triggerFirstTimeHelp,
      isVisited: (id: string) => visited.value.has(id),
      registerTourOverlay: (handle: TourOverlayHandle) => {
        overlay = handle
      },
      setTourOpen: (open: boolean) => {
        tourOpen.value = open
      },
    },
  }
}
