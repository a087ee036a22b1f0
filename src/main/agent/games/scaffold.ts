/**
 * The small game that a new folder starts with. It runs already, so an agent begins with an edit of a page that it can play,
 * and not with one long write. The script is a file of its own, in marked sections, each of which can be replaced as a whole.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'

/**
 * The marker lines as they stand in SCRIPT, in the same order; "debug hook" becomes "// === debug
 * hook ===". Neither is derived from the other, so a section that is renamed, added or moved has
 * to change in both places, or an anchor will match no line of the game.
 */
export const SCAFFOLD_ANCHORS = ['config', 'state', 'input', 'update', 'draw', 'loop', 'debug hook'].map(
  (section) => `// === ${section} ===`,
)

/**
 * The canvas comes before the script tag because the script looks it up by the id "game" as soon
 * as it runs. The style sets the size on screen, which resize() copies into the canvas's own width
 * and height. Without touch-action: none a browser may take a drag for scrolling and stop sending
 * pointer moves.
 */
const PAGE = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>New game</title>
    <style>
      html,
      body {
        height: 100%;
        margin: 0;
        overflow: hidden;
        background: #0b1020;
      }
      canvas {
        display: block;
        width: 100vw;
        height: 100vh;
        touch-action: none;
      }
    </style>
  </head>
  <body>
    <canvas id="game"></canvas>
    <!-- A classic script: the finished game is opened straight from the disk, where browsers refuse modules. -->
    <script src="game.js"></script>
  </body>
</html>
`

/**
 * At the start resize() has to come before reset(), which puts the player in the middle of the
 * canvas as it is then sized. A step is in seconds and at most 0.05, so after a gap of 3 seconds
 * the player still moves no more than 420 * 0.05 = 21 pixels by key. The lower bound of 0 covers a
 * first frame whose time lies before the stored one. The hook uses getters because reset()
 * replaces the entities array and the score keeps changing; copied values would go stale. Its
 * names state, score and entities are ones that the probe reads.
 */
const SCRIPT = `/*
 * This game already runs: a canvas, an animation loop, keyboard and pointer input, and one thing that moves.
 * Grow it section by section: replace everything between two "// === ... ===" lines, and leave the rest as it is.
 */

// === config ===
const CONFIG = {
  background: '#0b1020',
  accent: '#4f8cff',
  playerSpeed: 420, // pixels per second
}

// === state ===
const canvas = document.getElementById('game')
const context = canvas.getContext('2d')

const game = {
  phase: 'playing', // 'title', 'playing' or 'gameover'
  score: 0,
  time: 0,
  player: { x: 0, y: 0, radius: 16 },
  entities: [], // everything else that moves and is drawn
}

function resize() {
  canvas.width = canvas.clientWidth
  canvas.height = canvas.clientHeight
}

function reset() {
  game.phase = 'playing'
  game.score = 0
  game.time = 0
  game.entities = []
  game.player.x = canvas.width / 2
  game.player.y = canvas.height / 2
}

function clamp(value, min, max) {
  return Math.max(min, Math.min(max, value))
}

// === input ===
const keys = new Set()
const pointer = { x: 0, y: 0, active: false }

window.addEventListener('keydown', (event) => {
  keys.add(event.key)
  // These would scroll the page.
  if (['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', ' '].includes(event.key)) event.preventDefault()
})
window.addEventListener('keyup', (event) => keys.delete(event.key))

function followPointer(event) {
  const box = canvas.getBoundingClientRect()
  pointer.x = event.clientX - box.left
  pointer.y = event.clientY - box.top
}
canvas.addEventListener('pointerdown', (event) => {
  pointer.active = true
  followPointer(event)
})
canvas.addEventListener('pointermove', followPointer)
window.addEventListener('pointerup', () => {
  pointer.active = false
})

// === update ===
function update(step) {
  const { player } = game
  game.time += step

  const distance = CONFIG.playerSpeed * step
  if (keys.has('ArrowLeft') || keys.has('a')) player.x -= distance
  if (keys.has('ArrowRight') || keys.has('d')) player.x += distance
  if (keys.has('ArrowUp') || keys.has('w')) player.y -= distance
  if (keys.has('ArrowDown') || keys.has('s')) player.y += distance
  if (pointer.active) {
    const share = Math.min(1, 8 * step)
    player.x += (pointer.x - player.x) * share
    player.y += (pointer.y - player.y) * share
  }
  player.x = clamp(player.x, player.radius, canvas.width - player.radius)
  player.y = clamp(player.y, player.radius, canvas.height - player.radius)

  game.score = Math.floor(game.time * 10)
}

// === draw ===
function draw() {
  context.fillStyle = CONFIG.background
  context.fillRect(0, 0, canvas.width, canvas.height)

  context.fillStyle = CONFIG.accent
  context.beginPath()
  context.arc(game.player.x, game.player.y, game.player.radius, 0, Math.PI * 2)
  context.fill()

  context.fillStyle = '#f2f4f8'
  context.font = '16px system-ui, sans-serif'
  context.fillText('Score ' + game.score, 16, 28)
}

// === loop ===
let previous = performance.now()

function frame(now) {
  // A page that was hidden comes back with a gap of seconds, which would move everything through everything else.
  const step = clamp((now - previous) / 1000, 0, 0.05)
  previous = now
  if (game.phase === 'playing') update(step)
  draw()
  requestAnimationFrame(frame)
}

window.addEventListener('resize', resize)
resize()
reset()
requestAnimationFrame(frame)

// === debug hook ===
// Play-tests read this. Keep it pointing at the real state as the game grows; the player never sees it.
window.__game = {
  get state() {
    return game.phase
  },
  get score() {
    return game.score
  },
  get entities() {
    return game.entities.length
  },
  reset,
}
`

/**
 * File names inside the new folder, with their contents. The key "game.js" must stay the same as
 * the src in PAGE, or the page loads without its game.
 */
const SCAFFOLD_FILES: Record<string, string> = { 'index.html': PAGE, 'game.js': SCRIPT }

/** Never writes over a file: it is somebody's work. */
export function writeScaffold(dir: string): void {
  // With recursive, missing parent folders are made too, and a folder that exists already is no
  // error.
  mkdirSync(dir, { recursive: true })
  // Each file stands for itself: a folder that has its own index.html keeps it and still gets
  // game.js if that is absent.
  for (const [name, text] of Object.entries(SCAFFOLD_FILES)) {
    try {
      // The flag wx creates the file or fails with EEXIST in a single step. Asking first whether
      // it exists would leave a moment in which another process could create it and lose its text.
      writeFileSync(join(dir, name), text, { flag: 'wx' })
    } catch (error) {
      // Only a file that is already there is passed over. Another failure, such as a full disk or
      // a missing permission, ends the loop and reaches the caller, while a file written before it
      // stays.
      if (!hasErrorCode(error, 'EEXIST')) throw error
    }
  }
}
