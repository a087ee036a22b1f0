/*
 * Checks through the panel's store that masks and placements stay with the preset and picture they
 * were made for. open() leaves "Inpaint" chosen and a.png loaded. Packing a mask hangs until
 * finishPacking() releases it, so a test can start storeEditsNow(), switch the preset or picture,
 * and only then let the edit be stored.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { emptyMask } from '../../lib/media/masks/mask.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { useDialogStore } from '../dialog.ts'
import { usePresets } from '../presets.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

/** The masks that the thread for pictures is to pack, each answered when the test says so. */
const packed: (() => void)[] = []
vi.mock(import('../../lib/images/readMedia.ts'), () => ({ readMedia: async () => new Blob() }))
vi.mock(import('../../lib/media/pictures/pictureWork.ts'), () => ({
  workOnPicture: (async (kind: string, { mask }: { mask: { width: number } }) => {
    // Leaves its resolver in the list and waits; work of any other kind is answered at once.
    if (kind === 'packMask') await new Promise<void>((settle) => packed.push(settle))
    // The file's content is the width of its mask as text, so a test can tell by "2" which of its
    // masks was stored.
    return new Blob([String(mask.width)], { type: 'image/png' })
  }) as never,
}))

const picture = (type: string, nodeTitle: string) => ({
  ...{ type, label: nodeTitle, nodeTitle, nodeInput: 'image' },
  ...{ displayed: true, modifiable: true },
})
/**
 * The order matters: load() writes to the first input and mask() reads the second.
 */
const inpaint = (name: string) =>
  comfyPreset(name, {
    category: 'edit-images',
    settings: [picture('image', 'Load Image'), picture('inpaintMask', 'Mask')] as ComfyUiPreset['settings'],
  })

/**
 * Has no mask input. Its four numbers share a node title and differ only by nodeInput.
 */
const outpaint = comfyPreset('Numbers', {
  category: 'edit-images',
  settings: [
    picture('image', 'Load Image'),
    ...['left', 'top', 'right', 'bottom'].map((side) => ({
      ...picture('number', 'OutpaintDirection'),
      nodeInput: side,
    })),
  ] as ComfyUiPreset['settings'],
})

async function open() {
  const stored: string[] = []
  freshWindow({
    reloadPresets: () => asFiles(inpaint('Inpaint'), inpaint('Other'), outpaint),
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'preferences:read': () => ({ success: true, sections: {} }),
    getComfyUIModels: () => [],
    // push() returns the new length, so the first upload is named input/1.png while its decoded
    // content goes into the list.
    saveImageToMediaInput: (uri) => `input/${stored.push(atob(String(uri).split(',')[1]!))}.png`,
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  await vi.dynamicImportSettled()
  await flushPromises()
  const choose = async (name: string) => {
    // The name has to change first, since the settings are loaded for whichever preset is active.
    usePresets().activePresetName = name
    panel.loadSettingsForActivePreset()
    await flushPromises()
  }
  await choose('Inpaint')
  const load = async (url: string) => {
    panel.comfyInputs[0]!.current = url
    await flushPromises()
  }
  await load('zmbx-media://media/a.png')
  return { panel, stored, choose, load, mask: () => panel.comfyInputs[1]!.current }
}

// Empties the array in place, because the mock holds on to this one. A resolver left by an earlier
// test would otherwise be released in place of the current one.
beforeEach(() => void packed.splice(0))

/**
 * Takes the promise of storeEditsNow() still pending: to await it before this call would wait for
 * ever. The resolver appears only once packing has begun, hence the poll.
 */
async function finishPacking(stored: Promise<void>) {
  await expect.poll(() => packed).not.toEqual([])
  packed.shift()!()
  await stored
}

test('of quick strokes the last one is stored, for the preset that it was painted in', async () => {
  const { panel, stored, choose, mask } = await open()
  panel.storeMask(emptyMask(1, 1), 'zmbx-media://media/a.png')
  panel.storeMask(emptyMask(2, 1), 'zmbx-media://media/a.png')
  const storing = panel.storeEditsNow()
  await choose('Other')
  await finishPacking(storing)
  // Only the mask of width 2 was uploaded, and "Other", active when it was finished, has none. The
  // file turns up once "Inpaint" is chosen again.
  expect([stored, mask()]).toEqual([['2'], undefined])
  await choose('Inpaint')
  expect(mask()).toBe('zmbx-media://media/input/1.png')
})

test('the panel shows an edit only where the workflow gets it', async () => {
  const { panel, choose } = await open()
  useDialogStore().setMaskEditorOriginalImage('zmbx-media://media/a.png')
  panel.storeMask(emptyMask(1, 1), 'zmbx-media://media/a.png')
  await finishPacking(panel.storeEditsNow())
  await expect.poll(() => panel.isEditPreviewed).toBe(true)
  const shown = [panel.isEditPreviewed]
  await choose('Other')
  shown.push(panel.isEditPreviewed)
  await choose('Inpaint')
  expect([...shown, panel.isEditPreviewed]).toEqual([true, false, true])
})

test('a mask goes with its picture, also one that is still being stored', async () => {
  const { panel, load, mask } = await open()
  panel.storeMask(emptyMask(1, 1), 'zmbx-media://media/a.png')
  await finishPacking(panel.storeEditsNow())
  expect(mask()).toBeTruthy()
  useDialogStore().setMaskEditorOriginalImage('zmbx-media://media/a.png')
  panel.storeMask(emptyMask(2, 1), 'zmbx-media://media/a.png')
  const storing = panel.storeEditsNow()
  // The picture changes while its second mask is being packed. When that is finished, it must not
  // land on b.png.
  await load('zmbx-media://media/b.png')
  await finishPacking(storing)
  expect([mask(), useDialogStore().maskEditorOriginalImageUrl]).toEqual([undefined, ''])
})

test('a workflow that takes only numbers gets new ones with a new size', async () => {
  const { panel, choose, load } = await open()
  await choose('Numbers')
  await load('zmbx-media://media/a.png')
  const [source, whole] = [
    { width: 100, height: 100 },
    { x: 0, y: 0, width: 100, height: 100 },
  ]
  // The picture is 100 wide and starts at 400, which leaves 12 on the right: 400 + 100 + 12 = 512.
  // In height it is 0 + 100 + 412 = 512.
  panel.storePlacement({ ...whole, x: 400, crop: whole }, source)
  const seen = [panel.outpaintPaddings]
  // At 400 the picture would lie outside a width of 300, so it moves to 200, where 200 + 100 fills
  // the width. The height keeps its paddings.
  panel.width = 300
  await flushPromises()
  expect([...seen, panel.outpaintPaddings]).toEqual([
    { left: 400, top: 0, right: 12, bottom: 412 },
    { left: 200, top: 0, right: 0, bottom: 412 },
  ])
})

test('while another size is typed, the placed picture keeps its own', async () => {
  const { panel, choose, load } = await open()
  await choose('Numbers')
  await load('zmbx-media://media/a.png')
  const placement = { ...{ x: 100, y: 50, width: 300, height: 150 }, crop: { x: 0, y: 0, width: 300, height: 150 } }
  panel.storePlacement(placement, { width: 600, height: 300 })
  // These are the values a field passes through while 1280 is typed. The first three are narrower
  // than the picture's 300, and fitting the stored placement to them would lose its size for good.
  for (const typed of [1, 12, 128, 1280]) {
    panel.width = typed
    await flushPromises()
  }
  expect(panel.storedPlacement?.placement).toEqual(placement)
})
