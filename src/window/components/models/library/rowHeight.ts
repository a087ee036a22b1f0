import type { ModelEntry } from '../../../store/models/library/rows.ts'

/** The line, the target, the air and the hairline of a row, as the tokens have them. */
const [LINE, TARGET, AIR, HAIR] = [16, 32, 16, 1]

/** Exactly what a row takes up: the table places rows that it doesn't draw. */
export function rowHeight({ name, requiredBy }: Pick<ModelEntry, 'name' | 'requiredBy'>): number {
  const lines = 1 + Number(name.includes('/')) + Number(requiredBy.length > 0)
  return Math.max(lines * LINE, TARGET) + AIR + HAIR
}
