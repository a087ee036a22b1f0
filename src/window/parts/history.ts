/** The history panel. */
import english from '../i18n/history/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
