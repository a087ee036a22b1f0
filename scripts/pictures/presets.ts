/**
 * Draws the pictures of the shipped presets: `node scripts/run.mjs pictures/presets`. They are seen at 112 pixels and at 20,
 * so each has one large thing in front of the sea. A new preset gets an entry here.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { drawSea, reflection, type Sea } from './sea.ts'

/**
 * Without a seed, so that each picture has to bring its own. The third sky colour is also that of
 * the haze over the horizon, so it should go well with the first water colour.
 */
const dawn: Omit<Sea, 'seed'> = {
  sky: ['#6f93a3', '#b9cbc9', '#f2e3bd'],
  water: ['#dccfae', '#5f8490', '#17313c'],
  clouds: 0.55,
}
const noon: Omit<Sea, 'seed'> = {
  sky: ['#3f7f93', '#86b5bb', '#dbe3d6'],
  water: ['#a9cbc8', '#4d8a94', '#0f3a47'],
  clouds: 0.5,
}
const dusk: Omit<Sea, 'seed'> = {
  sky: ['#4d5f75', '#c08f80', '#f1c294'],
  water: ['#dcb194', '#7d7480', '#2b2c3c'],
  clouds: 0.6,
}
/**
 * The clouds are mostly white noise, and `clouds` is their opacity: 0.3 keeps this sky dark, where
 * the other palettes take 0.5 to 0.6.
 */
const night: Omit<Sea, 'seed'> = {
  sky: ['#0d1b24', '#1f3a47', '#4c6a73'],
  water: ['#4a6870', '#1c3742', '#071319'],
  clouds: 0.3,
}
const grey: Omit<Sea, 'seed'> = {
  sky: ['#5d7380', '#8fa2aa', '#c7cfcd'],
  water: ['#b5c0c0', '#6f868f', '#1d2f38'],
  clouds: 0.6,
}

/**
 * For hulls, masts and outlines, so that they stand out from every palette in the same tone.
 */
const dark = '#1c2c34'
/**
 * The yellow of the main thing in many of the pictures, and of its reflection. A change here
 * reaches all of them.
 */
const signal = '#f3bd24'

/** A boat of 100 by 130 that stands on y = 0. */
const boat = (sail: string) =>
  `<path fill="${sail}" d="M3-128C28-86 44-46 48-16L3-12z"/><path fill="${sail}" opacity=".8" d="M-3-114C-12-76-26-40-38-16L-3-12z"/><path stroke="${dark}" stroke-width="3" d="M0-132V-4"/><path fill="${dark}" d="M-46-8C-24-4 30-4 58-11C53 2 46 8 36 10H-30C-39 8-44 2-46-8z"/>`
/**
 * Scales around the drawing's own origin and then moves it, so (x, y) is where a boat meets the
 * water. At (256, 384) and scale 2.1 the mast, 132 high, ends at 384 − 277 = 107. Line widths grow
 * along.
 */
const at = (x: number, y: number, scale: number, drawing: string) =>
  `<g transform="translate(${x} ${y}) scale(${scale})">${drawing}</g>`

/**
 * The gradient is laid out in the units of the picture, so both beams fade from the one lamp at
 * (262, 128). It is clear at 300, before the beams end at about 320, and their far edges don't
 * show. Ids in a drawing share the document with those of `drawSea`, so `sky`, `water`, `glow`,
 * `dark` and the like are taken.
 */
const lighthouse = `<path fill="url(#beam)" d="M262 128L-60 40V196z"/><path fill="url(#beam)" d="M262 128L580 56V204z"/>
<defs><radialGradient id="beam" gradientUnits="userSpaceOnUse" cx="262" cy="128" r="300"><stop stop-color="#ffe9a8" stop-opacity=".9"/><stop offset="1" stop-color="#ffe9a8" stop-opacity="0"/></radialGradient></defs>
<path fill="#0b151b" d="M120 352C160 318 206 306 262 304S374 322 410 352C360 366 170 366 120 352z"/>
<path fill="#e9e4d6" d="M236 160H288L302 312H222z"/><path fill="#b4483a" d="M232.500 198H291.500L295 236H229zM226 274H298L302 312H222z"/>
<path fill="#0b151b" d="M226 150H298V162H226zM238 108H286V112H238zM242 96Q262 78 282 96V108H242z"/><path fill="#fff3c4" d="M243 112H281V150H243z"/><path stroke="#0b151b" stroke-width="3" d="M262 112V150M243 131H281"/>${reflection(262, 366, 90, 120, '#ffe9a8')}`

/**
 * The sand comes first and covers the water down to the lower edge. Shadow, legs and tail follow
 * before the body, which hides where they join.
 */
const dodo = `<path fill="#d8c08c" d="M0 404C120 380 330 372 512 396V512H0z"/><path fill="#b99e6b" opacity=".6" d="M0 452C160 430 340 436 512 452V512H0z"/><ellipse cx="262" cy="428" rx="120" ry="12" fill="#5f4d33" opacity=".45"/>
<path fill="none" stroke="#c98a3a" stroke-width="13" stroke-linecap="round" d="M236 360V420M236 420H210M284 362V422M284 422H258"/>
<path fill="#f2efe6" d="M372 214C420 190 440 222 420 244C446 246 444 280 412 280C420 304 384 306 370 286z"/>
<path fill="#56707c" d="M160 128C196 92 246 112 250 158C254 198 300 196 346 216C404 242 400 330 340 362C286 390 206 380 176 330C150 286 186 250 184 214C182 190 150 176 160 128z"/>
<path fill="#7d97a2" d="M262 246C310 232 364 262 352 306C318 330 262 316 246 284C242 266 248 252 262 246z"/>
<path fill="${signal}" d="M166 122C126 120 92 142 78 176C72 196 92 204 100 188C112 176 142 178 164 168z"/><path fill="#a5691f" d="M78 176C72 196 92 204 100 188C96 180 90 176 78 176z"/><circle cx="196" cy="138" r="10" fill="#fff"/><circle cx="194" cy="138" r="5.500" fill="#14212a"/>`

/**
 * Painted from back to front: the hull's front faces come last, over the foot of the sail and the
 * inner sides. The reflection starts at 402, below the keel at 392.
 */
const paperBoat = `<ellipse cx="256" cy="390" rx="170" ry="12" fill="#0f3a47" opacity=".5"/>
<path fill="#e6e2d4" d="M256 150L352 330H160z"/><path fill="#fbf9f0" d="M256 150L256 330H160z"/><path fill="#c9c4b2" d="M82 286L214 330L256 392H160z"/><path fill="#fffdf4" d="M430 286L298 330L256 392H352z"/><path fill="#f1eee1" d="M82 286L256 336L430 286L352 392H160z"/><path fill="#d7d2c0" d="M256 336L430 286L352 392H256z"/>${reflection(256, 402, 240, 90, '#f4f1e6')}`

/**
 * The lamp's gradient is measured by the circle that it fills, so a single one serves both
 * windows. Each window has a reflection at its own x, 209 and 303.
 */
const house = `<path fill="#071016" d="M0 330C90 292 220 286 330 300C420 312 470 318 512 306V400C330 420 150 414 0 392z"/>
<path fill="#14232b" d="M160 196H352V318H160z"/><path fill="#22343d" d="M256 116L376 204H136z"/><path fill="#22343d" d="M306 118H332V160H306z"/>
<path fill="#ffd77a" d="M184 226H234V274H184zM278 226H328V274H278z"/><path stroke="#14232b" stroke-width="5" d="M209 226V274M184 250H234M303 226V274M278 250H328"/>
<circle cx="209" cy="250" r="80" fill="url(#lamp)"/><circle cx="303" cy="250" r="80" fill="url(#lamp)"/><defs><radialGradient id="lamp"><stop stop-color="#ffd77a" stop-opacity=".55"/><stop offset="1" stop-color="#ffd77a" stop-opacity="0"/></radialGradient></defs>${reflection(209, 416, 60, 90, '#ffd77a')}${reflection(303, 416, 60, 90, '#ffd77a')}`

/**
 * The reflection is painted first, because it starts at 414 and the float reaches down to 418: the
 * float covers the row where they meet.
 */
const bell = `${reflection(256, 414, 200, 90, signal)}<ellipse cx="256" cy="396" rx="128" ry="22" fill="#14262e"/><path fill="${signal}" d="M142 356H370L352 398H160z"/><path fill="#c28d10" d="M256 356H370L352 398H256z"/>
<path fill="none" stroke="#14262e" stroke-width="11" d="M182 356L228 128H284L330 356M196 290H316"/><path fill="#e0a916" d="M214 262C226 254 222 202 240 188H272C290 202 286 254 298 262z"/><circle cx="256" cy="270" r="11" fill="#14262e"/><path fill="#14262e" d="M220 116H292V132H220z"/>
<path fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round" opacity=".85" d="M352 176C372 204 372 244 352 272M390 148C424 190 424 258 390 300M160 176C140 204 140 244 160 272M122 148C88 190 88 258 122 300"/>`

/**
 * Sand hides the water here, too, so there is no reflection but a flat shadow. The base is painted
 * after the ribs and covers their lower ends.
 */
const shell = `<path fill="#dcc697" d="M0 350C140 322 350 322 512 346V512H0z"/><path fill="#bfa472" opacity=".55" d="M0 430C180 404 350 412 512 432V512H0z"/><ellipse cx="262" cy="424" rx="150" ry="16" fill="#5f4d33" opacity=".4"/>
<path fill="#f4dcc8" d="M256 420C236 420 220 412 214 398C128 366 92 280 126 208C150 160 204 138 256 138S362 160 386 208C420 280 384 366 298 398C292 412 276 420 256 420z"/>
<path fill="none" stroke="#c9876f" stroke-width="9" stroke-linecap="round" d="M256 394V156M244 392C214 320 202 240 210 164M268 392C298 320 310 240 302 164M234 390C180 330 152 262 160 196M278 390C332 330 360 262 352 196M226 386C160 346 122 296 124 246M286 386C352 346 390 296 388 246"/><path fill="#e7b9a0" d="M214 398H298C292 414 276 422 256 422S220 414 214 398z"/>`

/**
 * One boat at three moments, the latest in front and opaque: x goes 128, 250, 372, y goes 352,
 * 362, 372 and the scale 1.15, 1.4, 1.65. It is a picture of its own and the inside of the film
 * strip.
 */
const waves = [0, 1, 2]
  .map(
    (step) =>
      `<g opacity="${[0.25, 0.5, 1][step]}">${at(128 + step * 122, 352 + step * 10, 1.15 + step * 0.25, boat('#f4f1e6'))}</g>`,
  )
  .join('')
/**
 * Both boats stand at the same place and scale, so they meet without a step at x = 256. The
 * evening colours lie over the right half of the sea and the grey boat; the yellow boat comes
 * after them and keeps its own colour.
 */
const halves = `<defs><clipPath id="right"><path d="M256 0H512V512H256z"/></clipPath><linearGradient id="evening" x2="0" y2="1"><stop stop-color="#c8503c"/><stop offset=".5" stop-color="#ffb45e"/><stop offset="1" stop-color="#5c3a6e"/></linearGradient></defs>
${at(256, 384, 2.1, boat('#8f9ba0'))}<path fill="url(#evening)" opacity=".85" style="mix-blend-mode:overlay" d="M256 0H512V512H256z"/><path fill="url(#evening)" opacity=".3" d="M256 0H512V512H256z"/>
<g clip-path="url(#right)">${at(256, 384, 2.1, boat(signal))}</g><path stroke="#fff" stroke-width="5" d="M256 0V512"/>`

/**
 * The reflection grows with the boat, its start 12 below the waterline doesn't. At scale 2.5 and y
 * = 392 it is 145 wide and 110 high, which makes 16 rows from 404 on. The hull reaches down to 417
 * and is painted later, so it hides the first two.
 */
const yellowBoat = (x: number, y: number, scale: number) =>
  reflection(x, y + 12, 58 * scale, 44 * scale, signal) + at(x, y, scale, boat(signal))
/**
 * One group turns the shadow, the sheet, the boat and the dark shapes below together. Those shapes
 * are paths and not text, so the result doesn't depend on the fonts of the machine.
 */
const poster = `<g transform="rotate(-2 256 250)"><path fill="#0b151b" opacity=".35" d="M142 92H386V424H142z"/><path fill="#f6f1e2" d="M134 84H378V416H134z"/><path fill="#4d8a94" d="M150 100H362V300H150z"/><path fill="#1f4a57" d="M150 244H362V300H150z"/>${at(256, 262, 1, boat(signal))}
<path fill="${dark}" d="M150 322H186V374H176V332H160V374H150zM200 322H236V374H200zM210 332V364H226V332zM250 322H286V332H260V343H280V353H260V374H250zM300 322H336V332H323V374H313V332H300zM150 388H362V394H150z"/></g>`
/**
 * The pen lines trace the left half of the very boat that the right half shows: the mast starts at
 * 108 in both, and the sail's corner lies near (174, 350). Whoever moves or scales the boat has to
 * redraw the lines.
 */
const drawing = `<path fill="#f4f0e4" d="M0 0H256V512H0z"/><g fill="none" stroke="#39444a" stroke-width="3" stroke-linecap="round"><path d="M18 250C80 244 160 256 244 248M30 300C70 292 90 306 130 298M150 340C180 332 210 346 240 338M24 396C60 388 90 402 128 394M150 430C180 424 210 436 244 428"/><path d="M256 108C214 196 184 284 172 350L250 356M250 104V372M158 368C204 378 230 376 256 374M158 368C168 394 180 402 196 404H256"/></g>
<defs><clipPath id="photo"><path d="M256 0H512V512H256z"/></clipPath></defs><g clip-path="url(#photo)">${yellowBoat(256, 384, 2.1)}</g><path stroke="#fff" stroke-width="5" d="M256 0V512"/>`
/**
 * The red is translucent, so the sails stay visible under the marked area. The ring sits on its
 * edge, at the end of the stroke.
 */
const painted = `${yellowBoat(256, 384, 2.1)}<path fill="#f00" opacity=".42" d="M262 84C222 150 176 280 166 366C180 418 330 424 356 372C386 320 320 120 262 84z"/><circle cx="356" cy="372" r="34" fill="none" stroke="#fff" stroke-width="6"/>`
/**
 * A pale sheet with lines every 64 units covers the sea, so the frame brings a sky and water of
 * its own, with the horizon at 262. Its clip cuts the reflection, whose last row would lie at 413,
 * below the frame's edge at 400. The handle is centred on the corner (366, 400).
 */
const larger = `<defs><clipPath id="frame"><path d="M146 156H366V400H146z"/></clipPath></defs><path fill="#f5f5f5" opacity=".62" d="M0 0H512V512H0z"/><path stroke="#9ca3af" stroke-width="3" opacity=".7" d="M64 0V512M128 0V512M192 0V512M256 0V512M320 0V512M384 0V512M448 0V512M0 64H512M0 128H512M0 192H512M0 256H512M0 320H512M0 384H512M0 448H512"/>
<path fill="#4d8a94" d="M146 156H366V400H146z"/><path fill="#b9d0d0" d="M146 156H366V262H146z"/><g clip-path="url(#frame)">${yellowBoat(256, 352, 1.25)}</g><path fill="none" stroke="${signal}" stroke-width="7" d="M146 156H366V400H146z"/><path fill="#fff" stroke="${dark}" stroke-width="4" d="M354 388h24v24h-24z"/>`
/**
 * The small boat is built in steps of 14 units, 7 pixels of the finished picture, so that they
 * still show as blocks. The large boat stands at x = 310 to leave room for the card.
 */
const enlarged = `${yellowBoat(310, 392, 2.5)}<path fill="#fff" d="M30 300H190V460H30z"/><path fill="#6f868f" d="M40 310H180V450H40z"/><path fill="${signal}" d="M110 330H124V344H138V372H152V400H110zM96 358H110V400H82V386H96z"/><path fill="${dark}" d="M68 400H166V414H152V428H82V414H68z"/>`
/**
 * The bars leave 74 to 438 free, and the boats fit between them: the largest reaches from 154 to
 * 389. Six holes at intervals of 84 end at 486, within the 512.
 */
const film = `${waves}<path fill="#0b1216" d="M0 0H512V74H0zM0 438H512V512H0z"/><path fill="#e8e4d8" d="${[0, 1, 2, 3, 4, 5].map((hole) => `M${20 + hole * 84} 22h46v30h-46zM${20 + hole * 84} 460h46v30h-46z`).join('')}"/>`
/**
 * Flat faces in lighter and darker tones make the body look solid. Neighbours repeat the points of
 * their common edge, such as (262, 84) and (300, 240), so a corner has to be moved in every face
 * that has it.
 */
const solid = `${reflection(256, 412, 220, 80, signal)}<g stroke="${dark}" stroke-width="4" stroke-linejoin="round"><path fill="#f7cf4e" d="M262 84L300 240L262 340z"/><path fill="${signal}" d="M300 240L372 352L262 340z"/><path fill="#c28d10" d="M262 84L300 240L372 352z"/><path fill="#e6b62a" d="M244 120L244 340L164 346z"/><path fill="#a5751a" d="M244 120L204 236L164 346z"/><path fill="#33505c" d="M130 364L262 356L240 418L176 412z"/><path fill="#1c343e" d="M262 356L400 362L340 416L240 418z"/><path fill="#4a6b78" d="M130 364L262 356L400 362L262 376z"/></g>`

/**
 * The key is the file's path below `modes`, without its ending. The seed settles clouds and waves,
 * so equal palettes with equal seeds give the same sea, as the two pictures with `grey` and 17 do.
 * Without a `thing`, the sea stays empty.
 */
const pictures: Record<string, Sea> = {
  'base/presets/assistant': { ...dawn, seed: 8, glow: { x: 300, y: 190, colour: '#fff4cf', radius: 210 } },
  'base/presets/agent': { ...night, seed: 5, thing: lighthouse },
  'base/presets/dodo-rurid': { ...noon, seed: 29, thing: dodo },
  'base/presets/rudiv-uzovo': { ...noon, seed: 14, thing: paperBoat },
  'base/presets/home-agent': { ...night, seed: 21, thing: house },
  'base/presets/text-to-speech': { ...grey, seed: 3, thing: bell },
  'base/presets/speech-to-text': { ...noon, seed: 41, thing: shell },
  'base/presets/draft-image': {
    ...grey,
    seed: 17,
    thing: reflection(256, 396, 120, 90, signal) + at(256, 384, 2.1, boat(signal)),
  },
  'base/presets/edit-by-prompt': { ...grey, seed: 17, thing: halves },
  'base/presets/hd-image': { ...noon, seed: 12, thing: yellowBoat(256, 392, 2.5) },
  'base/presets/pro-image': {
    ...dusk,
    seed: 9,
    glow: { x: 150, y: 210, colour: '#ffe0ac', radius: 190 },
    thing: yellowBoat(300, 396, 2.2) + at(116, 300, 0.6, boat('#f4f1e6')),
  },
  'base/presets/pro-2-image': { ...dawn, seed: 23, thing: poster },
  'base/presets/pro-2-image-nimbrel': { ...night, seed: 23, thing: poster },
  'base/presets/karvex-image': { ...dawn, seed: 36, thing: yellowBoat(256, 392, 2.3) },
  'base/presets/edit-by-prompt-2': { ...dusk, seed: 6, thing: halves },
  'base/presets/sketch-to-photo': { ...noon, seed: 15, thing: drawing },
  'base/presets/inpaint': { ...grey, seed: 31, thing: painted },
  'base/presets/outpaint': { ...noon, seed: 19, thing: larger },
  'base/presets/upscale': { ...grey, seed: 27, thing: enlarged },
  'base/presets/picture-to-video': { ...dusk, seed: 38, thing: film },
  'base/presets/picture-to-3d': { ...dawn, seed: 44, thing: solid },
  'base/presets/wan-video': {
    ...dusk,
    seed: 33,
    glow: { x: 400, y: 200, colour: '#ffe0ac', radius: 160 },
    thing: waves,
  },
}
// A second name for the same entry: the loop draws it twice, into two folders.
pictures['essentials/presets/assistant'] = pictures['base/presets/assistant']!

/**
 * Where no browser is found, `undefined` leaves the choice to Playwright. Chromium refuses to
 * start as root with its sandbox on.
 */
const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
/**
 * Drawings keep to their square of 512, while the factor of 0.5 makes files of 256 by 256 pixels.
 */
const page = await browser.newPage({ viewport: { width: 512, height: 512 }, deviceScaleFactor: 0.5 })
for (const [name, sea] of Object.entries(pictures)) {
  // New content replaces the whole document, so ids such as `sky` never meet those of the picture
  // before. Without the margin's removal, the square would be shifted and cut.
  await page.setContent(`<style>body{margin:0}svg{display:block}</style>${drawSea(sea)}`)
  const path = join(import.meta.dirname, '..', '..', 'modes', `${name}.jpg`)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, await page.screenshot({ type: 'jpeg', quality: 84 }))
}
// An open browser would keep this program from ending.
await browser.close()
