/**
 * Draws the sky that lights 3D models and stands behind their still pictures: `node scripts/run.mjs pictures/panorama`. All
 * around once from left to right, from the zenith down to the ground.
 */
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import sharp from 'sharp'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'

const [width, height] = [1024, 512]
const horizon = height / 2

/** The noise starts anew where it ends, so that the two edges meet. */
const sky = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><defs>
<linearGradient id="air" x2="0" y2="1"><stop stop-color="#5f86a0"/><stop offset=".7" stop-color="#b4c8cf"/><stop offset="1" stop-color="#eceadd"/></linearGradient>
<linearGradient id="ground" x2="0" y2="1"><stop stop-color="#c9c7bb"/><stop offset=".25" stop-color="#8f9490"/><stop offset="1" stop-color="#5b6467"/></linearGradient>
<linearGradient id="fade" x2="0" y2="1"><stop stop-color="#fff" stop-opacity=".5"/><stop offset=".8" stop-color="#fff"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></linearGradient>
<mask id="high"><path fill="url(#fade)" d="M0 0h${width}v${horizon}H0z"/></mask>
<radialGradient id="sun"><stop stop-color="#fffdf2"/><stop offset=".2" stop-color="#fff3d0" stop-opacity=".9"/><stop offset="1" stop-color="#fff3d0" stop-opacity="0"/></radialGradient>
<filter id="clouds" x="0" y="0" width="1" height="1" color-interpolation-filters="sRGB"><feTurbulence type="fractalNoise" baseFrequency=".008 .02" numOctaves="4" seed="11" stitchTiles="stitch"/><feColorMatrix values="0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 2.600 0 0 0 -1.1"/></filter></defs>
<path fill="url(#air)" d="M0 0h${width}v${horizon}H0z"/><circle cx="700" cy="110" r="170" fill="url(#sun)"/>
<g mask="url(#high)"><path filter="url(#clouds)" opacity=".8" d="M0 0h${width}v${horizon}H0z"/></g>
<path fill="url(#ground)" d="M0 ${horizon}h${width}v${horizon}H0z"/></svg>`

const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
const page = await browser.newPage({ viewport: { width, height } })
await page.setContent(`<style>body{margin:0}svg{display:block}</style>${sky}`)
const drawn = await page.screenshot()
// The viewer takes a JPEG for one with a wider range of light, and complains.
await sharp(drawn)
  .webp({ quality: 80 })
  .toFile(join(import.meta.dirname, '..', '..', 'src', 'window', 'assets', 'media', 'sky.webp'))
await browser.close()
