/** What the mask editor works on, and the preview of its last result, which the image panel shows after it is closed. */
import { ref } from 'vue'

type MaskEditorMode = 'inpaint' | 'outpaint'

/**
 * Each call creates a state of its own; the dialog store calls it once and so shares one editor.
 */
export function useMaskEditorDialog() {
  const maskEditorDialogVisible = ref(false)
  const maskEditorMode = ref<MaskEditorMode>('inpaint')
  const maskEditorOriginalImageUrl = ref('')
  const maskEditorPreviewImageUrl = ref('')
  const maskEditorIsModified = ref(false)

  function showMaskEditorDialog(mode: MaskEditorMode, originalImageUrl?: string): void {
    maskEditorMode.value = mode
    // Without an address, or with an empty one, the earlier original image stays.
    if (originalImageUrl) maskEditorOriginalImageUrl.value = originalImageUrl
    maskEditorDialogVisible.value = true
  }

  function setMaskEditorPreview(url: string): void {
    maskEditorPreviewImageUrl.value = url
    // Any preview marks the image as modified, whichever address it has.
    maskEditorIsModified.value = true
  }

  // Forgets the original along with the preview, but leaves the mode and an open dialog alone.
  function clearMaskEditorPreview(): void {
    maskEditorOriginalImageUrl.value = ''
    maskEditorPreviewImageUrl.value = ''
    maskEditorIsModified.value = false
  }

  return {
    maskEditorDialogVisible,
    maskEditorMode,
    maskEditorOriginalImageUrl,
    maskEditorPreviewImageUrl,
    maskEditorIsModified,
    showMaskEditorDialog,
    closeMaskEditorDialog: () => {
      // Only hides the editor; the images and the modified mark last until they are cleared.
      maskEditorDialogVisible.value = false
    },
    setMaskEditorOriginalImage: (url: string) => {
      // An existing preview is kept, so a caller that changes the picture has to clear first and
      // set the new original after.
      maskEditorOriginalImageUrl.value = url
    },
    setMaskEditorPreview,
    clearMaskEditorPreview,
  }
}
