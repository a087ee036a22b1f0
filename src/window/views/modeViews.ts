/**
 * What the main area shows in each mode. The chat's view is there from the start, since whoever types at once must find the
 * view that takes the prompt; every other is loaded with its first use (`defineAsyncComponent`), so the window's first
 * script stays small. Modes with the same key share one instance: chat and audio do, each image mode has its own.
 */
import type { Component } from 'vue'
import type { ModeType } from '../../common/types/preset.ts'
import Chat from './chat/Chat.vue'

interface ModeView {
  component: Component
  key: string
  props?: Record<string, unknown>
}

const chat: ModeView = { component: Chat, key: 'chat' }

/**
 * A preset whose mode isn't here is left out of the catalogue, so this is also the list of what the window can do. Audio
 * shares the chat's instance, and joins with speech: its presets run no language model.
 */
export const modeViews: Partial<Record<ModeType, ModeView>> = { chat }
