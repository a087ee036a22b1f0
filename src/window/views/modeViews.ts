/**
 * What the main area shows in each mode. The chat's view is there from the start, since whoever types at once must find the
 * view that takes the prompt; every other comes with its part.
 */
import type { ModeType } from '../../common/types/preset.ts'
import { laterView } from '../parts/loadParts.ts'
import type { ModeView } from '../parts/part.ts'
import Chat from './chat/Chat.vue'

const chat: ModeView = { component: Chat, key: 'chat' }

export function viewOf(mode: ModeType): ModeView | undefined {
  return mode === 'chat' ? chat : laterView(mode)
}
