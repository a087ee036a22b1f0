/** What floats out of a dialog lies above that dialog, wherever in the page it is attached. */
import { inject, provide } from 'vue'

const KEY = 'zmbx-float-layer'

/** The z-index for what opens from this component. */
export function useFloatLayer(): string {
  return inject(KEY, 'var(--layer-menu)')
}

export function provideFloatLayer(dialogLayer: string): void {
  provide(KEY, `calc(${dialogLayer} + 1)`)
}
