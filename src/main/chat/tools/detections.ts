/** Draws what a model has found in a picture into that picture. A page does it: it knows every format and every script. */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { findTurnSourceImage } from './sourceImage.ts'
import type { ChatToolBody } from './toolSet.ts'

/** Runs a script in an empty page that nobody sees, and gives its value. */
export type RunInPage = (script: string) => Promise<unknown>

interface Detection {
  label: string
  /** Left, top, right, bottom, from 0 to 1. */
  box: number[]
}

/** Clear on photographs, and told apart by people who see few colours. */
const COLOURS = ['#ffb000', '#0a84ff', '#dc267f', '#00a676', '#785ef0', '#fe6100']

export function createDetectionsTool(runInPage: RunInPage): ChatToolBody {
  return async (input, { messages }, { request, readMedia }) => {
    const detections = readDetections(input)
    const source = findTurnSourceImage(messages, request.messages)
    if (source === undefined) {
      throw new Error('No image found in conversation. Please upload an image or generate one first.')
    }
    const picture = source.startsWith('data:') ? source : await readMedia(source)
    const annotatedImageUrl = await runInPage(drawingScript(picture, detections))
    return {
      annotatedImageUrl,
      message: `Marked ${detections.length} ${detections.length === 1 ? 'object' : 'objects'}.`,
    }
  }
}

/** A box that has no area, or lies outside the picture, is left out. */
export function readDetections(input: unknown): Detection[] {
  const listed = isRecord(input) && Array.isArray(input.detections) ? input.detections : []
  return listed.flatMap((detection): Detection[] => {
    if (!isRecord(detection) || !Array.isArray(detection.box)) return []
    const box = detection.box.map((place) => Math.min(1, Math.max(0, Number(place) / 1000)))
    const [left, top, right, bottom] = box
    return right > left && bottom > top ? [{ label: String(detection.label ?? ''), box }] : []
  })
}

function drawingScript(picture: string, detections: Detection[]): string {
  const labels = [...new Set(detections.map(({ label }) => label))]
  const marks = detections.map((detection) => ({
    ...detection,
    colour: COLOURS[labels.indexOf(detection.label) % COLOURS.length],
  }))
  return `(async () => {
    const picture = new Image()
    picture.src = ${JSON.stringify(picture)}
    await picture.decode()
    const { naturalWidth: width, naturalHeight: height } = picture
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    const pen = canvas.getContext('2d')
    pen.drawImage(picture, 0, 0)
    const line = Math.max(2, Math.round(Math.max(width, height) / 300))
    const letters = Math.max(12, line * 7)
    pen.font = letters + 'px system-ui, sans-serif'
    pen.textBaseline = 'middle'
    for (const { label, box, colour } of ${JSON.stringify(marks)}) {
      const [left, right] = [box[0] * width, box[2] * width]
      const [top, bottom] = [box[1] * height, box[3] * height]
      pen.strokeStyle = pen.fillStyle = colour
      pen.lineWidth = line
      pen.strokeRect(left + line / 2, top + line / 2, right - left - line, bottom - top - line)
      const strip = letters * 1.5
      pen.fillRect(left, top, Math.min(width - left, pen.measureText(label).width + letters), strip)
      pen.fillStyle = '#000'
      pen.fillText(label, left + letters / 2, top + strip / 2)
    }
    return canvas.toDataURL('image/png')
  })()`
}
