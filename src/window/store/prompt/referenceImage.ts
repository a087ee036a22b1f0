/** Puts a picture from outside into the workflow of an image mode, and into its gallery. */
import type { ArtifactRunMode } from '../../../common/types/media.ts'
import { fileToDataUri, fitReferenceDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { referencePixelBudget } from '../../lib/presets/referenceFit.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'

export function useReferenceImage(): (file: File) => Promise<void> {
  const presets = usePresets()
  const prompt = usePromptStore()

  return async (file) => {
    try {
      const { imagePanel } = laterStores
      if (!imagePanel) return
      const preset = presets.activePresetWithVariant
      const workflow = preset?.type === 'comfy' ? preset.comfyUiApiWorkflow : undefined
      const budget = referencePixelBudget(preset?.category, imagePanel.width, imagePanel.height)
      const imageUrl = await saveImageToMediaInput(
        await fitReferenceDataUri(await fileToDataUri(file), workflow, budget),
      )
      const input = imagePanel.comfyInputs.find(({ type }) => type === 'image')
      if (!input) return
      input.current = imageUrl

      const mode: ArtifactRunMode = prompt.currentMode === 'video' ? 'video' : 'imageEdit'
      const id = crypto.randomUUID()
      imagePanel.addGalleryItem({
        id,
        type: 'image',
        mode,
        state: 'done',
        imageUrl,
        fromImageGen: true,
        settings: {},
        createdAt: Date.now(),
      })
      imagePanel[mode === 'video' ? 'selectedVideoId' : 'selectedEditedImageId'] = id
      if (prompt.currentMode === 'imageGen') prompt.setCurrentMode('imageEdit')
    } catch (error) {
      useErrors().report(error, {
        category: 'inference',
        code: 'inference/image-load-failed',
        userMessage: t('PROMPT_IMAGE_LOAD_FAILED'),
      })
    }
  }
}
