/**
 * A model library with something in every state, and a model service that pretends to download. `?models=2000` fills it
 * up.
 */
import { MODEL_SCAN_TARGETS } from '../../common/lib/models/modelLibrary.ts'
import type { DownloadModelParam } from '../../common/types/media.ts'
import type { Model, ScannedModel } from '../../common/types/models.ts'
import type { FakeHostApi } from '../testing/hostApi.ts'

const DAY = 86_400_000
const GIB = 1024 ** 3

/**
 * Positions matter here: `fakeModels` reads the embedding model as `named[5]` and takes every
 * index with a remainder of 1 by 3 as not on disk, so a new entry belongs at the end. The name
 * 'Osprey' matters too, as the model service picks its gated model by it.
 */
const named: Model[] = [
  {
    name: 'northbird/Tern-8B-Instruct-GGUF/Tern-8B-Instruct-Q4_K_M.gguf',
    type: 'llamaCPP',
    supportsVision: true,
    supportsReasoning: true,
    supportsToolCalling: true,
    maxContextSize: 131_072,
  },
  {
    name: 'northbird/Heron-14B-int4-ov',
    type: 'karvex',
    supportsReasoning: true,
    supportsToolCalling: true,
    supportsAgentic: true,
  },
  {
    name: 'northbird/Heron-14B-GGUF/Heron-14B-Q4_K_M.gguf',
    type: 'llamaCPP',
    supportsReasoning: true,
    supportsToolCalling: true,
    supportsAgentic: true,
    llamaCppArgs: '--spec-type draft-mtp',
    inferenceDefaults: { temperature: 0.6, topP: 0.95, topK: 20 },
  },
  {
    name: 'northbird/Osprey-32B-GGUF/Osprey-32B-Q4_K_M.gguf',
    type: 'llamaCPP',
    supportsVision: true,
    supportsReasoning: true,
    supportsToolCalling: true,
    supportsAgentic: true,
  },
  { name: 'northbird/Plover-4B-GGUF/Plover-4B-Q8_0.gguf', type: 'llamaCPP', supportsToolCalling: true },
  { name: 'fieldnote/Dipper-Embed-GGUF/Dipper-Embed-Q8_0.gguf', type: 'embedding', backend: 'llamaCPP' },
]

export function fakeModels(host: FakeHostApi): void {
  const count = Number(new URLSearchParams(location.search).get('models'))
  const more = Array.from({ length: count }, (_, index): Model => {
    // The two numbers share no factor, so the first 10,007 names all differ, yet come in no order:
    // 0, 7919, 5831.
    const name = `Wader-${(index * 7919) % 10_007}B`
    return {
      name: `maker${index % 40}/${name}-GGUF/${name}-Q4_K_M.gguf`,
      type: 'llamaCPP',
      supportsToolCalling: index % 2 === 0,
      supportsVision: index % 3 === 0,
    }
  })
  const catalogue = [...named, ...more]
  // Of the named models, 0, 2, 3 and 5 are on disk, while 1 and 4 are still to be downloaded.
  // Nothing changes this set later, so a pretended download doesn't add to the library.
  const onDisk = new Set(catalogue.filter((_, index) => index % 3 !== 1).map(({ name }) => name))

  host.answer({
    loadModels: () => catalogue,
    // The embedding model ends in .gguf as well, so it takes the second test to keep it out.
    getDownloadedGGUFLLMs: () => [...onDisk].filter((name) => name.endsWith('.gguf') && !name.includes('Embed')),
    getDownloadedEmbeddingModels: () => [
      { name: named[5].name, type: 'embedding', backend: 'llamaCPP', downloaded: true, default: false },
    ],
    // `scannedModel` gets the place among the models on disk, not the one in the catalogue, and
    // derives size and age from it.
    scanModelLibrary: () => ({
      failedPathKeys: [],
      models: [...catalogue.filter(({ name }) => onDisk.has(name)).map(scannedModel), picture],
    }),
    showModelInFolder: () => ({ success: true }),
    // Deleting fails each time, which lets the window show how it handles a file in use.
    deleteModelPath: () => ({ success: false, error: 'EBUSY' }),
    // The size of the weights comes from the number before the 'B' in the name: 'Tern-8B' gives 8
    // × 0.6 = 4.8 GiB. A name without one counts as 1.
    getLlamaCppVramInputs: (name) =>
      name.includes('LFM')
        ? null
        : {
            arch: {
              architecture: 'llama',
              blockCount: 32,
              embeddingLength: 4096,
              headCount: 32,
              headCountKv: 8,
              contextLength: 131_072,
              vocabSize: 32_000,
            },
            weightsBytes: Number(/(\d+)B/.exec(name)?.[1] ?? 1) * 0.6 * GIB,
            mmprojBytes: 0,
          },
    getBackendAuthToken: () => 'token',
    'cloudProvider:getKey': () => null,
    'permissions:requestDownload': (models, options) =>
      new Promise((resolve) => {
        // The answer is registered before the prompt is pushed, so that even an immediate reply
        // finds it. A reply with another id leaves this promise open.
        const requestId = crypto.randomUUID()
        host.answer({
          'permissions:respond': (answer) => {
            if (answer.requestId === requestId && 'result' in answer) resolve({ success: true })
            if (answer.requestId === requestId && 'error' in answer) resolve({ success: false, ...answer })
          },
        })
        // The options come last, so one called `skipConfirmation` replaces the false given here.
        host.push('permissions:prompt', { kind: 'download', models, skipConfirmation: false, requestId, ...options })
      }),
  })
  // Replaces `fetch` for the whole page and hands the former one on for other ports. A second call
  // would wrap the first.
  globalThis.fetch = fakeService(globalThis.fetch)
}

/**
 * The one scanned model that isn't in the catalogue.
 */
const picture: ScannedModel = {
  pathKey: 'checkpoints',
  useCase: 'media',
  serviceBackend: 'comfyui',
  name: 'northbird---Dunlin-XL/dunlin.safetensors',
  isDirectory: false,
  absolutePath: '/models/checkpoints/northbird---Dunlin-XL/dunlin.safetensors',
  sizeBytes: 6.9 * GIB,
  modifiedAt: Date.now() - DAY / 2,
}

function scannedModel({ name, type }: Model, index: number): ScannedModel {
  // The indexes rely on the order of the scan targets: 2 for embedding, 1 for karvex and 0 for
  // everything else.
  const target = MODEL_SCAN_TARGETS[type === 'embedding' ? 2 : type === 'karvex' ? 1 : 0]
  // `replace` with a string changes only the first slash, so maker and repository become one
  // folder name and the file stays below it. Index 3 gets (111 % 90) / 10 = 2.1 GiB plus 139 MiB,
  // and an age of 15 days.
  return {
    ...target,
    name: name.replace('/', '---'),
    absolutePath: `/models/${target.pathKey}/${name.replace('/', '---')}`,
    sizeBytes: (((index * 37) % 90) / 10) * GIB + 139 * 1024 ** 2,
    modifiedAt: Date.now() - index * 5 * DAY,
    isDirectory: target.entryKind === 'directory',
  }
}

/** Answers for the model service, by path; everything else goes the usual way. */
function fakeService(usual: typeof fetch): typeof fetch {
  return async (address, options) => {
    // The page's address is the base for relative ones, which `new URL` would otherwise refuse.
    const { port, pathname } = new URL(String(address), location.href)
    if (port !== '9999') return usual(address, options)
    const body: unknown = typeof options?.body === 'string' ? JSON.parse(options.body) : undefined
    // The models come as a list, as a list of lists, or under `data`. All end up in one flat list
    // without empty entries; a request without a body gives an empty one.
    const models = (Array.isArray(body) ? body.flat() : ((body as { data?: unknown[] })?.data ?? [])).filter(
      Boolean,
    ) as DownloadModelParam[]
    const byId = (valueOf: (model: DownloadModelParam) => unknown) =>
      Object.fromEntries(models.map((model) => [model.repo_id, valueOf(model)]))
    switch (pathname) {
      case '/api/getModelSize':
        // Keys join id and type, and the sizes fall with the position: 4.90G, then 3.90G.
        return Response.json({
          sizeList: Object.fromEntries(
            models.map(({ repo_id: id, type }, index) => [`${id}_${type}`, `${4 - index}.90G`]),
          ),
        })
      case '/api/isModelGated':
        // This and the access answer below must test for the same name, so that the gated model is
        // also the one without access.
        return Response.json({ gatedList: byId(({ repo_id: id }) => id.includes('Osprey')) })
      case '/api/isAccessGranted':
        return Response.json({ accessList: byId(({ repo_id: id }) => !id.includes('Osprey')) })
      case '/api/checkModelAlreadyLoaded':
        return Response.json({ data: models.map(() => ({ already_loaded: false })) })
      case '/api/checkHFRepoExists':
        return Response.json({ exists: true })
      case '/api/downloadModel':
        return new Response(pretendToDownload(models, options?.signal))
      default:
        return Response.json({})
    }
  }
}

/**
 * Downloads one model after the other, each in 50 steps of 300 ms, thus about 15 seconds.
 */
function pretendToDownload(models: DownloadModelParam[], signal?: AbortSignal | null): ReadableStream<Uint8Array> {
  return new ReadableStream({
    async start(controller) {
      // The reader fails with the signal's own reason, as it would with a cancelled `fetch`.
      signal?.addEventListener('abort', () => controller.error(signal.reason))
      // An abort doesn't end the loops, so they run on in silence: `enqueue` would throw on a
      // stream that has failed. Each record ends with a zero character, not with a line break.
      const say = (record: object) =>
        !signal?.aborted && controller.enqueue(new TextEncoder().encode(`data:${JSON.stringify(record)}\0`))
      for (const { repo_id: id } of models) {
        for (let percent = 2; percent <= 100; percent += 2) {
          await new Promise((resolve) => setTimeout(resolve, 300))
          // The factor is a hundredth of the total of 4.90G, so 50 percent reads 2.45G and 100
          // percent the whole.
          const sizes = { download_size: `${(percent * 0.049).toFixed(2)}G`, total_size: '4.90G', speed: '31.40M/s' }
          say({ type: 'download_model_progress', repo_id: id, percent, ...sizes })
        }
        say({ type: 'download_model_completed', repo_id: id })
      }
    },
  })
}
