/** Stores pictures and clips, and makes them parts of the next message. Loads with the first of them. */
import type { FileUIPart } from 'ai'
import { createAppError } from '../../../common/lib/appErrors.ts'
import { codedTextOf } from '../../../common/lib/codedTexts.ts'
import type { AppError } from '../../../common/types/errors.ts'
import { say } from '../../lib/codedTexts.ts'
import { asModelPicture } from '../../lib/images/drawing.ts'
import { fileToDataUri, saveAudioToMediaInput, saveImageToMediaInput } from '../../lib/images/images.ts'
import { t } from '../../lib/texts.ts'

/** One that can't be attached doesn't keep the others out; `refusal` names them all. */
export async function storePictures(images: readonly File[]): Promise<{ parts: FileUIPart[]; refusal?: AppError }> {
  const parts: FileUIPart[] = []
  const refused: string[] = []
  let cause: unknown
  // One after another: unpacked, each photo takes 50 MB.
  for (const image of images) {
    try {
      const picture = await asModelPicture(image)
      const url = await saveImageToMediaInput(await fileToDataUri(picture))
      parts.push({ type: 'file', mediaType: picture.type, url, filename: image.name })
    } catch (error) {
      refused.push(notAttached(image, error))
      cause = error
    }
  }
  if (refused.length === 0) return { parts }
  const code = 'inference/image-attach-failed'
  return { parts, refusal: createAppError({ category: 'inference', code, userMessage: refused.join('\n'), cause }) }
}

export async function storeClip(clip: File): Promise<FileUIPart> {
  try {
    const url = await saveAudioToMediaInput(clip)
    return { type: 'file', mediaType: clip.type, url, filename: clip.name }
  } catch (cause) {
    const code = 'inference/audio-attach-failed'
    throw createAppError({ category: 'inference', code, userMessage: notAttached(clip, cause), cause })
  }
}

/** A full disk must not look like a damaged picture. */
function notAttached({ name }: File, cause: unknown): string {
  return [t('PROMPT_ATTACH_FAILED', { name }), say(codedTextOf(cause), '')].join(' ').trimEnd()
}
