/** What the guided tour of Shared Use says, and the help that a control shows on its first click there. */
import { HELP_TOGGLE_ID, HELP_TOPICS } from './topics.ts'

export interface TourStep {
  /** "#" and the id of the element. */
  id: string
  /**
   * Plain wording for the heading of the step; `descr` holds the text below it.
   */
  title: string
  descr: string
  align?: 'start' | 'center' | 'end'
}

export const TOUR_STEPS: TourStep[] = [
  {
    id: `#${HELP_TOGGLE_ID}`,
    title: 'Welcome to Dravix Zembrix!',
    descr:
      'Chat, and make pictures and videos, all on this computer. With the “?” button you can click any control to learn what it ' +
      'does, without changing anything. Press “Next” or the right arrow key to start.',
  },
  {
    id: '#mode-buttons',
    title: 'Pick your Mode',
    descr: 'These buttons choose what you make. A little dot means that the first click shows you some extra help.',
  },
  {
    id: '#prompt-input',
    title: 'Unified Prompt',
    descr: 'Everything starts here: write your prompt, add pictures or documents, and choose the mode.',
  },
  {
    id: '#send-button',
    title: 'Ready to start?',
    descr: 'This button sends your prompt. Choose a mode such as Chat, type a question and press it.',
    align: 'end',
  },
]

/**
 * Each entry must be a key of `HELP_TOPICS`. An unknown one would make the destructuring below
 * throw while the module loads, not when the control is clicked.
 */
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

/**
 * Built once at loading from the texts of help mode, so the two can't drift apart. "plus-icon"
 * becomes a step for "#plus-icon" with the title "Attach files"; `align` stays unset.
 */
export const TOUR_STEPS_ALTERNATIVE: TourStep[] = FIRST_CLICK_CONTROLS.map((id) => {
  const { title, body } = HELP_TOPICS[id]
  return { id: `#${id}`, title, descr: body }
})
