/** The sea that all preset pictures show: a square with sky, clouds, water in perspective, and one thing to know it by. */

export interface Sea {
  /** From the top of the sky down to the horizon. */
  sky: [string, string, string]
  /** From the horizon to the near water. */
  water: [string, string, string]
  /** A light in the sky: where it stands, its colour and its reach. */
  glow?: { x: number; y: number; colour: string; radius: number }
  clouds: number
  seed: number
  /** SVG on top of the water, in a square of 512; the horizon lies at 248. */
  thing?: string
}

const SIZE = 512
const HORIZON = 248
const STRIPS = 8

export function drawSea({ sky, water, glow, clouds, seed, thing = '' }: Sea): string {
  const strips = Array.from({ length: STRIPS }, (_, index) => waterStrip(index, seed))
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${SIZE} ${SIZE}" width="${SIZE}" height="${SIZE}"><defs>
${gradient('sky', sky)}${gradient('water', water)}
<linearGradient id="fade" x2="0" y2="1"><stop stop-color="#fff"/><stop offset=".6" stop-color="#fff" stop-opacity=".6"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></linearGradient>
<mask id="air"><path fill="url(#fade)" d="M0 0h${SIZE}v${HORIZON}H0z"/></mask>
<radialGradient id="glow"><stop stop-color="${glow?.colour ?? '#fff'}"/><stop offset=".25" stop-color="${glow?.colour ?? '#fff'}" stop-opacity=".5"/><stop offset="1" stop-color="${glow?.colour ?? '#fff'}" stop-opacity="0"/></radialGradient>
<linearGradient id="haze" x2="0" y2="1"><stop stop-color="${sky[2]}" stop-opacity="0"/><stop offset=".5" stop-color="${sky[2]}" stop-opacity=".9"/><stop offset="1" stop-color="${sky[2]}" stop-opacity="0"/></linearGradient>
${noise('dark', '.0036 .014', seed + 4, '0 0 0 0 .16 0 0 0 0 .22 0 0 0 0 .27 2.4 0 0 0 -1.1')}
${noise('light', '.0044 .017', seed, '0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 2.6 0 0 0 -1.05')}
${noise('grain', '.9', seed, '0 0 0 0 .5 0 0 0 0 .5 0 0 0 0 .5 .9 0 0 0 -.28')}
${strips.map((strip) => strip.defs).join('')}</defs>
<path fill="url(#sky)" d="M0 0h${SIZE}v${HORIZON + 2}H0z"/>
${glow ? `<circle cx="${glow.x}" cy="${glow.y}" r="${glow.radius}" fill="url(#glow)"/>` : ''}
<g mask="url(#air)" opacity="${clouds}"><path filter="url(#dark)" opacity=".8" d="M0 0h${SIZE}v${HORIZON}H0z"/><path filter="url(#light)" d="M0 0h${SIZE}v${HORIZON}H0z"/></g>
<path fill="url(#water)" d="M0 ${HORIZON}h${SIZE}v${SIZE - HORIZON}H0z"/>
${strips.map((strip) => strip.drawing).join('')}
<path fill="url(#haze)" d="M0 ${HORIZON - 60}h${SIZE}v120H0z"/>
${thing}
<path d="M0 0h${SIZE}v${SIZE}H0z" filter="url(#grain)" opacity=".2" style="mix-blend-mode:overlay"/></svg>`
}

/** What a light or a bright thing throws onto the water below it. */
export function reflection(x: number, y: number, width: number, height: number, colour: string): string {
  const rows = Math.round(height / 7)
  return Array.from({ length: rows }, (_, row) => {
    const near = row / rows
    const sway = Math.sin(row * 2.3) * 5 * near
    const reach = (width / 2) * (0.75 + 0.35 * Math.sin(row * 1.7)) * (1 - near * 0.5)
    const opacity = (0.5 * (1 - near)).toFixed(2)
    return `<ellipse cx="${(x + sway).toFixed(1)}" cy="${y + row * 7}" rx="${reach.toFixed(1)}" ry="1.9" fill="${colour}" opacity="${opacity}"/>`
  }).join('')
}

function gradient(id: string, [top, middle, bottom]: [string, string, string]): string {
  return `<linearGradient id="${id}" x2="0" y2="1"><stop stop-color="${top}"/><stop offset=".45" stop-color="${middle}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>`
}

function noise(id: string, frequency: string, seed: number, matrix: string): string {
  return `<filter id="${id}" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB"><feTurbulence type="fractalNoise" baseFrequency="${frequency}" numOctaves="5" seed="${seed}"/><feColorMatrix values="${matrix}"/></filter>`
}

/** Waves grow towards the viewer, so each strip has a noise of its own that runs out into the next. */
function waterStrip(index: number, seed: number) {
  const depth = SIZE - HORIZON
  const top = HORIZON + depth * (index / STRIPS) ** 1.8
  const height = index === STRIPS - 1 ? SIZE - top : (depth * ((index + 2) / STRIPS) ** 1.8 - (top - HORIZON)) * 1.1
  const frequency = 0.09 / (1 + index * 2.4)
  const box = `M0 ${top.toFixed(1)}h${SIZE}v${height.toFixed(1)}H0z`
  const end = index === STRIPS - 1 ? 1 : 0
  return {
    defs: `<filter id="f${index}" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB"><feTurbulence type="fractalNoise" baseFrequency="${frequency.toFixed(4)} ${(frequency * 4.8).toFixed(4)}" numOctaves="4" seed="${seed + index * 3}"/><feColorMatrix values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 0 0 0 0"/><feDiffuseLighting surfaceScale="${(2.2 + index * 1.6).toFixed(1)}" lighting-color="#fff"><feDistantLight azimuth="265" elevation="36"/></feDiffuseLighting></filter>
<linearGradient id="m${index}" x2="0" y2="1"><stop stop-color="#fff" stop-opacity="0"/><stop offset=".4" stop-color="#fff"/><stop offset=".8" stop-color="#fff"/><stop offset="1" stop-color="#fff" stop-opacity="${end}"/></linearGradient><mask id="k${index}"><path fill="url(#m${index})" d="${box}"/></mask>`,
    drawing: `<g mask="url(#k${index})" style="mix-blend-mode:overlay" opacity="${(0.4 + index * 0.06).toFixed(2)}"><path filter="url(#f${index})" d="${box}"/></g>`,
  }
}
