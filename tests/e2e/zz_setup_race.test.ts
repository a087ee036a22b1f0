/*
 * Starts the main process 25 times, each in new folders with a fresh Python environment, and
 * counts the runs that haven't reported updated settings within four seconds. The count is
 * printed, not compared with a limit.
 */
import { test } from 'vitest'
import { execFileSync } from 'node:child_process'
import { writeFileSync, rmSync } from 'node:fs'
import { createFolders, startMain } from './app.ts'
test('race', async () => {
  let bad = 0
  for (let i = 0; i < 25; i++) {
    const folders = await createFolders()
    writeFileSync(folders.resources + '/settings.json', '{"productMode":"studio"}')
    execFileSync('python3', ['-m', 'venv', '--without-pip', folders.resources + '/service/.venv'])
    const main = startMain(folders, {})
    const until = Date.now() + 4000
    while (!main.output().includes('Updated local settings') && Date.now() < until) await new Promise(r => setTimeout(r, 30))
    if (!main.output().includes('Updated local settings')) bad++
    // The process has to be gone before its folders are removed, or it could still write there.
    main.process.kill('SIGTERM'); await main.exited; rmSync(folders.home, { recursive: true, force: true })
  }
  console.log('bad', bad)
}, 200000)
