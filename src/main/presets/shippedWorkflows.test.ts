import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { presetToRun } from '../../common/lib/presets/applyVariant.ts'
import type { ComfyUiPreset } from '../../common/types/preset.ts'
import { createRuns, payload } from '../artifact/testing/world.ts'
import { createProductModes } from '../kernel/settings/productModes.ts'
import { SHIPPED_MODEL_FOLDERS } from '../models/shippedModelFolders.ts'
import { buildPresetCatalog } from './presetCatalog.ts'
import { loadPresetFiles } from './presetFiles.ts'

const modes = createProductModes({ modesDir: join(import.meta.dirname, '../../../modes'), log: console })
const files = await loadPresetFiles(modes.getPresetLoadConfig({ productMode: 'studio' }), console)
/**
 * A preset without variants gives one row under its own name; one with variants gives a row for
 * each, such as "Name, Fast", and none for the bare preset.
 */
const workflows = [...buildPresetCatalog(files, console).comfy.values()].flatMap((preset) =>
  (preset.variants?.map(({ name }) => name) ?? [undefined]).map((variant): [string, ComfyUiPreset] => [
    [preset.name, variant].filter(Boolean).join(', '),
    presetToRun(preset, variant),
  ]),
)

const picture = await sharp({ create: { width: 64, height: 32, channels: 4, background: '#80808080' } })
  .png()
  .toBuffer()
const given = `data:image/png;base64,${picture.toString('base64')}`

/** Stands for both servers that make pictures in place of ComfyUI. */
const imageServer = createServer((_request, response) => {
  // Any request gets the same picture, whatever it asks for.
  response.end(JSON.stringify({ data: [{ b64_json: picture.toString('base64') }] }))
}).listen(0, '127.0.0.1')
// Port 0 lets the system choose a free port, which can be read only once the server listens.
await once(imageServer, 'listening')
afterAll(() => void imageServer.close())
const served = async () => ({
  success: true as const,
  url: `http://127.0.0.1:${(imageServer.address() as AddressInfo).port}`,
})

/** As the download puts them in place. */
const modelFiles = (preset: ComfyUiPreset) =>
  (preset.requiredModels ?? []).map(({ type, model }) =>
    join(basename(SHIPPED_MODEL_FOLDERS[type]!), model.replace('/', '---')),
  )

test.each(workflows)('%s runs as it is shipped, with the models that it asks for', async (_name, preset) => {
  // The world holds the preset's required models and no others, so the list must suffice for the
  // run.
  const { artifact } = await createRuns(
    { models: modelFiles(preset) },
    { backends: { ensureKsrvImageReady: served, ensureSdCppImageReady: served } },
  )
  const { inputs, ...run } = payload(preset, { width: 512, height: 512 })
  const result = await artifact.startArtifactRun({
    ...run,
    inputs: inputs.map((input) =>
      ['image', 'inpaintMask', 'outpaintCanvas'].includes(input.type) ? { ...input, current: given } : input,
    ),
  })
  expect(result).toMatchObject({ state: 'completed', items: [{ state: 'done' }] })
})
