/** Puts a picture from outside into the workflow of an image mode, and into its gallery. */
import { codedTextOf } from '../../../common/lib/codedTexts.ts'
import type { ArtifactRunMode } from '../../../common/types/media.ts'
import { say } from '../../lib/codedTexts.ts'
import { fileToDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { toast } from '../toast.ts'

export function useReferenceImage(): (file: File) => Promise<void> {
  const presets = usePresets()
  const prompt = usePromptStore()

  return async (file) => {
    try {
      const { imagePanel } = laterStores
      if (!imagePanel) return
      const preset = presets.activePresetWithVariant
      const input = imagePanel.comfyInputs.find(({ type }) => type === 'image')
      if (!input) return void toast.error(t('PROMPT_ATTACH_NO_INPUT'))
      const { fitReference } = await import('../../lib/media/fitReference.ts')
      const { asReferencePicture } = await import('../../lib/images/drawing.ts')
      const imageUrl = await saveImageToMediaInput(
        await fitReference(
          await fileToDataUri(await asReferencePicture(file)),
          preset?.type === 'comfy' ? preset : undefined,
          input.nodeTitle,
          imagePanel,
        ),
      )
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
        userMessage: say(codedTextOf(error), t('PROMPT_IMAGE_LOAD_FAILED')),
      })
    }
  }
}
