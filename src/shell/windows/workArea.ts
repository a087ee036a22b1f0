/** The part of the screen that windows may cover. The main window's page knows it and tells every change. */
import { isSameDisplay, type DisplayArea } from '../page/messages.ts'

type Size = Pick<DisplayArea, 'width' | 'height'>

export interface WorkArea {
  /** `readDisplays` tells all that there are now. */
  report(area: DisplayArea, readDisplays: () => Promise<DisplayArea[]>): Promise<void>
  /** Waits for the first report. */
  current(): Promise<Size>
  /** Not for a window that has only moved to another display. */
  onChanged(listener: (area: Size) => void): void
}

export function createWorkArea(): WorkArea {
  const first = Promise.withResolvers<Size>()
  const listeners: ((area: Size) => void)[] = []
  let known: DisplayArea | undefined

  return {
    async report(area, readDisplays) {
      const before = known
      known = area
      const { width, height } = area
      first.resolve({ width, height })
      if (!before || (before.width === width && before.height === height)) return
      // A browser that can't tell leaves the window where the user has put it.
      const displays = await readDisplays().catch(() => [before])
      if (displays.some((display) => isSameDisplay(display, before))) return
      for (const listener of listeners) listener({ width, height })
    },
    current: async () => known ?? first.promise,
    onChanged: (listener) => void listeners.push(listener),
  }
}
