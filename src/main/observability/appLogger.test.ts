/*
 * Drives the logger with a fixed clock, a console that collects lines and a real temporary folder,
 * then looks at the three places a line can go: console, window and file. The setup before each
 * test renews the folder and the collected lines, and `buildLogger` names the log folder at once,
 * so no line waits in memory for one.
 */
import { mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import { AppLogger } from './appLogger.ts'

let root: string
let printed: string[]
/**
 * Local time, with May as month 4. Lines carry this local time while the file name takes the UTC
 * day, so `today` is derived from the clock: more than an hour and a half east of UTC it is the
 * day before.
 */
const now = new Date(2031, 4, 7, 1, 30, 5)
const today = `zmb-${now.toISOString().slice(0, 10)}.log`

beforeEach(() => {
  root = temporaryFolder()
  printed = []
})

function buildLogger(folder = root, fallback = root) {
  const print = (line: string) => void printed.push(line)
  const logger = new AppLogger({ now: () => now, console: { info: print, warn: print, error: print } })
  logger.writeTo(folder, fallback)
  return logger
}

const readLog = (folder = root) => readFileSync(join(folder, today), 'utf8')

test('lines reach the file until a window listens, then only when asked; the window gets what it missed', () => {
  const logger = buildLogger()
  const pushed: unknown[] = []
  logger.warn('early', 'kernel')
  logger.onWebcontentReady({ push: (channel, entry) => void pushed.push([channel, entry]) })
  logger.info('chatty', 'kernel')
  logger.error('grave', 'kernel', true)

  // `chatty` is missing because a window already listens and its caller didn't ask for the file.
  expect(readLog()).toBe('01:30:05|kernel|early\r\n01:30:05|kernel|grave\r\n')
  expect(pushed).toEqual([
    ['debugLog', { level: 'warn', source: 'kernel', message: 'early' }],
    ['debugLog', { level: 'info', source: 'kernel', message: 'chatty' }],
    ['debugLog', { level: 'error', source: 'kernel', message: 'grave' }],
  ])
  expect(printed).toEqual(['[kernel]: early', '[kernel]: chatty', '[kernel]: grave'])
})

test('whoever is given only one of its functions can call it', () => {
  const { warn } = buildLogger()
  warn('alone', 'agent-mode')
  expect(printed).toEqual(['[agent-mode]: alone'])
})

test('bot tokens are masked everywhere, whatever stands before them', () => {
  const logger = buildLogger()
  const token = `123456:${'a'.repeat(20)}`
  // Each is one short of the token: 5 digits instead of 6, then 19 characters instead of 20.
  const harmless = `12345:${'a'.repeat(20)} 123456:${'a'.repeat(19)}`
  logger.info(`https://host/bot${token}/send ${harmless}`, 'channel')
  const masked = `https://host/bot<TOKEN_REDACTED>/send ${harmless}`

  expect(printed).toEqual([`[channel]: ${masked}`])
  expect(readLog()).toContain(masked)
})

test('a long line holds nobody up, whatever a program writes', () => {
  // A pattern that tried the rest of the run anew from each digit would take some 20 billion
  // steps.
  const digits = '1'.repeat(200_000)
  buildLogger().info(digits, 'backend')
  expect(printed).toEqual([`[backend]: ${digits}`])
})

test.each([
  [
    'Launching: --api-key s3cret --hf-token=s3cret -hft s3cret --port 1',
    'Launching: --api-key *** --hf-token=*** -hft *** --port 1',
  ],
  [JSON.stringify({ flags: '--api-key "s3 cret" -ngl 3' }), '{"flags":"--api-key *** -ngl 3"}'],
  [JSON.stringify(['--api-key', 's3cret', '--port']), '["--api-key",***,"--port"]'],
  ["--api-key-file 'a b'", "--api-key-file 'a b'"],
])('what gives access among the flags of %s is masked', (line, masked) => {
  buildLogger().info(line, 'backend')
  expect(printed).toEqual([`[backend]: ${masked}`])
})

test('a page that is gone costs the line its push, nothing else', () => {
  const logger = buildLogger()
  logger.onWebcontentReady({
    push: () => {
      throw new Error('destroyed')
    },
  })
  logger.info('hello', 'kernel')

  expect(printed).toEqual(['[kernel]: hello', 'Could not send debug log to renderer process'])
})

test('a folder that cannot be written gives way to the fallback folder', () => {
  writeFileSync(join(root, 'file'), '')
  const fallback = join(root, 'fallback')
  // `file` is no folder, so `logs` can't be made below it.
  buildLogger(join(root, 'file', 'logs'), fallback).info('saved', 'kernel')

  expect(readLog(fallback)).toContain('saved')
})

const MiB = 1024 * 1024
test.each([
  { name: 'the oldest go until 100 MiB are left', sizes: { '2031-01-01': 60, '2031-01-02': 50 }, kept: ['2031-01-02'] },
  { name: 'small ones all stay', sizes: { '2031-01-01': 50, '2031-01-02': 49 }, kept: ['2031-01-01', '2031-01-02'] },
  { name: 'one file alone can be too much', sizes: { '2031-01-01': 150 }, kept: [] },
])("a new day's file makes room: $name", ({ sizes, kept }) => {
  mkdirSync(root, { recursive: true })
  // `zmb-other.log` doesn't match the dated name, so its 200 MiB neither count nor get deleted.
  for (const [day, size] of Object.entries({ ...sizes, other: 200 })) {
    writeFileSync(join(root, `zmb-${day}.log`), '')
    truncateSync(join(root, `zmb-${day}.log`), size * MiB)
  }
  // Only the first line of a new file triggers the clearing. In the first case 60 + 50 MiB exceed
  // 100, so the oldest goes and 50 remain; today's file sorts last and is spared.
  buildLogger().info('new day', 'kernel')

  expect(readdirSync(root).sort()).toEqual([...kept.map((day) => `zmb-${day}.log`), today, 'zmb-other.log'].sort())
})
