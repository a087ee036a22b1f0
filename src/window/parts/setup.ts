/** Set-up: its pages speak for themselves, so only their texts come with it. */
import english from '../i18n/setup/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
