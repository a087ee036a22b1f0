/**
 * What the two halves of the bridge tell each other: the page's half here in the window, the other in the main process.
 * Each message is encoded on its own; several cross together, separated by line ends, which no encoded message holds.
 */
import type { CodedText } from '../../common/lib/codedTexts.ts'
import type { EnvVars } from '../../common/types/bridge.ts'

/** A display without its panels, and where it lies among the others. */
export interface DisplayArea {
  left: number
  top: number
  width: number
  height: number
}

export type FromPage =
  | [kind: 'invoke', id: number, channel: string, args: unknown[]]
  | [kind: 'send', channel: string, args: unknown[]]
  /** Asks where the file that the page holds under this id lies on disk. */
  | [kind: 'filePath', id: number]
  /** The page wanted to go there; it stays. */
  | [kind: 'leave', url: string, newWindow: boolean]
  /** The display that the window is on, at the start and at every change. */
  | [kind: 'workArea', area: DisplayArea]
  | [kind: 'frame', action: FrameAction]

/** What the user does with the frame that the page draws itself. Lengths are in pixels of the screen. */
export type FrameAction =
  | { kind: 'drag'; edges: FrameEdges; byX: number; byY: number }
  | { kind: 'drop' }
  | { kind: 'toggleMaximize' }

/** The edges that follow the pointer; none moves the whole window. */
export interface FrameEdges {
  left: boolean
  top: boolean
  right: boolean
  bottom: boolean
}

export type ToPage =
  | [kind: 'answer', id: number, value: unknown]
  | [kind: 'failure', id: number, text: string, coded: CodedText | undefined]
  /** To one of the first questions: the page has to ask it itself. */
  | [kind: 'noAnswer', id: number]
  | [kind: 'push', channel: string, payload: unknown]

/** What leaves the page may come in pieces: one that ends with a separator is followed by another. */
export const MESSAGE_SEPARATOR = '\n'

/** Where a long text is cut: never between the two halves of a character. */
export function pieceEnd(text: string, length: number): number {
  return text.length > length && /[\uD800-\uDBFF]/.test(text[length - 1]) ? length - 1 : length
}

export function isSameDisplay(one: DisplayArea, other: DisplayArea): boolean {
  return (['left', 'top', 'width', 'height'] as const).every((side) => one[side] === other[side])
}

export type FirstQuestion = readonly [channel: string, ...args: unknown[]]

/** What the shell puts before the page's script, under the name `pageSetup`. */
export interface PageSetup {
  /** Name of the function that carries messages out of the page. */
  binding: string
  /** Name of the event with which the shell fetches the page's half of the bridge. Nobody else knows it. */
  handover: string
  /** The only origin whose pages get the bridge. */
  origin: string
  envVars: EnvVars
  /** The page draws the window's frame. */
  frameless: boolean
  /** What the shell answers before the document asks: the first under number 1, and so on. */
  firstQuestions: readonly FirstQuestion[]
}
