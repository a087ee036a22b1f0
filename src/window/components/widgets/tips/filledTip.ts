/** Where the window's tip layer and the one `Tooltip` that fills it meet. */
import { shallowRef } from 'vue'

interface FilledTip {
  /** The `Tooltip`'s own element, around its trigger. */
  host: Element
  /** Takes the content. */
  place: HTMLElement
}

export const filledTip = shallowRef<FilledTip | null>(null)
