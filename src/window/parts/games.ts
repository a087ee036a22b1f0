import english from '../i18n/games/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
