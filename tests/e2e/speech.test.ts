/** Talking and listening in the real browser, with its fake microphone and camera, and engines that hum. */
import { chmod, mkdir, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { numpy } from '../../scripts/requirements.ts'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { hum } from '../fakes/sound.ts'
import { installSpeech, speechEnvironment } from '../fakes/speechEngines/install.ts'
import { startSpeechServer, type SpeechServer } from '../fakes/speechServer.ts'
import { startApp, type App } from './app.ts'
import { ask, choosePreset, promptField } from './prompt.ts'

/**
 * Drives one running app by its buttons and checks what is recorded, written down, read aloud and
 * filmed. The tests share the app, its page and a local speech server, so modes and settings that
 * one test leaves behind hold for the next: the last two rely on the external endpoint chosen
 * before them. `watch` wraps the page's media functions and keeps its findings in a `watched`
 * global, which `openDevices`, `watchedNow` and `audible` read from outside. A new document has
 * neither wrappers nor global, so `watch` has to run again after a reload or restart. Without
 * numpy the tests are skipped.
 */
const speechTest = test.runIf(numpy.isPresent())

/** In bytes, as what the window can't hold as one text. */
const LARGE = 250_000_000

/**
 * Both are assigned anew when a test restarts the app. The helpers below look `page` up at the
 * moment they are called, so they follow it to the new window.
 */
let app: App
let page: Page
let server: SpeechServer

/** What the page has opened and played since `watch`. */
interface Watched {
  tracks: MediaStreamTrack[]
  /** Devices that are being opened. */
  opening: number
  /** Pieces of recorded sound so far. */
  recorded: number
  sounds: HTMLMediaElement[]
}

beforeAll(async () => {
  server = await startSpeechServer({ seconds: 30 })
  // A copy, because `prepare` adds the browser's path to it and the imported object should stay as
  // it is. `startApp` holds this same object, so what `prepare` adds reaches it too.
  const env: Record<string, string> = { ...speechEnvironment }
  app = await startApp({
    env,
    async prepare({ home, resources, userData }) {
      env.ZMBX_BROWSER = await placeBrowser(home)
      installSpeech(resources)
      await installLocalModel(resources, CATALOGUE_MODEL)
      await mkdir(userData, { recursive: true })
      // Written into the preferences and not clicked together in the settings: reading aloud then
      // goes to the local server, and a test can look up in `server.requests` which text was sent.
      const textToSpeech = { fallback: { enabled: true, baseUrl: server.url, model: 'tts-1', voice: '' } }
      const preferences = { schemaVersion: 1, sections: { textToSpeech } }
      await writeFile(join(userData, 'preferences.json'), JSON.stringify(preferences))
    },
  })
  page = app.page
})
afterAll(async () => {
  // `app` is still unset when the start has failed, and an error here would keep the server from
  // being stopped.
  await app?.stop()
  server.stop()
})
beforeEach(watch)

/** The machine's own, with a microphone that hears a file. */
async function placeBrowser(folder: string): Promise<string> {
  const [program, voice] = [join(folder, 'browser'), join(folder, 'voice.wav')]
  await writeFile(voice, hum({ seconds: 5, rate: 48_000 }))
  const devices = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture=${voice}`
  // The app starts this script in place of the browser. It hands on the arguments it was given and
  // adds the switches that replace the real microphone and camera. `exec` lets the browser take
  // over the script's process, so a signal meant for the one reaches the other.
  await writeFile(program, `#!/bin/sh\nexec ${findBrowser()} "$@" ${devices}\n`)
  // `writeFile` makes files that can't be executed.
  await chmod(program, 0o755)
  return program
}

async function watch(): Promise<void> {
  // Which of the three is there depends on the mode that the test before has left. `first()` is
  // needed because several may match, and Playwright refuses to wait for more than one element.
  await button('Speak your prompt').or(page.locator('#stt-record-button')).or(button('Send')).first().waitFor()
  await page.evaluate(() => {
    const watched: Watched = { tracks: [], opening: 0, recorded: 0, sounds: [] }
    // Each call starts with empty lists, so a test counts nothing from the one before. Wrappers of
    // `start` and `play` from an earlier call on the same page stay in the chain, but they write
    // into their own old object, which nobody reads any more.
    Object.assign(globalThis, { watched })
    const devices = navigator.mediaDevices
    // Taken from the prototype, because the line below sets the wrapper on the object itself. A
    // second `watch` therefore finds the browser's own function and not the earlier wrapper.
    const open = Object.getPrototypeOf(devices).getUserMedia as typeof devices.getUserMedia
    devices.getUserMedia = async (wanted) => {
      watched.opening += 1
      // `finally` also counts down when the device is refused. Between that and the next line only
      // microtasks run, so a look from outside can't find `opening` at 0 while the new tracks are
      // still missing from the list.
      const stream = await open.call(devices, wanted).finally(() => (watched.opening -= 1))
      watched.tracks.push(...stream.getTracks())
      return stream
    }
    const { start } = MediaRecorder.prototype
    MediaRecorder.prototype.start = function (this: MediaRecorder, slice) {
      // The count belongs to the newest recording: a test that polls for more than 2 pieces can't
      // be satisfied by those of an earlier one.
      watched.recorded = 0
      this.addEventListener('dataavailable', () => (watched.recorded += 1))
      start.call(this, slice)
    }
    const { play } = HTMLMediaElement.prototype
    HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
      // The camera's preview is a media element that plays too, but it makes no sound to be
      // counted. An element enters the list once per call of `play`.
      if (this instanceof HTMLAudioElement) watched.sounds.push(this)
      return play.call(this)
    }
  })
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = () => promptField(page)
const openDevices = () =>
  page.evaluate(() => {
    const { watched } = globalThis as unknown as { watched: Watched }
    // A track that was stopped stays in the list with the state `ended`, so what is left are
    // devices that are really on, such as `['audio']` during a recording.
    return watched.tracks.filter(({ readyState }) => readyState === 'live').map(({ kind }) => kind)
  })
const watchedNow = (what: 'opening' | 'recorded') =>
  page.evaluate((name) => (globalThis as unknown as { watched: Watched }).watched[name], what)
const audible = () =>
  page.evaluate(() => {
    const { watched } = globalThis as unknown as { watched: Watched }
    return watched.sounds.filter(({ paused, src }) => !paused && src).length
  })

/** Speaks for long enough to be heard, and waits for the prompt. */
async function dictate(prompt = 'What can you see from the lighthouse?'): Promise<void> {
  // The whole field is compared afterwards. A caller whose field already holds text has to pass
  // the complete result, as the first test does with "Dear Anna," and a sentence that goes on in
  // lower case.
  await speak()
  await expect.poll(() => field().inputValue()).toBe(prompt)
}

async function speak(): Promise<void> {
  await button('Speak your prompt').click()
  await button('Stop recording').waitFor()
  expect(await openDevices()).toEqual(['audio'])
  // With at least three pieces there is something to write down. Stopping right after the click
  // could leave an empty recording.
  await expect.poll(() => watchedNow('recorded')).toBeGreaterThan(2)
  // Impatient, as people are.
  await button('Stop recording').dblclick()
}

async function discardUnwritten(): Promise<void> {
  await button('Discard what was said').click()
  // The selector ends in `dialog` and so matches both the roles `dialog` and `alertdialog`.
  await page.locator('[role$=dialog]').getByRole('button', { name: 'Delete' }).click()
}

speechTest(
  'a spoken question becomes the prompt, its answer is read aloud, and falls silent when told to',
  async () => {
    await field().fill('Dear Anna,')
    await dictate('Dear Anna, what can you see from the lighthouse?')
    expect(await openDevices()).toEqual([])
    // One step back takes it away again.
    await page.keyboard.press('Control+Z')
    expect(await field().inputValue()).toBe('Dear Anna,')
    // Brings the spoken words back, since the question is sent with them below.
    await page.keyboard.press('Control+Shift+Z')

    await page.keyboard.press('Enter')
    await button('Speak').click()
    await expect.poll(audible).toBe(1)
    expect(server.requests.at(-1)?.fields.input).toContain('You said: Dear Anna, what can you see from the lighthouse?')
    // Click and check run in one piece inside the page, so the sound has to pause within the click
    // itself. With a click from outside, time would pass before the check, and a late pause would
    // go unnoticed. `every` would also be true for an empty list, but the poll above has seen one
    // sound.
    const isSilentAtOnce = await page.evaluate(() => {
      const { watched } = globalThis as unknown as { watched: Watched }
      const stop = [...document.querySelectorAll('article button')].find(
        ({ textContent }) => textContent?.trim() === 'Stop',
      )
      ;(stop as HTMLButtonElement).click()
      return watched.sounds.every(({ paused }) => paused)
    })
    expect(isSilentAtOnce).toBe(true)
    await button('Speak').waitFor()
  },
)

speechTest('the answer to a spoken question is read aloud by itself, where the user wants it', async () => {
  await button('Chat Settings').click()
  const panel = page.getByRole('complementary', { name: 'Chat Settings' })
  await panel.locator('li:has(#builtin-tool-speech) .summary').click()
  // The switch stays on for the tests that follow.
  await panel.locator('#speak-replies').click()
  await button('Close').last().click()
  await dictate()
  await field().press('Enter')
  await expect.poll(audible).toBe(1)
  // The next question silences it.
  await ask(page, '!call synthesizeTextToSpeech {"text":"Good evening","speaker":"Ryan"}')
  await expect.poll(audible).toBe(0)
  await page.getByText('Synthesized custom_voice speech (Auto, Ryan).').first().waitFor()
})

speechTest('the microphone is off in another mode, and after a reload', async () => {
  await button('Speak your prompt').click()
  await button('Stop recording').waitFor()
  await page.locator('#mode-button-audio').click()
  // Polled, because the click returns before the microphone needs to be off.
  await expect.poll(openDevices).toEqual([])
  await page.locator('#mode-button-chat').click()
  await button('Speak your prompt').click()
  await button('Stop recording').waitFor()
  await page.reload()
  // Besides setting up the wrappers again, this waits until the window can be used. `count()` in
  // the next line doesn't wait, and on a page still loading it would be 0 in any case.
  await watch()
  expect(await button('Stop recording').count()).toBe(0)
})

speechTest('a window that is closed while somebody speaks asks first', async () => {
  await button('Speak your prompt').click()
  await button('Stop recording').waitFor()
  await app.closeWindow()
  await page.getByText('Recording: running').waitFor()
  await button('Keep open').click()
  // Closing was only asked for, and the recording has to go on behind the question and after it.
  await expect.poll(() => watchedNow('recorded')).toBeGreaterThan(2)
  await button('Stop recording').click()
  await expect.poll(() => field().inputValue()).toContain('What can you see from the lighthouse?')
  // Later tests compare the whole field, so nothing may be left in it.
  await field().fill('')
})

speechTest('a photo is taken into the chat, and the camera is on only while its dialog is open', async () => {
  await button('Capture image from camera').press('Enter')
  // The next Enter takes the picture.
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('camera-capture')
  expect(await openDevices()).toEqual(['video'])
  await page.evaluate(() => {
    const { watched } = globalThis as unknown as { watched: Watched }
    // The event is sent by hand, as if the camera had been unplugged. It doesn't end the track,
    // which stays `live` until the app stops it. That the app does so is seen below, where one
    // video track is open and not two.
    watched.tracks.at(-1)!.dispatchEvent(new Event('ended'))
  })
  await page.getByText('Camera not active').waitFor()
  await button('Next Camera').click()
  // A list of cameras opens one for a moment.
  await expect.poll(() => button('Next Camera').isEnabled()).toBe(true)
  expect(await openDevices()).toEqual(['video'])
  // The width is 0 until the video knows its first picture, and before that there is nothing to
  // capture.
  await expect.poll(() => page.evaluate(() => document.querySelector('video')?.videoWidth ?? 0)).toBeGreaterThan(0)
  await button('Capture').click()
  await page.getByRole('img', { name: 'Image preview' }).waitFor()
  expect(await openDevices()).toEqual([])

  await button('Capture image from camera').click()
  // Escape may come while the camera is still being opened. The stream then arrives after its
  // dialog has gone and must be stopped all the same, so the test first waits until nothing is
  // opening and then looks for live tracks.
  await page.keyboard.press('Escape')
  await expect.poll(() => watchedNow('opening')).toBe(0)
  expect(await openDevices()).toEqual([])
})

speechTest('a voice is made from words, and speaks after a restart', async () => {
  await page.locator('#mode-button-audio').click()
  await button('Audio Settings').click()
  await page.getByLabel('Name', { exact: true }).fill('Night porter')
  await page.getByLabel('Description', { exact: true }).fill('An elderly man with a low, hoarse voice.')
  await button('Save & preview').click()
  await button('Edit Night porter').waitFor()
  await expect.poll(audible).toBe(1)

  // The voice and its selection must come from disk now, as the page that made them is gone.
  app = await app.restart()
  page = app.page
  await watch()
  await page.locator('#mode-button-audio').click()
  await ask(page, 'Good evening. The light turns once in ten seconds.')
  await page.getByText('Voice: Night porter').waitFor()
})

const upload = (name: string) =>
  page
    .locator('#stt-file-upload')
    .setInputFiles({ name, mimeType: 'audio/wav', buffer: Buffer.from(hum({ seconds: 2 })) })

speechTest('an uploaded recording is written down beside its name', async () => {
  await choosePreset(page, 'Audio', 'Speech To Text')
  await upload('beekeeper.wav')
  await page.getByText('beekeeper.wav').waitFor()
  await page.getByText('What can you see from the lighthouse?').last().waitFor()
  // By now the transcript is there, so the window is ready and a missing button isn't just a late
  // one.
  expect(await button('Send').count()).toBe(0)
})

speechTest("an endpoint of one's own may answer in any form, and what is no transcript says so", async () => {
  await button('App Settings').click()
  await page.getByLabel('Speech to Text endpoint').check()
  await page.getByRole('complementary', { name: 'App Settings' }).getByRole('button', { name: 'Close' }).click()
  await button('Audio Settings').click()
  await page.locator('#stt-engine').click()
  await page.getByRole('menuitemradio', { name: 'External endpoint' }).click()
  // From here on, speech is sent to the local server, also in the tests after this one. That is
  // what lets them choose its next answer with `server.next`.
  await page.getByLabel('Base URL').fill(server.url)
  await page.getByRole('complementary', { name: 'Audio Settings' }).getByRole('button', { name: 'Close' }).click()

  const transcripts = () => page.getByText('What can you see from the lighthouse?', { exact: true }).count()
  // The page may already show the sentence from earlier tests, so only the increase counts. If it
  // is there once, the first form has to make it 2 and the second 3.
  const before = await transcripts()
  for (const [index, form] of (['verbose', 'plain'] as const).entries()) {
    server.next(form)
    await upload(`${form}.wav`)
    await expect.poll(transcripts).toBe(before + index + 1)
  }
  const failures = {
    refuse: 'Transcription failed (503): The model is loading',
    html: 'Transcription response was not JSON: <html><body>Sign in to continue</body></html>',
    'no-text': 'Transcription response carried no text: {"segments":[]}',
  } as const
  // `Object.entries` gives its keys as plain strings, hence the cast. None of these answers adds a
  // transcript, which the count after them relies on.
  for (const [form, message] of Object.entries(failures)) {
    server.next(form as keyof typeof failures)
    await upload('other.wav')
    await page.getByText(`Speech To Text failed: ${message}`).waitFor()
  }
  server.next('stall')
  await upload('slow.wav')
  // Waits until the request has arrived at the server, which holds its answer back until
  // `release`.
  await server.stalled()
  server.release()
  await button('Record').waitFor()
  // Two forms above and this slow one make three.
  expect(await transcripts()).toBe(before + 3)
  server.next('stall')
  await upload('slower.wav')
  await server.stalled()
  await app.closeWindow()
  await page.getByText('Speech To Text: running').waitFor()
  await button('Keep open').click()
  await button('Cancel').click()
  await button('Record').waitFor()
  server.release()
  // The answer to the cancelled request is released only now. It has to be dropped, so the count
  // is still the one from before.
  expect(await transcripts()).toBe(before + 3)
  await page.locator('#mode-button-chat').click()
  server.next('stall')
  await speak()
  await server.stalled()
  const cancel = button('Transcribing… Press to cancel.')
  // Tries again until the button is gone. A click that works gives `undefined`, which isn't 1, so
  // the poll goes round once more. When there is nothing left to click, the attempt fails after
  // 500 ms and the count of the microphone button, back in its place, gives 1.
  await expect.poll(() => cancel.click({ timeout: 500 }).catch(() => button('Speak your prompt').count())).toBe(1)
  await discardUnwritten()
  server.next('refuse')
  await speak()
  // The failure before it offers the same, for its own recordings.
  const failure = page.getByRole('alert').filter({ hasText: /^Transcription failed \(503\): The model is loading/ })
  // `refuse` held for one request, so the second attempt with the same recording succeeds.
  await failure.getByRole('button', { name: 'Retry' }).click()
  await expect.poll(() => field().inputValue()).toBe('What can you see from the lighthouse?')
})

speechTest(
  'what was said while the application ended is there after the next start, and is written down then',
  async () => {
    server.next('stall')
    await speak()
    await server.stalled()
    await page.locator('#mode-button-audio').hover()
    await page.getByText('Speech To Text').last().click()
    // What belongs to a restart stays together here: both variables have to change before `watch`,
    // which works on `page`.
    const restart = async () => {
      app = await app.restart()
      page = app.page
      await watch()
    }
    await restart()
    await page.locator('#mode-button-chat').click()
    await page.getByText('Spoken, but not written down yet').waitFor()
    await button('Retry').click()
    await expect.poll(() => field().inputValue()).toBe('What can you see from the lighthouse?')
    expect(await page.getByText('Spoken, but not written down yet').count()).toBe(0)

    server.next('refuse')
    await speak()
    // This recording must not come back. The last line of the test looks for it after another
    // restart.
    await discardUnwritten()
    await page.locator('#mode-button-audio').hover()
    await page.getByText('Speech To Text').last().click()
    server.next('stall')
    await button('Record').click()
    await button('Stop recording').waitFor()
    await expect.poll(() => watchedNow('recorded')).toBeGreaterThan(2)
    await button('Stop recording').click()
    // The restart has to hit a request that is on its way, and not one that is still to be sent.
    await server.stalled()
    await restart()
    await page.locator('#mode-button-audio').hover()
    await page.getByText('Speech To Text').last().click()
    const transcripts = () => page.getByText('What can you see from the lighthouse?', { exact: true }).count()
    const before = await transcripts()
    await button('Retry what failed').click()
    await expect.poll(transcripts).toBe(before + 1)
    await page.locator('#mode-button-chat').click()
    // Neither the recording discarded in the chat nor the one made in the other mode is offered
    // here.
    expect(await page.getByText('Spoken, but not written down yet').count()).toBe(0)
  },
)

speechTest('a recording of half an hour goes to its endpoint, and nothing waits for it', async () => {
  await choosePreset(page, 'Audio', 'Speech To Text')
  const recording = join(app.folders.home, 'silence.wav')
  await writeFile(recording, hum({ seconds: 1 }))
  // `truncate` lengthens the file with zero bytes, so 250 MB needn't be produced in memory here.
  await truncate(recording, LARGE)
  const known = server.requests.length
  await page.locator('#stt-file-upload').setInputFiles(recording)
  const begun = performance.now()
  let longest = 0
  // Until the request has arrived, the app is asked one small question after another. If reading
  // or sending the file blocked the process that answers, one of these would take long, and
  // `longest` would show it.
  while (server.requests.length === known) {
    const asked = performance.now()
    await app.hostApi.getPlatform()
    longest = Math.max(longest, performance.now() - asked)
  }
  // On a busy machine all of it takes longer.
  const whole = performance.now() - begun
  expect(server.requests.at(-1)?.fields.file).toBe(LARGE)
  // The limit grows with the duration: if the whole takes 6 s, one answer may take 4 s, and if it
  // takes 20 s, 10 s. Something that blocks from beginning to end fails once the whole exceeds 4
  // s.
  expect(longest).toBeLessThan(Math.max(4000, whole / 2))
  await page.getByText('silence.wav').waitFor()
})
