/** What the mask editor works on, and the preview of its last result, which the image panel shows after it is closed. */
import { ref } from 'vue'
import { drawOutpaintPreview } from '../../lib/images/outpaintPreview.ts'

export type MaskEditorMode = 'inpaint' | 'outpaint'

export function useMaskEditorDialog() {
  const maskEditorDialogVisible = ref(false)
  const maskEditorMode = ref<MaskEditorMode>('inpaint')
  const maskEditorOriginalImageUrl = ref('')
  const maskEditorPreviewImageUrl = ref('')
  const maskEditorIsModified = ref(false)
  let previewsDrawn = 0

  function showMaskEditorDialog(mode: MaskEditorMode, originalImageUrl?: string): void {
    maskEditorMode.value = mode
    if (originalImageUrl) maskEditorOriginalImageUrl.value = originalImageUrl
    maskEditorDialogVisible.value = true
  }

  function setMaskEditorPreview(url: string): void {
    maskEditorPreviewImageUrl.value = url
    maskEditorIsModified.value = true
  }

  function clearMaskEditorPreview(): void {
    maskEditorOriginalImageUrl.value = ''
    maskEditorPreviewImageUrl.value = ''
    maskEditorIsModified.value = false
  }

  /** Draws the picture anew after the output size or its padding has changed. */
  async function regenerateOutpaintPreview(
    width: number,
    height: number,
    left: number,
    top: number,
    right: number,
    bottom: number,
  ): Promise<void> {
    const original = maskEditorOriginalImageUrl.value
    if (!maskEditorIsModified.value || maskEditorMode.value !== 'outpaint' || !original) return
    const drawing = (previewsDrawn += 1)
    const preview = await drawOutpaintPreview(original, { width, height, left, top, right, bottom })
    // Only the newest one counts, and only while there is something to preview.
    if (preview && drawing === previewsDrawn && maskEditorIsModified.value) maskEditorPreviewImageUrl.value = preview
  }

  return {
    maskEditorDialogVisible,
    maskEditorMode,
    maskEditorOriginalImageUrl,
    maskEditorPreviewImageUrl,
    maskEditorIsModified,
    showMaskEditorDialog,
    closeMaskEditorDialog: () => {
      maskEditorDialogVisible.value = false
    },
    setMaskEditorOriginalImage: (url: string) => {
      maskEditorOriginalImageUrl.value = url
    },
    setMaskEditorPreview,
    clearMaskEditorPreview,
    regenerateOutpaintPreview,
  }
}
