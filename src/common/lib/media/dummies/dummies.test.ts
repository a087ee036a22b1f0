/*
 * The presets must come out of their schema unchanged, and the 3D file is read back byte by byte
 * against the layout of its container.
 */
import { expect, test } from 'vitest'
import { PresetSchema } from '../../../types/preset.ts'
import { buildDummyGlb } from './dummyGlb.ts'
import { devPresets } from './dummyPresets.ts'

test('the workflows for developers are presets like any other', () => {
  for (const preset of devPresets) expect(PresetSchema.parse(preset)).toEqual(preset)
})

test('the 3D file is a whole binary glTF with one pyramid', async () => {
  const bytes = Buffer.from(await buildDummyGlb().arrayBuffer())
  const jsonLength = bytes.readUInt32LE(12)
  // The JSON starts at byte 20, after a file header of 12 bytes and a chunk header of 8.
  const binary = 20 + jsonLength
  expect([bytes.toString('latin1', 0, 4), bytes.readUInt32LE(4), bytes.readUInt32LE(8)]).toEqual([
    'glTF',
    2,
    bytes.length,
  ])
  expect([jsonLength % 4, bytes.toString('latin1', 16, 20)]).toEqual([0, 'JSON'])
  // 96 bytes are 5 corners of 12 bytes and 18 indices of 2.
  expect([bytes.readUInt32LE(binary), bytes.toString('latin1', binary + 4, binary + 8)]).toEqual([96, 'BIN\0'])
  expect(bytes.length).toBe(binary + 8 + 96)
  expect(JSON.parse(bytes.toString('utf8', 20, binary)).accessors).toMatchObject([{ count: 5 }, { count: 18 }])
  expect([bytes.readFloatLE(binary + 8), bytes.readUInt16LE(bytes.length - 2)]).toEqual([-0.5, 0])
})
