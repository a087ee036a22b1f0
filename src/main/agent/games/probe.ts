/**
 * What a play-test says to a model. The page itself tells whether it runs; that is quicker than having a picture judged, and
 * surer. The last line names the one thing to mend next.
 */
import { z } from 'zod'
import { PROBE_PATH } from './probeScript.ts'

/** A canvas counts as blank when a smaller share of its pixels is drawn. */
const MIN_INK = 0.0002
const INPUT = /^(key|pointer|mouse|touch|click)/
const NO_PROBE =
  'No play-test probe on this page. Open it through the workspace preview server (pass just the file name, e.g. "index.html") rather than an outside URL, then probe again.'

const shareSchema = z.number().nullish()
export const probeReportSchema = z.object({
  installed: z.boolean(),
  frames: z.number().default(0),
  seconds: z.number().default(0),
  canvas: z.object({ count: z.number(), width: z.number(), height: z.number(), ink: shareSchema }).nullish(),
  listeners: z.array(z.string()).default([]),
  keys: z.array(z.object({ key: z.string(), delta: shareSchema })).default([]),
  game: z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.null()])).nullish(),
  errors: z.array(z.string()).default([]),
  errorCount: z.number().default(0),
})
export type ProbeReport = z.output<typeof probeReportSchema>

/** Puts the probe before the page's own scripts. A page that has it stays as it is. */
export function injectProbe(page: string): string {
  if (page.includes(PROBE_PATH)) return page
  const tag = `<script src="${PROBE_PATH}"></script>`
  const opening = /<head(?=[\s/>])[^>]*>/i.exec(page) ?? /<html(?=[\s/>])[^>]*>/i.exec(page)
  if (!opening) return `${tag}\n${page}`
  const at = opening.index + opening[0].length
  return `${page.slice(0, at)}\n${tag}${page.slice(at)}`
}

export function formatProbeReport(report: ProbeReport): string {
  if (!report.installed) return NO_PROBE
  const { errors, errorCount, canvas, keys, game } = report
  const inputs = report.listeners.filter((type) => INPUT.test(type))
  return [
    errorCount > 0 ? [`Errors: ${errorCount}`, ...errors.map((error) => `  ${error}`)].join('\n') : 'Errors: none',
    `Animation: ${animationOf(report)}`,
    `Canvas: ${canvas ? canvasOf(canvas) : 'none on the page'}`,
    `Input listeners: ${inputs.join(', ') || 'none — the page cannot be played'}`,
    ...keys.map(
      ({ key, delta }) =>
        `Pressed ${key === ' ' ? 'Space' : key}: ${typeof delta === 'number' ? `${percent(delta)} of pixels changed` : 'could not compare pixels'}`,
    ),
    `Game hook: ${
      game
        ? Object.entries(game)
            .map(([name, value]) => `${name}=${value}`)
            .join(' ')
        : 'window.__game is not defined (state checks unavailable)'
    }`,
    `Verdict: ${verdictOf(report)}`,
  ].join('\n')
}

/** An error explains a loop that stands still, and that a blank canvas. */
function verdictOf({ errorCount, frames, canvas, listeners }: ProbeReport): string {
  if (errorCount > 0) return 'the page is throwing. Fix the errors above before anything else.'
  if (frames === 0) return 'nothing is animating. Check that the loop starts and calls requestAnimationFrame again.'
  if (typeof canvas?.ink === 'number' && canvas.ink < MIN_INK) {
    return 'the canvas is effectively blank. Check that draw() runs and uses canvas.width/height.'
  }
  if (!listeners.some((type) => type.startsWith('key'))) {
    return 'nothing listens for the keyboard. Add key handling before calling the game playable.'
  }
  return 'running, drawing and listening for input.'
}

function animationOf({ frames, seconds: measured }: ProbeReport): string {
  const seconds = measured || 1
  if (frames === 0) return `no frames in ${seconds}s — nothing is calling requestAnimationFrame`
  return `${frames} frames in ${seconds}s (~${Math.round(frames / seconds)} fps)`
}

function canvasOf({ count, width, height, ink }: NonNullable<ProbeReport['canvas']>): string {
  const others = count > 1 ? ` (${count} on the page)` : ''
  const drawn = typeof ink === 'number' ? `${percent(ink)} of pixels drawn on` : 'pixels unreadable (WebGL?)'
  return `${width}x${height}${others}, ${drawn}`
}

function percent(share: number): string {
  return `${(share * 100).toFixed(1)}%`
}
