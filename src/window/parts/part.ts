/** What a subsystem hangs into the window. Its file beside this one exports `part`, and its English texts as `english`. */
import type { Component } from 'vue'
import type { ModeType } from '../../common/types/preset.ts'
import type { LaterStores } from './laterStores.ts'

export interface Part {
  /**
   * Runs once, when the window is open, all of its stores have their data, and the part's texts are there. Returns what the
   * rest of the window asks of the part's stores.
   */
  start?(): Partial<LaterStores> | void | Promise<Partial<LaterStores> | void>
  /** What the main area shows in each of the part's modes. */
  views?: Partial<Record<ModeType, ModeView>>
  /** What the panel on the right holds in a mode. */
  settings?: Partial<Record<ModeType, Component>>
  /** Pages of set-up that a row of its main page leads to; they take no inputs and emit `back` and `done`. */
  setupPages?: Partial<Record<SetupPage, Component>>
  /** By the name of the tool; takes the call as `part`. */
  toolCards?: Record<string, Component>
  /** Drawn where the shell has `<PartsIn place="…">`, with the attributes that stand there. */
  places?: Partial<Record<Place, Component[]>>
}

export type SetupPage = 'homeAgent' | 'sharedUse'

export interface ModeView {
  component: Component
  /** Modes with the same key share one instance. */
  key: string
  props?: Record<string, unknown>
}

export type Place =
  /** Over everything, always mounted: dialogs that show themselves. */
  | 'overlays'
  /** The title bar, after the button of the model library. */
  | 'titleBar'
  /** Above the prompt's field. */
  | 'promptNotes'
  /** Above an agent's transcript, which scrolls below it. */
  | 'transcriptTop'
  /** In the row above the field, at its end. */
  | 'promptStatus'
  /** The field's upper edge: how full the context is. */
  | 'promptEdge'
  /** In the prompt's field, before the settings. */
  | 'promptTools'
  /** In the place of the prompt's text, where a recording is the prompt; takes `busy` and `disabled`. */
  | 'recording'
  /** Below an answer, after "Copy"; takes the `message` and whether its thread is `processing`. */
  | 'answerActions'
  /** Beside what a chat's turn is doing; takes that as `activity`. */
  | 'activityLine'
  /** Sections of App Settings and of Chat Settings. */
  | 'appSettings'
  | 'chatSettings'

export interface PartModule {
  part: Part
  english: Record<string, string>
}
