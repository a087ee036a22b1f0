/**
 * The window's one way to show a short, passing message: a box in the middle that goes by itself. There is no queue, a
 * new toast replaces the one on screen. It draws straight into the page, so it works before and after the views are
 * mounted.
 */
import { watch } from 'vue'
import { openDialogs } from '../lib/page/openDialogs.ts'
import { wantsStillness } from '../lib/page/stillness.ts'

type StyleMap = Record<string, string>

interface ToastSettings {
  /** Milliseconds until it hides by itself, otherwise as long as reading it takes; 0 keeps it. */
  duration?: number
}

interface ToastOptions {
  /** Where it is attached: a selector or an element. */
  mounted?: string | Element
  style?: { main?: StyleMap; content?: StyleMap }
  settings?: ToastSettings
  /** One button after the text; it hides the toast, then runs. */
  action?: { label: string; run: () => void }
}

interface ToastTransition {
  keyframes: Keyframe[]
  duration: number
  easing: string
}

const DURATION_MS = 4000
/** A sentence of a hundred letters takes five seconds to read. */
const READING_MS = 50
const TRANSITIONS: { show: ToastTransition; hide: ToastTransition } = {
  show: { keyframes: [{ opacity: 0 }, { opacity: 1 }], duration: 500, easing: 'ease' },
  hide: {
    keyframes: [{ opacity: 1 }, { opacity: 0, transform: 'translateY(150%)' }],
    duration: 400,
    easing: 'ease-in',
  },
}
const KINDS = {
  plain: { background: 'var(--toast-plain)', color: 'var(--toast-quiet)' },
  success: { background: 'var(--toast-success)', color: 'var(--plate-ink)' },
  error: { background: 'var(--toast-error)', color: 'var(--plate-ink)' },
  warning: { background: 'var(--toast-warning)', color: 'var(--plate-ink)' },
}

/** The toast on screen, also while it leaves. */
let current: {
  layer: HTMLElement
  leave: ToastTransition
  timer?: ReturnType<typeof setTimeout>
  stopWatching?: () => void
} | null = null

function animate(layer: HTMLElement, { keyframes, duration, easing }: ToastTransition): Promise<unknown> {
  return layer.animate(keyframes, { duration: wantsStillness() ? 0 : duration, easing, fill: 'forwards' }).finished
}

function hide(): void {
  if (!current) return
  const { layer, leave, timer, stopWatching } = current
  clearTimeout(timer)
  stopWatching?.()
  void animate(layer, leave).finally(() => layer.remove())
}

/** That all went well isn't worth covering what opens in the middle of the window. */
function hideBehindDialog(now: number, before: number): void {
  if (now > before) hide()
}

/** For a page that takes the place of the whole view. */
function makeRoom(): void {
  if (current?.stopWatching) hide()
}

function build(kind: keyof typeof KINDS, text: string, options: ToastOptions): HTMLElement {
  const layer = document.createElement('div')
  layer.className = 'zmbx-toast'
  layer.dataset.staysUsable = ''
  Object.assign(layer.style, options.style?.main)

  const box = document.createElement('div')
  box.className = 'zmbx-toast-box'
  box.role = kind === 'error' || kind === 'warning' ? 'alert' : 'status'
  Object.assign(box.style, KINDS[kind], options.style?.content)

  const line = document.createElement('span')
  line.textContent = text
  if (options.action) {
    const { label, run } = options.action
    const button = document.createElement('button')
    button.type = 'button'
    button.textContent = label
    button.addEventListener(
      'click',
      () => {
        hide()
        run()
      },
      { once: true },
    )
    line.append(button)
  }
  box.append(line)
  layer.append(box)
  return layer
}

function display(
  kind: keyof typeof KINDS,
  text: string,
  options: ToastOptions = {},
  transitions = TRANSITIONS,
): { hide: () => void } {
  clearTimeout(current?.timer)
  current?.stopWatching?.()
  current?.layer.remove()
  current = null

  const layer = build(kind, text, options)
  const target = options.mounted ?? 'body'
  const host = typeof target === 'string' ? document.querySelector(target) : target
  if (!host) throw new Error('options.mounted is undefine')
  host.append(layer)

  const duration = options.settings?.duration ?? Math.max(DURATION_MS, text.length * READING_MS)
  current = {
    layer,
    leave: transitions.hide,
    timer: duration > 0 ? setTimeout(hide, duration) : undefined,
    stopWatching: kind === 'success' ? watch(openDialogs, hideBehindDialog) : undefined,
  }
  void animate(layer, transitions.show)
  return { hide }
}

export const toast = {
  show: (text: string, options?: ToastOptions, transitions?: typeof TRANSITIONS) =>
    display('plain', text, options, transitions),
  success: (text: string, settings?: ToastSettings) => display('success', text, { settings }),
  error: (text: string, settings?: ToastSettings, action?: ToastOptions['action']) =>
    display('error', text, { settings, action }),
  warning: (text: string, settings?: ToastSettings, mounted?: string | Element) =>
    display('warning', text, { settings, mounted }),
  makeRoom,
}
