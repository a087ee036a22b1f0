/** The panels of App Settings and Chat Settings. */
import english from '../i18n/settings/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
