/**
 * Whatever the window doesn't need to open with, one line a subsystem. Its code and its texts come after the window has
 * opened, or with the first use of one of its modes. `modes` stands here, and not in the part, since the catalogue of presets
 * leaves out those that nothing can show.
 */
import type { ModeType } from '../../common/types/preset.ts'
import type { PartModule } from './part.ts'

export const parts = {
  settings: { load: () => import('./settings.ts'), modes: [] },
  history: { load: () => import('./history.ts'), modes: [] },
  models: { load: () => import('./models.ts'), modes: [] },
  setup: { load: () => import('./setup.ts'), modes: [] },
  media: { load: () => import('./media.ts'), modes: ['imageGen', 'imageEdit', 'video'] },
  agents: { load: () => import('./agents.ts'), modes: ['agent'] },
  channels: { load: () => import('./channels.ts'), modes: [] },
  speech: { load: () => import('./speech.ts'), modes: ['audio'] },
  tools: { load: () => import('./tools.ts'), modes: [] },
  games: { load: () => import('./games.ts'), modes: [] },
  sharedUse: { load: () => import('./sharedUse.ts'), modes: [] },
} satisfies Record<string, ListedPart>

export interface ListedPart {
  load(): Promise<PartModule>
  /** Those that it has a view for. */
  modes: ModeType[]
}

export type PartName = keyof typeof parts
/** Whatever the parts' English files hold. */
export type LaterKey = {
  [Name in PartName]: keyof Awaited<ReturnType<(typeof parts)[Name]['load']>>['english']
}[PartName]

export const partNames = Object.keys(parts) as PartName[]

/** A preset whose mode has no view is left out of the catalogue. */
export function hasView(mode: ModeType): boolean {
  return mode === 'chat' || partWithMode(mode) !== undefined
}

export function partWithMode(mode: ModeType): PartName | undefined {
  return partNames.find((name) => (parts[name] as ListedPart).modes.includes(mode))
}
