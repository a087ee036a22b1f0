/** The game studio: what the user does with the game that an agent builds. */
import GameBar from '../components/games/GameBar.vue'
import english from '../i18n/games/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = { places: { transcriptTop: [GameBar] } }
