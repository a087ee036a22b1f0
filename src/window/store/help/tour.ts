/** What the guided tour of Shared Use says, and the help that a control shows on its first click there. */
import type { MessageKey } from '../../lib/texts.ts'
import { HELP_TOGGLE_ID, HELP_TOPICS } from './topics.ts'

export interface TourStep {
  /** "#" and the id of the element. */
  id: string
  title: MessageKey
  descr: MessageKey
  align?: 'start' | 'center' | 'end'
}

export const TOUR_STEPS: TourStep[] = [
  { id: `#${HELP_TOGGLE_ID}`, title: 'HELP_TOUR_WELCOME_TITLE', descr: 'HELP_TOUR_WELCOME' },
  { id: '#mode-buttons', title: 'HELP_TOUR_MODES_TITLE', descr: 'HELP_TOUR_MODES' },
  { id: '#prompt-input', title: 'HELP_TOUR_PROMPT_TITLE', descr: 'HELP_TOUR_PROMPT' },
  { id: '#send-button', title: 'HELP_TOUR_SEND_TITLE', descr: 'HELP_TOUR_SEND', align: 'end' },
]

const FIRST_CLICK_CONTROLS = [
  'plus-icon',
  'app-settings-button',
  'advanced-settings-button',
  'mode-button-chat',
  'mode-button-imageGen',
  'mode-button-imageEdit',
  'mode-button-video',
  'camera-button',
  'microphone-button',
]

export const TOUR_STEPS_ALTERNATIVE: TourStep[] = FIRST_CLICK_CONTROLS.map((id) => {
  const { title, body } = HELP_TOPICS[id]
  return { id: `#${id}`, title, descr: body }
})
