/*
 * Checks that stored chats can still be read when the resources or the user data can't be written.
 * A chat is saved while all is writable, then the folder is made read-only during a restart.
 * Mounting needs root, so other users skip the tests.
 */
import { execFileSync } from 'node:child_process'
import { afterEach, expect, test } from 'vitest'
import { startApp, type App } from './app.ts'

let app: App
let readOnly: string | undefined
afterEach(async () => {
  // Lazily, because the app is still running and may have files open there. It comes before
  // `app.stop()`.
  if (readOnly) execFileSync('umount', ['--lazy', readOnly])
  readOnly = undefined
  await app.stop()
})

/** As on a disk that the system has mounted so, after a fault or on purpose. */
function makeReadOnly(folder: string) {
  execFileSync('mount', ['--bind', folder, folder])
  // Noted between the two mounts, so that the first is undone even if the second fails.
  readOnly = folder
  execFileSync('mount', ['-o', 'remount,ro,bind', folder])
}

test.runIf(process.getuid?.() === 0).each(['resources', 'userData'] as const)(
  'the chats are there although nothing can be written: %s',
  async (place) => {
    app = await startApp()
    const message = { id: 'm', role: 'user', parts: [{ type: 'text', text: 'Where are my mammoths?' }] }
    const thread = { id: '100', meta: null, ragHashes: [], messages: [message] }
    expect(await app.hostApi.conversations.save(thread)).toEqual({ success: true })
    app = await app.restart(() => makeReadOnly(app.folders[place]))
    await app.page.getByRole('button', { name: 'History', exact: true }).click()
    await app.page.getByText('Where are my mammoths?').first().waitFor()
    expect(await app.page.getByRole('textbox', { name: 'Prompt', exact: true }).isVisible()).toBe(true)
  },
)
