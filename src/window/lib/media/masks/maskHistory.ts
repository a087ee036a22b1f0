/** The strokes over a mask, to take them back. Of each only the pixels are kept that it has changed: a photo has many millions. */
import { computed, shallowRef } from 'vue'
import { around, type Area, type Mask } from './mask.ts'

/** Where runs of changed pixels begin and end, by turns. */
type Runs = number[]

export function createMaskHistory() {
  const strokes = shallowRef<Runs[]>([])
  /** The mask as the stroke found it that is being made. */
  let before: Uint8Array | undefined
  let touched: Area[] = []

  return {
    isEmpty: computed(() => strokes.value.length === 0),

    forget(): void {
      strokes.value = []
      before = undefined
    },
    begin({ pixels }: Mask): void {
      before = pixels.slice()
      touched = []
    },
    touch: (area: Area) => void touched.push(area),
    end(mask: Mask): void {
      const runs = before && touched.length > 0 ? changedRuns(mask, before, around(touched)) : []
      if (runs.length > 0) strokes.value = [...strokes.value, runs]
      before = undefined
    },
    undo({ pixels }: Mask): void {
      const runs = strokes.value.at(-1) ?? []
      strokes.value = strokes.value.slice(0, -1)
      for (let run = 0; run < runs.length; run += 2) {
        // All of a run was painted, or nothing of it.
        pixels.fill(1 - pixels[runs[run]!]!, runs[run], runs[run + 1])
      }
    },
    /** What was painted earlier and is read only now lies below all strokes, and stays when they are taken back. */
    paintBelow({ pixels }: Mask, earlier: Mask): void {
      for (const painted of [pixels, before]) if (painted) paintAll(painted, earlier)
      strokes.value = strokes.value.map((runs) => runsOutside(runs, earlier))
    },
  }
}

function paintAll(pixels: Uint8Array, other: Mask): void {
  for (let at = 0; at < pixels.length; at += 1) if (other.pixels[at] === 1) pixels[at] = 1
}

function changedRuns({ width, pixels }: Mask, before: Uint8Array, area: Area): Runs {
  const runs: Runs = []
  for (let row = area.top; row < area.bottom; row += 1) {
    addRuns(runs, row * width + area.left, row * width + area.right, (at) => pixels[at] !== before[at])
  }
  return runs
}

/** What of them the mask leaves free. */
function runsOutside(runs: Runs, { pixels }: Mask): Runs {
  const outside: Runs = []
  for (let run = 0; run < runs.length; run += 2) {
    addRuns(outside, runs[run]!, runs[run + 1]!, (at) => pixels[at] === 0)
  }
  return outside
}

function addRuns(runs: Runs, from: number, to: number, belongs: (at: number) => boolean): void {
  let isInRun = false
  for (let at = from; at < to; at += 1) {
    if (belongs(at) === isInRun) continue
    isInRun = !isInRun
    runs.push(at)
  }
  if (isInRun) runs.push(to)
}
