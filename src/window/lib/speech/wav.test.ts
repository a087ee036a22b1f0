/*
 * Checks that recordings become whole WAV files, are cut in silence, and are refused when they
 * hold no sound.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { hum, secondsOf } from '../../../../tests/fakes/sound.ts'
import { convertToWav, findPause } from './wav.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a long recording is unpacked a minute at a time, and comes whole', async () => {
  const minutes: number[] = []
  vi.stubGlobal(
    'OfflineAudioContext',
    class {
      async decodeAudioData(file: ArrayBuffer) {
        const seconds = secondsOf(new Uint8Array(file))
        minutes.push(Math.round(seconds) / 60)
        // As many samples as the piece has seconds at 16,000 each, so that the length of the
        // result shows whether a piece was lost.
        const samples = new Float32Array(seconds * 16_000)
        return { numberOfChannels: 1, sampleRate: 16_000, length: samples.length, getChannelData: () => samples }
      }
    },
  )
  // 150 seconds make pieces of 60, 60 and 30, which are the 1, 1 and 0.5 minutes expected below.
  const wav = await convertToWav(new Blob([hum({ seconds: 150, rate: 8000, channels: 2 })]))
  expect([minutes, Math.round(secondsOf(new Uint8Array(await wav.arrayBuffer())))]).toEqual([[1, 1, 0.5], 150])
})

test('a recording is cut where nobody speaks', async () => {
  const file = hum({ seconds: 12 })
  const second = file.length / 12
  // Silence from second 8 to 9. The middle of the quietest third lies within it, hence 8 after
  // rounding down.
  file.fill(0, 8 * second, 9 * second)
  expect(Math.floor(await findPause(new Blob([file]), 2))).toBe(8)
})

test('a file without sound says so', async () => {
  await expect(convertToWav(new Blob(['<html>']))).rejects.toThrow('This file has no sound that can be read')
})
