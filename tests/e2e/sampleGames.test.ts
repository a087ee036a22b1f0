/** The sample games as they ship, each opened from the disk, played to its end and begun again, on a clock that runs ahead. */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'

let browser: Browser
let page: Page

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox', '--mute-audio'] })
})
afterAll(() => browser?.close())
const failures: string[] = []
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so an error in one game fails only its own
  // test.
  expect(failures.splice(0)).toEqual([])
  await page.close()
})

async function open(game: string): Promise<void> {
  page = await browser.newPage({ viewport: { width: 900, height: 700 } })
  page.on('pageerror', ({ stack }) => failures.push(stack ?? 'error'))
  // The clock must be in place before the page loads, so that the game takes its timers and frames
  // from it. From then on time is moved by `run`, and minutes of play take little real time.
  await page.clock.install()
  // The same luck in each run.
  await page.addInitScript('{ let seed = 7; Math.random = () => (seed = (seed * 16807) % 2147483647) / 2147483647 }')
  await page.goto(pathToFileURL(join(import.meta.dirname, '../../external/arcade-samples', game, 'index.html')).href)
  await run(100)
}
const run = (ms: number) => page.clock.runFor(ms)
const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
/** Of the page's own script. */
const tell = <Value>(expression: string) => page.evaluate<Value>(expression)

test('Neon Drift: waves, three lives, and a best score that stays', async () => {
  await open('neon-drift')
  // The field names are pasted into the expression twice, to pick and to list: `snap('state',
  // 'wave')` runs `(({ state,wave }) => [state,wave])(__neon.snap())`.
  const snap = (...fields: string[]) => tell<unknown[]>(`(({ ${fields} }) => [${fields}])(__neon.snap())`)
  expect(await snap('state', 'rocks', 'bullets', 'lives')).toEqual(['title', 6, 0, 3])
  // The key starts the game and, still held, fires: after 50 ms there is one bullet.
  await page.keyboard.down('Space')
  await run(50)
  expect(await snap('state', 'rocks', 'bullets')).toEqual(['play', 3, 1])
  await page.keyboard.up('Space')
  // Goes on until no rock is left to explode, which clears the wave without any aiming.
  await tell('while (__neon.explodeNearest());')
  await run(50)
  expect(await snap('state', 'score')).toEqual(['clear', 3150])
  await run(1500)
  expect(await snap('state', 'wave', 'rocks')).toEqual(['play', 2, 5])

  for (let life = 3; life > 0; life -= 1) {
    expect(await snap('state', 'lives')).toEqual(['play', life])
    await run(2600)
    // A rock laid on the ship, without speed, makes the hit certain. The time run before and after
    // it has to be enough for the game to be back in play with one life less, or over after the
    // third round.
    await tell('Object.assign(rocks[0], { x: ship.x, y: ship.y, vx: 0, vy: 0 })')
    await run(1700)
  }
  expect(await snap('state')).toEqual(['over'])
  await page.getByText('Ship destroyed. The belt keeps spinning.').waitFor()
  expect(await page.locator('#overlayScore').textContent()).toBe('Final score  3150')
  await press('Reboot')
  expect(await snap('state', 'score', 'lives')).toEqual(['play', 0, 3])
  // The same page is loaded again, so the score can only come from what the browser has stored.
  await page.reload()
  expect(await page.locator('#bestVal').textContent()).toBe('3150')
})

test('Neon Drift is as fast at 144 frames a second as at 60', async () => {
  const travelled: number[] = []
  for (const rate of [60, 144]) {
    await open('neon-drift')
    // Simulates one second of thrust in 60 steps of 1/60 or 144 steps of 1/144, and measures how
    // far the ship rose from the middle. The only rock rests in a corner, so no collision disturbs
    // the flight.
    travelled.push(
      await tell<number>(`(() => {
        startGame(); rocks = [{ ...rocks[0], x: 0, y: 0, vx: 0, vy: 0 }]; __neon.setInput({ thrust: true })
        for (let i = 0; i < ${rate}; i += 1) update(1 / ${rate})
        return H / 2 - ship.y
      })()`),
    )
    // `open` overwrites `page`, and `afterEach` closes just the last one.
    if (rate === 60) await page.close()
  }
  expect(Math.abs(travelled[0]! - travelled[1]!)).toBeLessThan(3)
})

test('Vector Circuit: a cleared level leads to the next shape, and the fourth ship is the last', async () => {
  await open('vector-circuit')
  const state = () => tell('[__game.state, __game.level, __game.score]')
  await page.keyboard.press('Enter')
  await run(50)
  expect(await tell('[game.enemies.length, game.bullets.length]')).toEqual([3, 0])
  // Takes the enemies away instead of shooting them, so the 600 points are for the level alone.
  await tell('game.enemies.length = 0')
  await run(1000)
  expect(await state()).toEqual(['levelclear', 1, 600])
  await page.getByText('RECTANGLE → NEXT SHAPE').waitFor()
  await page.keyboard.press('Space')
  expect(await state()).toEqual(['play', 2, 600])

  // The signs show the ships in reserve: three, two, one, then a dash while the fourth is flying.
  // Each round ends that ship.
  for (const ships of ['▲▲▲', '▲▲', '▲', '—']) {
    expect(await page.locator('#ships').textContent()).toBe(ships)
    await run(2100)
    // Space stays down while the ship is lost, and also after the loop. Holding fire must not skip
    // the game-over screen, which only the click further down leaves.
    await page.keyboard.down('Space')
    await tell('game.invuln = 0; killPlayer()')
    await run(1500)
  }
  await page.getByText(/^SCORE \d+ · LEVEL 2$/).waitFor()
  // Who still holds fire sees the score.
  await page.keyboard.down('Space')
  expect((await tell<string[]>('[__game.state]'))[0]).toBe('gameover')
  await page.keyboard.up('Space')
  await page.getByText('SIGNAL LOST').click()
  expect(await state()).toEqual(['play', 1, 0])
})

test('no ship leaves the walls of any arena in Vector Circuit', async () => {
  await open('vector-circuit')
  // Answers with the names of the arenas that fail. In each, a point 4 units inward from the
  // middle of every edge must be playable. Then 20 balls fly off at 340 units a second in
  // different directions, for 600 steps of 1/60, ten seconds, and must end inside.
  const escapes = await tell<string[]>(`LEVEL_SHAPES.flatMap((_, level) => {
    const arena = buildArena(level)
    const inward = arena.edges.every(({ a, b, nx, ny }) => isPlayable((a.x + b.x) / 2 + 4 * nx, (a.y + b.y) / 2 + 4 * ny, arena))
    const thrown = Array.from({ length: 20 }, (_, i) => {
      const ball = { ...findSpawn(arena), vx: 340 * Math.cos(i), vy: 340 * Math.sin(i) }
      for (let step = 0; step < 600; step += 1) {
        ball.x += ball.vx / 60
        ball.y += ball.vy / 60
        collideWalls(ball, arena, 11, 1)
      }
      return isPlayable(ball.x, ball.y, arena)
    })
    return inward && !thrown.includes(false) ? [] : [arena.name]
  })`)
  expect(escapes).toEqual([])
})

test('Tic Tac Toe Beyond: a win is celebrated, and a new game waits for nobody’s old move', async () => {
  await open('tic-tac-toe-beyond')
  const status = () => page.locator('#status').textContent()
  // The players take turns: X gets 1, 2 and 3, the top row, and O gets 4 and 5.
  for (const cell of [1, 4, 2, 5, 3]) await press(`Cell ${cell}`)
  expect(await status()).toBe('X wins with fireworks!')
  await run(1000)
  await page.getByRole('heading', { name: 'X takes the crown!' }).waitFor()
  await press('Play Again')
  expect([await status(), await page.locator('#sx').textContent()]).toEqual(['X starts — tap a square!', '1'])

  await run(1000)
  await press('vs AI')
  await press('Cell 1')
  expect(await status()).toBe('AI is thinking…')
  // Pressed while the computer's move is still pending. The second that follows is longer than the
  // 700 ms it needs for an answer below, so a leftover move would show on the board.
  await press('New Game')
  await run(1000)
  expect(await tell('game.board.join("")')).toBe('')
  await press('Cell 1')
  await run(700)
  // Buttons count from 1, the board from 0: index 4 is the middle, the computer's answer to a
  // corner.
  expect(await tell('game.board[4]')).toBe('O')
})

test('nobody beats the computer at Tic Tac Toe Beyond', async () => {
  await open('tic-tac-toe-beyond')
  // Tries every move of X at each turn and lets `bestMove` answer for O, down to the end of each
  // game. `with` copies the board, so one branch doesn't alter another. The set keeps each kind of
  // result once, and X must not be among them.
  const results = await tell<string[]>(`(() => {
    const results = new Set()
    const play = (board) => {
      for (let cell = 0; cell < 9; cell += 1) {
        if (board[cell]) continue
        const next = board.with(cell, 'X')
        if (!checkWinner(next)) next[bestMove(next)] = 'O'
        const result = checkWinner(next)
        if (result) results.add(result.winner)
        else play(next)
      }
    }
    play(game.board)
    return [...results].sort()
  })()`)
  expect(results).toEqual(['D', 'O'])
})

test('Pong: the first with five points wins, and a click begins the next match', async () => {
  await open('pong')
  const field = page.locator('canvas')
  await field.hover({ position: { x: 50, y: 5 } })
  // The pointer is 5 pixels below the edge, yet the paddle stops at 0 and doesn't leave the field.
  expect(await tell('left.y')).toBe(0)
  // At most five minutes of game time, in pieces of five seconds. It stops early once the match is
  // over; if it never is, the check of the scores fails.
  for (let i = 0; i < 60 && !(await tell('isOver()')); i += 1) await run(5000)
  const scores = await tell<{ left: number; right: number }>('scores')
  expect(Math.max(scores.left, scores.right)).toBe(5)
  await field.click()
  await run(50)
  expect(await tell('[scores.left, scores.right, ball.x > 400]')).toEqual([0, 0, true])
})
