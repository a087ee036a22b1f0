/** The model library and the question before a download. */
import english from '../i18n/models/en-US.json'
import type { Part } from './part.ts'

export { english }
export const part: Part = {}
