import english from '../i18n/tools/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
