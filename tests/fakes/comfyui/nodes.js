/**
 * What the nodes do. The classes of the developer presets really work; any other passes on what its inputs brought, so
 * that a prompt, a seed and a size reach the node that makes a picture of them.
 */
import { existsSync } from 'node:fs'
import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { invert, paint, save, scale, sizeOf, solid, withGraph } from './pictures.js'
import { classes } from './validation.js'

/**
 * Both are found beside this module, whatever folder the process was started in.
 */
const film = new URL('film.mp4', import.meta.url)
const mesh = new URL('mesh.glb', import.meta.url)

/**
 * `type` picks the folder and is also told with each file. The pictures are saved one after the
 * other, each with the prompt that made it, so `images` keeps their order.
 */
const savesPictures =
  (type) =>
  async (inputs, { folders, prompt }) => {
    const images = []
    for (const picture of inputs.images.pictures) {
      const saved = await save(
        folders[type],
        inputs.filename_prefix ?? 'ComfyUI_temp',
        'png',
        withGraph(picture, prompt),
      )
      images.push({ ...saved, type })
    }
    return { output: { images } }
  }

/**
 * A node's result is one object that travels whole along its links, so `image` below is what an
 * earlier node returned. Nodes that save return `output` instead.
 */
const behaviour = {
  async EmptyImage({ width, height, batch_size, color }) {
    const picture = await solid(Number(width), Number(height), Number(color))
    // The batch is the same buffer several times over, not separate copies.
    return { pictures: Array(Number(batch_size)).fill(picture), width: Number(width), height: Number(height) }
  },
  async LoadImage({ image }, { folders }) {
    const picture = await readFile(join(folders.input, image))
    // `source` remains the file as loaded: inverting or scaling replaces `pictures` but spreads
    // the rest of `image`.
    return { pictures: [picture], source: picture, ...(await sizeOf(picture)) }
  },
  async ImageInvert({ image }) {
    return { ...image, pictures: await Promise.all(image.pictures.map(invert)) }
  },
  async ImageScale({ image, width, height }) {
    // A side of 0 follows from the other one and the picture's proportions: 64 x 48 with width 32
    // and height 0 becomes 32 x 24.
    const size = {
      width: width || Math.round((image.width * height) / image.height),
      height: height || Math.round((image.height * width) / image.width),
    }
    const pictures = await Promise.all(image.pictures.map((one) => scale(one, size.width, size.height)))
    return { ...image, ...size, pictures }
  },
  async ImageUpscaleWithModel({ image }) {
    // The factor is 4 whatever model is named, so 64 x 48 becomes 256 x 192.
    const [width, height] = [image.width * 4, image.height * 4]
    return {
      ...image,
      width,
      height,
      pictures: await Promise.all(image.pictures.map((one) => scale(one, width, height))),
    }
  },
  async Load3D({ model_file }, { folders }) {
    // Only the path is passed on. `SaveGLB` reads the file there, and takes the mesh beside this
    // module if its input has no path.
    return { model: join(folders.input, model_file) }
  },
  /** As our own nodes do it: the picture comes from another server. */
  OpenAICompatibleImageGeneration: ({ base_url, model, text, width, height }) =>
    fetchPictures(
      `${base_url}/images/generations`,
      { model, prompt: text, response_format: 'b64_json' },
      width,
      height,
    ),
  ZavavivEvEvuzudImageGeneration: ({ base_url, text, width, height }) =>
    fetchPictures(`${base_url}/v1/images/generations`, { prompt: text, n: 1 }, width, height),
  SaveImage: savesPictures('output'),
  PreviewImage: savesPictures('temp'),
  // `behaviour` is here the setting from the context and hides the table of the same name.
  async SaveVideo(inputs, { folders, behaviour }) {
    const content = await readFile(film)
    // Players pass over a box that is called "free".
    const rest = Buffer.alloc(Math.max(0, behaviour.filmBytes - content.length))
    // The film is filled up to `filmBytes` with one box, whose first four bytes give its length,
    // these included, and the next four its name. A film of 1000 bytes with 5000 wished for gets a
    // box of 4000.
    if (rest.length > 8) {
      rest.writeUInt32BE(rest.length)
      rest.write('free', 4)
    }
    const saved = await save(folders.output, inputs.filename_prefix, 'mp4', Buffer.concat([content, rest]))
    return { output: { images: [{ ...saved, type: 'output' }], animated: [true] } }
  },
  async SaveGLB(inputs, { folders }) {
    const saved = await save(folders.output, inputs.filename_prefix, 'glb', await readFile(inputs.mesh.model ?? mesh))
    return { output: { '3d': [{ ...saved, type: 'output' }] } }
  },
}

/**
 * The size returned is the one asked for; the pictures themselves aren't measured.
 */
async function fetchPictures(address, wish, width, height) {
  const body = JSON.stringify({ ...wish, size: `${width}x${height}` })
  const answer = await fetch(address, { method: 'POST', body })
  if (!answer.ok) throw new Error(`The image server answered ${answer.status}: ${await answer.text()}`)
  const { data } = await answer.json()
  return { pictures: data.map((one) => Buffer.from(one.b64_json, 'base64')), width, height }
}

/** One result for all of a node's slots. */
export async function runNode(classType, inputs, context) {
  // This comes before the choice of behaviour, so a damaged model also fails a node that has its
  // own.
  await loadModels(classType, inputs, context.folders)
  const own = behaviour[classType]
  if (own) return own(inputs, context)
  const brought = Object.values(inputs).filter((value) => value && typeof value === 'object' && !Array.isArray(value))
  // Reversed, so that the first input wins where several bring the same key: with `positive`
  // before `negative`, the text of the positive prompt is kept.
  const passed = Object.assign({}, ...brought.toReversed())
  // The node's own numbers replace those brought along. Zero, a missing input and a link's object
  // all count as none.
  for (const name of ['width', 'height', 'steps', 'value'])
    if (Number(inputs[name])) passed[name] = Number(inputs[name])
  const seed = inputs.seed ?? inputs.noise_seed
  // Unlike the numbers above, a seed of 0 is kept, as '0'. One that came by a link is an object
  // and was merged already.
  if (typeof seed !== 'object' && seed !== undefined) passed.seed = String(seed)
  if (typeof (inputs.text ?? inputs.prompt) === 'string') passed.text = inputs.text ?? inputs.prompt
  const gives = classes[classType].outputs.map(({ type }) => type)
  // A latent drops the pictures it was made from, so that the node that decodes it paints a new
  // one from text, seed and size instead of handing back the old. The 512s hold only where no size
  // was brought.
  if (gives.includes('LATENT')) delete passed.pictures
  if (gives.includes('IMAGE') && !passed.pictures) {
    passed.pictures = [await paint({ width: 512, height: 512, ...passed })]
  }
  return passed
}

/** Tests put empty files in place of models. What has something in it must begin as a model does. */
async function loadModels(classType, inputs, folders) {
  const { required = {}, optional = {} } = classes[classType]
  for (const [name, { files }] of Object.entries({ ...required, ...optional })) {
    // Inputs that name no kind of model find no folder and are passed over. With several folders,
    // the first that has the file counts.
    const places = (folders.models[files] ?? []).map((folder) => join(folder, String(inputs[name])))
    const file = places.find((path) => existsSync(path))
    if (!file?.endsWith('.safetensors')) continue
    const content = await readFile(file)
    // A safetensors file begins with the length of its header in eight bytes, lowest first. A
    // length beyond the file's own size can't be true, nor can a file of one to eight bytes hold a
    // header.
    if (content.length === 0 || (content.length > 8 && content.readBigUInt64LE() <= content.length)) continue
    const exception_message = `Error while deserializing header: HeaderTooLarge\n\nFile path: ${file}\n\nThe safetensors file is corrupt or invalid. Make sure this is actually a safetensors file and not a ckpt or pt or other filetype.`
    throw Object.assign(new Error(), { comfy: { exception_type: 'ValueError', exception_message } })
  }
}

/**
 * The whole name must match, so `KSamplerSelect` is no sampler, while for a loader the word may
 * stand anywhere, as in `CheckpointLoaderSimple`.
 */
export const isSampler = (classType) =>
  /^(KSampler|KSamplerAdvanced|SamplerCustom|SamplerCustomAdvanced)$/.test(classType)
export const isLoader = (classType) => /Loader/.test(classType)

/** ComfyUI's own folders, empty as after an installation, with the example picture that it brings. */
export async function makeFolders(folders) {
  // `recursive` also accepts folders that exist already. The input folder must be there before the
  // picture is copied into it.
  for (const folder of [folders.output, folders.input, folders.temp]) await mkdir(folder, { recursive: true })
  await copyFile(new URL('example.png', import.meta.url), join(folders.input, 'example.png'))
}
