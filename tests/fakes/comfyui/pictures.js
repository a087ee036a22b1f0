/**
 * The pictures that the program beside this file makes. What a model would paint becomes a small landscape whose colours
 * come from the prompt and the seed, so that two runs can be told apart with the eye.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { crc32 } from 'node:zlib'
import sharp from 'sharp'

export const solid = (width, height, color) =>
  sharp({ create: { width, height, channels: 3, background: `#${color.toString(16).padStart(6, '0')}` } })
    .png()
    .toBuffer()

export const invert = (picture) => sharp(picture).removeAlpha().negate({ alpha: false }).png().toBuffer()

export const scale = (picture, width, height) => sharp(picture).resize(width, height, { fit: 'fill' }).png().toBuffer()

export const withAlphaOf = async (picture, mask) =>
  sharp(picture)
    .removeAlpha()
    .joinChannel(await sharp(mask).extractChannel('alpha').toBuffer())
    .png()
    .toBuffer()

export const sizeOf = async (picture) => {
  const { width, height } = await sharp(picture).metadata()
  return { width, height }
}

/** With a source the painting is that picture in another light. */
export async function paint({ width, height, text = '', seed = 0, source }) {
  const digest = createHash('sha256').update(`${text}|${seed}`).digest()
  const hue = Math.round((digest[0] * 360) / 256)
  if (source)
    return sharp(source).removeAlpha().resize(width, height, { fit: 'fill' }).modulate({ hue }).png().toBuffer()
  const hill = (at, light) => {
    const top = height * (at + digest[light] / 1500)
    const bend = height * (digest[light + 1] / 700 - 0.18)
    return `<path fill="hsl(${hue + light * 9} 42% ${46 - light * 5}%)" d="M0 ${top} Q${width / 2} ${top + bend} ${width} ${top - bend / 2} V${height} H0Z"/>`
  }
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="sky" x2="0" y2="1"><stop stop-color="hsl(${hue + 150} 55% 42%)"/><stop offset=".7" stop-color="hsl(${hue + 30} 80% 82%)"/></linearGradient></defs>
    <rect width="100%" height="100%" fill="url(#sky)"/>
    <circle cx="${(width * (30 + digest[1])) / 315}" cy="${height * (0.2 + digest[2] / 1300)}" r="${height / 13}" fill="hsl(${hue + 40} 95% 93%)"/>
    ${hill(0.5, 2)}${hill(0.62, 4)}${hill(0.76, 6)}</svg>`
  return sharp(Buffer.from(svg)).removeAlpha().png().toBuffer()
}

/** What ComfyUI shows while it samples: 512 pixels wide or high, clearer from step to step. */
export async function preview(picture, step, steps) {
  const blur = 0.3 + 24 * (1 - step / steps)
  return sharp(picture).resize(512, 512, { fit: 'inside' }).blur(blur).jpeg({ quality: 80 }).toBuffer()
}

/** Numbers go on from the highest that is there; the prefix may hold folders. */
export async function save(folder, prefix, extension, content) {
  const subfolder = dirname(prefix) === '.' ? '' : dirname(prefix)
  const name = basename(prefix)
  const target = join(folder, subfolder)
  if (!`${target}${sep}`.startsWith(folder + sep)) {
    const exception_message = `**** ERROR: Saving image outside the output folder is not allowed.\n full_output_folder: ${target}\n`
    throw Object.assign(new Error(), { comfy: { exception_type: 'Exception', exception_message } })
  }
  await mkdir(target, { recursive: true })
  const numbers = (await readdir(target))
    .filter((file) => file.startsWith(`${name}_`))
    .map((file) => Number(/^(\d+)_?\./.exec(file.slice(name.length + 1))?.[1] ?? 0))
  const filename = `${name}_${String(Math.max(0, ...numbers) + 1).padStart(5, '0')}_.${extension}`
  await writeFile(join(target, filename), content)
  return { filename, subfolder }
}

/** Pictures carry the graph that made them, prompt included. */
export function withGraph(png, graph) {
  const text = Buffer.concat([Buffer.from('tEXtprompt\0'), Buffer.from(JSON.stringify(graph), 'latin1')])
  const chunk = Buffer.alloc(text.length + 8)
  chunk.writeUInt32BE(text.length - 4)
  text.copy(chunk, 4)
  chunk.writeUInt32BE(crc32(text), text.length + 4)
  const afterHeader = 33
  return Buffer.concat([png.subarray(0, afterHeader), chunk, png.subarray(afterHeader)])
}
