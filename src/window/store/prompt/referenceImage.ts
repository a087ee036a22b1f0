/** Puts a picture from outside into the workflow of an image mode, and into its gallery. */
import { codedTextOf } from '../../../common/lib/codedTexts.ts'
import { say } from '../../lib/codedTexts.ts'
import { asReferencePicture } from '../../lib/images/drawing.ts'
import { fileToDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { fitReference } from '../../lib/media/fitReference.ts'
import { t } from '../../lib/texts.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { toast } from '../toast.ts'

/**
 * The picture goes from file to reference picture, to data URI, to a fitted version, and only then
 * to storage, whose URL is what the workflow and the gallery get. Failures on the way are reported
 * here, so callers needn't catch them.
 */
export async function attachReference(file: File): Promise<void> {
  const prompt = usePromptStore()
  try {
    const imagePanel = await whenThere('imagePanel')
    const preset = usePresets().activePresetWithVariant
    const input = imagePanel.comfyInputs.find(({ type }) => type === 'image')
    // Checked before anything is converted or saved, so a workflow without an image input leaves
    // no stored file behind.
    if (!input) return void toast.error(t('PROMPT_ATTACH_NO_INPUT'))
    const imageUrl = await saveImageToMediaInput(
      await fitReference(
        await fileToDataUri(await asReferencePicture(file)),
        preset?.type === 'comfy' ? preset : undefined,
        input.nodeTitle,
        imagePanel,
      ),
    )
    input.current = imageUrl

    // Filed by the mode that is on screen now. A picture attached in imageGen counts as imageEdit,
    // the mode that the next line switches to; video stays video.
    imagePanel.addReferenceImage(imageUrl, prompt.currentMode === 'video' ? 'video' : 'imageEdit')
    if (prompt.currentMode === 'imageGen') prompt.setCurrentMode('imageEdit')
  } catch (error) {
    useErrors().report(error, {
      category: 'inference',
      code: 'inference/image-load-failed',
      userMessage: say(codedTextOf(error), t('PROMPT_IMAGE_LOAD_FAILED')),
    })
  }
}
