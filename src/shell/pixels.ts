import type { Size } from './desktop.ts'
import type { Picture } from './png.ts'

/** Four bytes a pixel as window systems give them: blue, green, red, and one that carries nothing. */
interface ScreenImage extends Size {
  data: Uint8Array
}

/** At most this many pixels of the original, each way, make one of a smaller picture: more can't be seen. */
const MOST_SAMPLES = 4

/** Turns the colours round and makes the picture small enough to fit; never larger than it is. */
export function fitPixels({ width, height, data }: ScreenImage, fit: Size): Picture {
  const scale = Math.min(1, fit.width / width, fit.height / height)
  const [columns, rows] = [width, height].map((length) => Math.max(1, Math.round(length * scale)))
  const pixels = new Uint8Array(columns! * rows! * 3)
  const samplesOf = (index: number, count: number, length: number) => {
    const [start, end] = [Math.floor((index * length) / count), Math.floor(((index + 1) * length) / count)]
    const step = Math.max(1, (end - start) / MOST_SAMPLES)
    const samples: number[] = []
    for (let sample = start; sample < end; sample += step) samples.push(Math.floor(sample))
    return samples
  }
  const samplesByColumn = Array.from({ length: columns! }, (_, column) =>
    samplesOf(column, columns!, width).map((x) => x * 4),
  )

  let target = 0
  for (let row = 0; row < rows!; row += 1) {
    const lines = samplesOf(row, rows!, height).map((y) => y * width * 4)
    for (const samples of samplesByColumn) {
      let [r, g, b] = [0, 0, 0]
      for (const line of lines) {
        for (const sample of samples) {
          b += data[line + sample]!
          g += data[line + sample + 1]!
          r += data[line + sample + 2]!
        }
      }
      const count = lines.length * samples.length
      pixels[target++] = r / count
      pixels[target++] = g / count
      pixels[target++] = b / count
    }
  }
  return { width: columns!, height: rows!, pixels }
}
