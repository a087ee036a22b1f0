/**
 * Takes what the mask editors make into the workflow. Packing a large picture takes a while, so it happens a moment after the
 * last stroke, one at a time, and only the newest counts; a run waits for it. An edit belongs to the preset that it was made
 * for, also when another one is active by then. Part of the image panel's store.
 */
import { computed, ref, watch } from 'vue'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { fileToDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { readMedia } from '../../lib/images/readMedia.ts'
import type { Mask } from '../../lib/media/masks/mask.ts'
import {
  constrain,
  paddingsOf,
  place,
  roundedCrop,
  scaleOf,
  type Paddings,
  type Placement,
  type Size,
} from '../../lib/media/masks/placement.ts'
import { workOnPicture } from '../../lib/media/pictures/pictureWork.ts'
import { t } from '../../lib/texts.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import type { setUpPanelSettings } from './panelSettings.ts'

/** Between two strokes; only the mask after the last one is stored. */
const PAUSE_MS = 700
/** Kept beside what the workflow gets, so that the picture can be moved on from where it lay. */
const PLACEMENT = '#placement'
const DIRECTION = 'OutpaintDirection'
const EDITED = ['inpaintMask', 'outpaintCanvas'] as const
const SIDES = ['left', 'top', 'right', 'bottom'] as const

interface Edit {
  image: Blob
  preview: Blob | (() => Promise<Blob>)
}

interface StoredPlacement {
  url: string
  source: Size
  placement: Placement
  /** As the user left it, where another size of the output has moved it since. */
  placedByUser?: Placement
}

export function setUpMaskEdits(settings: ReturnType<typeof setUpPanelSettings>) {
  const { comfyInputs, width, height } = settings.members
  const dialogs = useDialogStore()

  const inputOfType = (type: string) => comfyInputs.value.find((input) => input.type === type)
  const sourceUrl = computed(() => String(settings.findInput('Load Image', 'image')?.current ?? ''))
  const canvas = computed((): Size => ({ width: width.value, height: height.value }))
  const outpaintPaddings = computed((): Paddings => {
    const [left, top, right, bottom] = SIDES.map((side) => Number(settings.findInput(DIRECTION, side)?.current) || 0)
    return { left: left!, top: top!, right: right!, bottom: bottom! }
  })

  /* Storing */

  /** What the panel's preview shows. Each variant of a preset has an edit of its own. */
  const previewed = ref<string>()
  let lastStored: string | undefined
  let newest: (() => Promise<void>) | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let storing = Promise.resolve()

  function storeSoon(type: (typeof EDITED)[number], url: string, make: () => Promise<Edit>): void {
    const input = inputOfType(type)
    if (!input) return
    const key = settings.settingsKey.value
    newest = async () => {
      try {
        const { image, preview } = await make()
        const stored = await saveImageToMediaInput(await fileToDataUri(image))
        // Another picture may have been loaded meanwhile.
        if (settings.settingsKey.value === key && sourceUrl.value !== url) return
        settings.saveInput(input.reference, stored, key)
        // A run needn't wait for what only the panel shows, and a large photo takes a while to read.
        void showPreview(preview, stored, url)
      } catch (error) {
        useErrors().report(error, {
          category: 'generation',
          code: 'generation/mask-not-stored',
          userMessage: t('MASK_NOT_STORED'),
        })
      }
    }
    clearTimeout(timer)
    timer = setTimeout(storeNow, PAUSE_MS)
  }

  async function showPreview(preview: Edit['preview'], stored: string, url: string): Promise<void> {
    lastStored = stored
    const isOutdated = () => lastStored !== stored || dialogs.maskEditorOriginalImageUrl !== url
    if (isOutdated()) return
    try {
      const shown = await fileToDataUri(preview instanceof Blob ? preview : await preview())
      if (isOutdated()) return
      dialogs.setMaskEditorPreview(shown)
      previewed.value = stored
    } catch (error) {
      console.warn('The edit can’t be previewed:', error)
    }
  }

  function storeNow(): Promise<void> {
    clearTimeout(timer)
    const store = newest
    newest = null
    if (store) storing = storing.then(store)
    return storing
  }

  /* The two editors */

  function storeMask(mask: Mask, url: string): void {
    storeSoon('inpaintMask', url, async () => ({
      image: await workOnPicture('packMask', { mask }),
      preview: async () => workOnPicture('previewMask', { picture: await readMedia(url), mask }),
    }))
  }

  /** Some workflows take no canvas, only the numbers. */
  const placementKey = () => (inputOfType('outpaintCanvas')?.reference ?? DIRECTION) + PLACEMENT
  /** Where the source picture lies, if it has been placed before. */
  const storedPlacement = computed((): StoredPlacement | undefined => {
    const stored = parse(settings.savedInputs.value?.[placementKey()])
    return stored?.url === sourceUrl.value ? stored : undefined
  })

  function storePlacement(placement: Placement, source: Size, placedByUser?: Placement): void {
    const url = sourceUrl.value
    const size = canvas.value
    const paddings = paddingsOf(placement, size)
    for (const side of SIDES) write(DIRECTION, side, paddings[side])
    write('ScaleImage', 'scale_by', scaleOf(placement, source))
    for (const [name, value] of Object.entries(roundedCrop(placement))) write('CropImage', name, value)
    settings.saveInput(placementKey(), JSON.stringify({ url, source, placement, placedByUser }))
    storeSoon('outpaintCanvas', url, async () =>
      workOnPicture('exportPlacement', { picture: await readMedia(url), placement, canvas: size }),
    )
  }

  function write(title: string, name: string, value: number): void {
    const input = settings.findInput(title, name)
    if (input && input.current !== value) input.current = value
  }

  /**
   * A new size of the output: what the user placed is placed anew, since a run takes what is stored. A size that is being typed
   * passes through tiny ones, so never from what the last one left.
   */
  watch(canvas, ({ width: across, height: down }, before) => {
    const stored = storedPlacement.value
    if (!stored || dialogs.maskEditorDialogVisible || (across === before.width && down === before.height)) return
    const { source, placement, placedByUser: placed = placement } = stored
    const isWhole = placed.crop.width === placed.width && placed.crop.height === placed.height
    const fits = placed.width <= across && placed.height <= down
    storePlacement(isWhole && !fits ? place(source, canvas.value) : constrain(placed, canvas.value), source, placed)
  })

  /** A mask fits the picture that it was painted on, and no other. */
  watch([settings.settingsKey, sourceUrl], ([key, url], [keyBefore, urlBefore]) => {
    if (key !== keyBefore || url === urlBefore || !urlBefore) return
    newest = null
    dialogs.clearMaskEditorPreview()
    for (const type of EDITED) {
      const input = inputOfType(type)
      if (input?.current) input.current = undefined
    }
  })

  return {
    /** Also what is painted while the last one is being stored. */
    async whenStored(): Promise<void> {
      do await storeNow()
      while (newest)
    },
    members: {
      maskSourceUrl: sourceUrl,
      maskedImageUrl: computed(() => String(inputOfType('inpaintMask')?.current ?? '')),
      isEditPreviewed: computed(() =>
        EDITED.some((type) => previewed.value !== undefined && inputOfType(type)?.current === previewed.value),
      ),
      outpaintPaddings,
      storedPlacement,
      storeMask,
      storePlacement: (placement: Placement, source: Size) => storePlacement(placement, source),
      storeEditsNow: storeNow,
    },
  }
}

function parse(text: unknown): StoredPlacement | undefined {
  if (typeof text !== 'string') return undefined
  try {
    const stored: unknown = JSON.parse(text)
    return isRecord(stored) && isRecord(stored.placement) && isRecord(stored.source)
      ? (stored as unknown as StoredPlacement)
      : undefined
  } catch {
    return undefined
  }
}
