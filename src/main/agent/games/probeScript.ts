/**
 * The play-test probe as it runs in a page. It is kept as text: what a build does to a function may call helpers that the
 * page doesn't have. It comes before the page's own scripts, sees what they register and throw, and changes nothing else.
 */

/** Where the preview server answers with the script. */
export const PROBE_PATH = '/__zmbx-probe.js'

/**
 * Everything between the backticks is one string, so a backtick or a dollar sign with a brace
 * inside it would end or fill the literal. The early return keeps a second load from wrapping
 * addEventListener and requestAnimationFrame twice. The probe adds its own two listeners before it
 * wraps addEventListener, so they don't count as the page's. A report takes 500 ms for counting
 * frames plus 250 ms for each key, one second with the two default keys. Ink is the share of
 * sampled pixels that differ from the commonest colour: 97 equal ones among 100 give 0.03.
 * errorCount stops at 20, and five errors are passed on.
 */
export const PROBE_SCRIPT = `(() => {
  'use strict'
  if (window.__zmbxProbe) return

  const FRAME_SAMPLE_MS = 500
  const KEY_HOLD_MS = 250
  const MOST_ERRORS = 20
  const HOOK_FIELDS = ['state', 'score', 'entities', 'lives', 'level']
  const OWN_CODES = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Enter']

  const errors = []
  const listeners = new Map()
  let frames = 0
  let scratch

  function record(error) {
    if (errors.length < MOST_ERRORS) errors.push(String(error))
  }
  window.addEventListener('error', (event) => {
    record((event.error && event.error.stack) || event.message || 'Uncaught error')
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    record('Unhandled rejection: ' + ((reason && reason.stack) || reason))
  })

  const listen = EventTarget.prototype.addEventListener
  EventTarget.prototype.addEventListener = function (type) {
    listeners.set(String(type), (listeners.get(String(type)) || 0) + 1)
    return listen.apply(this, arguments)
  }

  const requestFrame = window.requestAnimationFrame.bind(window)
  window.requestAnimationFrame = (callback) =>
    requestFrame((time) => {
      frames += 1
      callback(time)
    })

  const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

  function biggestCanvas() {
    let biggest = null
    for (const canvas of document.querySelectorAll('canvas')) {
      if (!biggest || canvas.width * canvas.height > biggest.width * biggest.height) biggest = canvas
    }
    return biggest
  }

  /** Through a copy: reading the game's own canvas often makes the browser complain in the page's console. */
  function sample(canvas) {
    if (!canvas || !canvas.width || !canvas.height) return null
    const { width, height } = canvas
    try {
      if (!canvas.getContext('2d')) return null
      scratch = scratch || document.createElement('canvas')
      scratch.width = width
      scratch.height = height
      const context = scratch.getContext('2d', { willReadFrequently: true })
      if (!context) return null
      context.drawImage(canvas, 0, 0)
      const pixels = new Uint32Array(context.getImageData(0, 0, width, height).data.buffer)
      const step = Math.max(1, Math.floor(Math.min(width, height) / 160))
      const taken = []
      for (let y = 0; y < height; y += step) {
        for (let x = 0; x < width; x += step) taken.push(pixels[y * width + x])
      }
      return taken
    } catch {
      return null
    }
  }

  function inkOf(pixels) {
    if (!pixels) return null
    const counts = new Map()
    let top = 0
    for (const pixel of pixels) {
      const count = (counts.get(pixel) || 0) + 1
      counts.set(pixel, count)
      if (count > top) top = count
    }
    return (pixels.length - top) / pixels.length
  }

  /** The highest byte is the opacity, which doesn't count. */
  function deltaOf(before, after) {
    if (!before || !after || before.length !== after.length || before.length === 0) return null
    let changed = 0
    for (let at = 0; at < before.length; at += 1) if ((before[at] ^ after[at]) & 0xffffff) changed += 1
    return changed / before.length
  }

  function readHook() {
    const game = window.__game
    if (typeof game !== 'object' || game === null) return null
    const fields = {}
    for (const name of HOOK_FIELDS) {
      try {
        const value = game[name]
        if (value === undefined || typeof value === 'function') continue
        fields[name] = typeof value === 'object' ? JSON.stringify(value) : value
      } catch (error) {
        fields[name] = 'threw: ' + error
      }
    }
    return Object.keys(fields).length > 0 ? fields : null
  }

  function press(type, key, target) {
    const code = key === ' ' ? 'Space' : OWN_CODES.includes(key) ? key : 'Key' + key.toUpperCase()
    target.dispatchEvent(new KeyboardEvent(type, { key, code, bubbles: true, cancelable: true }))
  }

  window.__zmbxProbe = async ({ keys = ['ArrowLeft', ' '] } = {}) => {
    const framesBefore = frames
    await wait(FRAME_SAMPLE_MS)
    const canvas = biggestCanvas()
    const report = {
      installed: true,
      title: document.title,
      url: location.pathname,
      frames: frames - framesBefore,
      seconds: FRAME_SAMPLE_MS / 1000,
      canvas: canvas && {
        count: document.querySelectorAll('canvas').length,
        width: canvas.width,
        height: canvas.height,
        ink: inkOf(sample(canvas)),
      },
      listeners: [...listeners.keys()],
      keys: [],
      game: readHook(),
    }
    for (const key of keys) {
      const before = sample(canvas)
      const target = biggestCanvas() || document.body || document
      press('keydown', key, target)
      await wait(KEY_HOLD_MS)
      report.keys.push({ key, delta: deltaOf(before, sample(canvas)) })
      press('keyup', key, target)
    }
    return { ...report, errors: errors.slice(0, 5), errorCount: errors.length }
  }
})()
`

/** Statements for the page; they answer a report. */
export const PROBE_CALL = `if (!window.__zmbxProbe) return { installed: false }
return await window.__zmbxProbe({})`
