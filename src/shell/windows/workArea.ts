/** The part of the screen that windows may cover. The main window's page knows it and tells every change. */
import type { Area } from '../page/messages.ts'

export interface WorkArea {
  report(area: Area): void
  /** Waits for the first report. */
  current(): Promise<Area>
  onChanged(listener: (area: Area) => void): void
}

export function createWorkArea(): WorkArea {
  const first = Promise.withResolvers<Area>()
  const listeners: ((area: Area) => void)[] = []
  let known: Area | undefined

  return {
    report(area) {
      const isNews = known !== undefined && (known.width !== area.width || known.height !== area.height)
      known = area
      first.resolve(area)
      if (isNews) for (const listener of listeners) listener(area)
    },
    current: async () => known ?? first.promise,
    onChanged: (listener) => void listeners.push(listener),
  }
}
