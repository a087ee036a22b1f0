/*
 * Plays the preset menu, the prompt and the media run through against a fake messenger and a
 * mocked runner, while the presets, the turns and the request code are the real ones. `open`
 * builds a fresh window and returns handles on what was said, which buttons appeared and what the
 * runner was asked for. The tests then act as a person at a `place`, calling `showPicker`,
 * `choose` and `takePrompt` in the order in which messages and taps would arrive. Time is faked,
 * so a menu runs out only once a test advances the clock and calls `expire`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ArtifactRunResult, MediaItem } from '../../../common/types/media.ts'
import { createChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { usePresets } from '../presets.ts'
import { createImageRequests, type MediaRunner } from './imageRequests.ts'
import { createRemoteTurns } from './remoteTurns.ts'

/**
 * The emoji fills the UTF-16 units 29 and 30, so a plain cut after 29 would halve it. With the
 * callback prefix the name takes 14 + 28 + 4 + 16 = 62 bytes, just within the limit of 64.
 */
const LONG = `${'x'.repeat(28)}😀 with more words`

// `Date` is faked with the timers because deadlines are compared with `Date.now()`. Promises stay
// real, so awaited steps go on by themselves.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearInterval', 'Date'] }))
afterEach(() => void vi.useRealTimers())

const done = (...items: Partial<MediaItem>[]) => ({ state: 'completed', items }) as ArtifactRunResult

async function open(
  result: ArtifactRunResult | Promise<ArtifactRunResult> = done({ type: 'image', imageUrl: 'a.png' }),
) {
  freshWindow({
    // Only the first two reach the menu. Thirty times `ü` is 60 bytes, 74 with the prefix; the
    // other three fall to the picker flag, the category and the gate.
    reloadPresets: () =>
      asFiles(
        comfyPreset('Fast'),
        comfyPreset(LONG),
        comfyPreset('ü'.repeat(30)),
        comfyPreset('Sliders', { excludeFromHomeAgentPicker: true }),
        comfyPreset('Editor', { category: 'edit-images' }),
        // Can be installed here, and isn't.
        comfyPreset('Spoken', { requiresService: 'whisper-backend' }),
      ),
  })
  await usePresets().init()
  const messenger = fakeMessenger()
  const turns = createRemoteTurns(
    createChannelQuestions(() => {}),
    () => true,
  )
  const run = vi.fn<MediaRunner['run']>(async () => result)
  const phase = { state: 'generating' }
  const labels: string[] = []
  const keyboard = messenger.adapter.keyboard
  // Notes the labels and still calls the original, so that `buttons()` goes on seeing the callback
  // data.
  messenger.adapter.keyboard = (text, rows) => {
    labels.push(...rows.flat().map((button) => button.text))
    return keyboard(text, rows)
  }
  const drafts: string[] = []
  // The final text lands in `said` beside the sent media, which lets a test check their order.
  messenger.adapter.createDraftStream = () => ({
    update: (text) => void drafts.push(text),
    cancel: () => {},
    finalize: async (text) => void messenger.said.push(`final: ${text}`),
  })
  const images = createImageRequests({
    threads: { bringForward: () => 'key' },
    turns,
    runner: async () => ({ run, phase: () => phase }),
    sendMedium: async (_place, { url }, caption) => void messenger.said.push(`${url}: ${caption}`),
  })
  return { ...messenger, images, place: { adapter: messenger.adapter }, run, turns, labels, drafts, phase }
}

test('a prompt, a tap, a picture', async () => {
  const { images, place, run, said, labels, buttons } = await open()
  await images.showPicker(place, 'a red fox')
  expect(labels).toEqual(['Fast', `${'x'.repeat(28)}…`, '✖ Cancel'])
  expect(buttons()).toEqual(['imgGen:preset:Fast', `imgGen:preset:${LONG}`, 'imgGen:cancel'])
  // Words beside an open menu are taken but don't replace its prompt: the run below still gets 'a
  // red fox'.
  expect(await images.takePrompt(place, 'hello?', false)).toBe(true)
  await images.choose(place, 'Fast')
  expect(run.mock.calls[0]?.[0]).toEqual({ mediaType: 'image', workflow: 'Fast', prompt: 'a red fox' })
  expect(said.slice(-2)).toEqual(['final: <i>🎨 Generated using preset Fast</i>', 'a.png: a red fox'])
  expect(await images.takePrompt(place, 'thanks', false)).toBe(false)
})

test('without a prompt the next message is one, for five minutes', async () => {
  const { images, place, run, said } = await open()
  await images.showPicker(place, '')
  await images.choose(place, 'Fast')
  expect(said.at(-1)).toContain('Now send your prompt')
  expect(await images.takePrompt(place, '[image]', true)).toBe(true)
  expect(run).not.toHaveBeenCalled()
  // One second short of the five minutes counted from `choose`. The bare picture above neither
  // closed the menu nor renewed its deadline.
  vi.advanceTimersByTime(299_000)
  images.expire()
  expect(await images.takePrompt(place, 'a fox', false)).toBe(true)
  expect(run).toHaveBeenCalledTimes(1)
  await images.choose(place, 'Fast')
  vi.advanceTimersByTime(301_000)
  images.expire()
  expect(await images.takePrompt(place, 'a fox', false)).toBe(false)
  await images.cancel(place)
  expect(said.at(-1)).toBe('reply: Nothing to cancel.')
})

test.each([
  ['on another channel', { kind: 'slack' as const }, undefined],
  ['on somebody else’s phone', {}, { chatId: 'another phone' }],
])('an open menu takes nothing of what is written %s', async (_, kind, meta) => {
  const { images, place, run } = await open()
  // A menu belongs to one person on one channel, so a change of either the kind or the chat must
  // miss it, in both phases: before the preset is tapped and after.
  const elsewhere = { adapter: { ...place.adapter, ...kind }, meta }
  await images.showPicker(place, '')
  expect(await images.takePrompt(elsewhere, 'Is the oven off?', false)).toBe(false)
  await images.choose(place, 'Fast')
  expect(await images.takePrompt(elsewhere, 'And the light?', false)).toBe(false)
  await images.takePrompt(place, 'a fox', false)
  expect(run.mock.calls.map(([{ prompt }]) => prompt)).toEqual(['a fox'])
})

test.each([
  [{ state: 'failed', items: [], error: 'No <memory>' }, ['reply: ⚠️ Image generation failed: No &lt;memory&gt;']],
  [
    { state: 'failed', items: [], error: 'ENOSPC', coded: { code: 'file/disk-full' } },
    ['reply: ⚠️ Image generation failed: The disk is full.'],
  ],
  [{ state: 'completed', items: [] }, ['reply: ⚠️ Image generation did not produce any images.']],
  [{ state: 'cancelled', items: [] }, ['reply: ✖ Image generation cancelled.']],
] as [ArtifactRunResult, string[]][])('a run that ends as %o', async (result, words) => {
  const { images, place, said, turns } = await open(result)
  await images.showPicker(place, 'a fox')
  // Forgets the menu's own messages, so that only the words about the outcome are compared.
  said.length = 0
  await images.choose(place, 'Fast')
  expect([said, turns.isActive()]).toEqual([words, false])
})

test('a run can be stopped from where it was asked for', async () => {
  const { images, place, run, said, turns } = await open()
  run.mockImplementationOnce(
    (_, { abortSignal }) =>
      new Promise((resolve) =>
        abortSignal.addEventListener('abort', () => resolve({ state: 'cancelled', items: [] }), { once: true }),
      ),
  )
  await images.showPicker(place, 'a fox')
  const isOver = images.choose(place, 'Fast')
  // `choose` awaits several steps before it reaches the runner; a stop sent earlier could find no
  // turn to end.
  await expect.poll(() => run).toHaveBeenCalled()
  expect(turns.stop({ ...place, meta: { chatId: 'another phone' } })).toBe(false)
  expect(turns.stop(place)).toBe(true)
  await isOver
  expect([said.at(-1), turns.isActive()]).toEqual(['reply: ✖ Image generation cancelled.', false])
})
