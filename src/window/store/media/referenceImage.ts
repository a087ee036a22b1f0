/**
 * Puts the picture that was chosen in the gallery into the workflow that edits or animates it. On a guided Shared Use station
 * each edit preset starts with a picture made for it. Part of the image panel's store.
 */
import { watch } from 'vue'
import { imageUrlToDataUri } from '../../lib/images/images.ts'
import { referenceSlotToFill } from '../../lib/presets/referenceFit.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { isDemoPicture, pictureFor, populateImageEditHistory } from '../sharedUse/demoPictures.ts'
import type { setUpGallery } from './gallery.ts'
import type { setUpPanelSettings } from './panelSettings.ts'

export function setUpReferenceImage(
  { members: gallery }: ReturnType<typeof setUpGallery>,
  { members: panel }: ReturnType<typeof setUpPanelSettings>,
) {
  // Read anew at each use, because the panel replaces these entries after every write.
  const imageInputs = () => panel.comfyInputs.value.filter(({ type }) => type === 'image')

  function syncSelectedReferenceImage(): void {
    const category = panel.activePreset.value?.category
    // Edit and video presets have separate selections. Other categories, and a selection of
    // nothing, give null and leave the inputs alone.
    const selected =
      category === 'edit-images'
        ? gallery.selectedEditedImageId.value
        : category === 'create-videos'
          ? gallery.selectedVideoId.value
          : null
    if (selected === null) return
    const item = gallery.generatedImages.value.find(({ id }) => id === selected)
    // A result of editing is selected the same way but lacks `fromImageGen`; without this check it
    // would replace the picture it was made from.
    if (item?.type !== 'image' || !item.fromImageGen) return
    const slots = imageInputs()
    // The answer is an index into exactly this list, so the same `slots` has to be used for
    // writing.
    const slot = referenceSlotToFill(
      slots.map(({ optional, current }) => ({ optional, value: current })),
      item.imageUrl,
    )
    if (slot !== undefined) slots[slot]!.current = item.imageUrl
  }
  // Watches the name, so a new preset object under the same name doesn't put the picture in again.
  watch(
    [gallery.selectedEditedImageId, gallery.selectedVideoId, () => panel.activePreset.value?.name],
    syncSelectedReferenceImage,
  )

  /** A visitor has chosen another picture to edit than the station's. */
  function isOwnPictureChosen(): boolean {
    const item = gallery.generatedImages.value.find(({ id }) => id === gallery.selectedEditedImageId.value)
    // Station pictures in the history are marked `fromImageGen` too; their source tells them
    // apart.
    return item?.type === 'image' && item.fromImageGen === true && !isDemoPicture(item.sourceImageUrl)
  }

  async function showDemoPicture(): Promise<void> {
    const preset = panel.activePreset.value
    if (!useDemoMode().guidance || preset?.category !== 'edit-images') return
    const picture = pictureFor(preset.name)
    const data = await imageUrlToDataUri(picture)
    // Asked after the wait, because the visitor may have chosen a picture meanwhile.
    if (isOwnPictureChosen()) return
    const [first] = imageInputs()
    // Another preset may be active by now, and its first slot must not get this one's picture.
    if (first && panel.activePreset.value === preset) first.current = data
    // Settings are loaded repeatedly; without this the history would be filled again each time.
    const isThere = gallery.generatedImages.value.some(
      (item) =>
        item.type === 'image' && item.mode === 'imageEdit' && item.fromImageGen && item.sourceImageUrl === picture,
    )
    if (!isThere) await populateImageEditHistory(gallery, preset.name)
  }

  return { syncSelectedReferenceImage, showDemoPicture }
}
