/** What the browsers have and the compiler's library doesn't know yet. */
interface NavigateEvent extends Event {
  readonly destination: { readonly url: string; readonly sameDocument: boolean }
  readonly downloadRequest: string | null
}

declare const navigation: { addEventListener(name: 'navigate', listener: (event: NavigateEvent) => void): void }

/** Fires when the screen's size or work area changes. */
interface Screen extends EventTarget {
  readonly availLeft: number
  readonly availTop: number
}
