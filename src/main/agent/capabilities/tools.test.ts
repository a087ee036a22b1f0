/*
 * Runs the agent's tools through the real catalog, with a temporary workspace on disk and fakes
 * for what lies beyond it: renderer, browser, embedding server and notifications. `use` is the
 * common path: it builds the host and the catalog, picks a tool, prepares and validates the input,
 * and executes. The tests then look at three places: the text for the model, the details for the
 * transcript, and the files or calls left behind. Folders and fakes are shared variables that are
 * made anew before each test, so a test sets its fakes up before it calls `use`.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { validateToolArguments } from '@mariozechner/pi-ai'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import { createPatientSearch } from '../../rag/patientSearch.ts'
import type { CapabilityHost } from './capability.ts'
import { createCatalog, type CatalogDeps } from './catalog.ts'

/**
 * `use` and the fakes read these when they are called, so a test may point `workspace` or a fake
 * elsewhere halfway through.
 */
let workspace: string
let media: string
let deps: ReturnType<typeof createDeps>

// The media folder lies beside the workspace, not in it, so it can also serve as the forbidden
// outside.
beforeEach(() => {
  const folder = temporaryFolder()
  workspace = join(folder, 'work')
  media = join(folder, 'media')
  for (const path of [workspace, media]) mkdirSync(path)
  deps = createDeps()
})

/**
 * One object stands in for the dependencies of all capabilities. The defaults let a call succeed
 * where they can: search is on, the model is ready, and one chunk comes out of each document.
 */
function createDeps() {
  return {
    log: { info() {}, warn() {}, error() {} },
    webBrowser: { search: vi.fn(), navigate: vi.fn(), canSearch: vi.fn(() => true) },
    noteGeneratedMedia: vi.fn(),
    mediaUrlPath: (url: string) => join(media, decodeURIComponent(url.split('/').at(-1) ?? '')),
    runMediaAgentInMain: vi.fn(),
    runMediaTool: vi.fn(),
    askRenderer: vi.fn(),
    lendFile: vi.fn((path: string) => ({ url: `lent:${path}`, end: vi.fn() })),
    saveGeneratedAudioFile: vi.fn(async (_audio: string, name: string) => `/audio/${name}`),
    executeToolInRenderer: vi.fn(async () => ({ status: 'ready' }) as unknown),
    ingestDocument: vi.fn(async (document: object) => ({ ...document, splitDB: [{ pageContent: 'x', metadata: {} }] })),
    retrieveChunks: vi.fn(async () => [] as unknown[]),
    ensureEmbeddingServer: vi.fn(async () => 'http://127.0.0.1:9'),
    searchPatiently: createPatientSearch(),
    sendNotification: vi.fn(),
  }
}

/** Calls a tool as the model does; gives what the model reads and what the transcript gets. */
async function use(id: string, name: string, input: object, more: Partial<CapabilityHost> = {}) {
  // Only `generateImage` demands a workflow and a batch size. Tests that leave them out pass
  // validation only if the tool fills them in beforehand.
  const specs = ['media', 'generateImage', 'editImage', 'synthesizeTextToSpeech', 'transcribeAudio'].map(
    (spec): AgentToolSpec => ({
      name: spec,
      description: spec,
      inputSchema: { type: 'object', required: spec === 'generateImage' ? ['workflow', 'batchSize'] : [] },
      workspacePathInputs: ['sourceImagePath'],
      defaultWorkflow: 'Draft Image',
    }),
  )
  // `more` comes last, so a test can replace or add any field, such as the specialist's model.
  const host: CapabilityHost = {
    sessionId: 's',
    workspaceDir: workspace,
    toolSpecs: specs,
    agentDir: workspace,
    skillsRoot: '/skills',
    keepModelsLoaded: false,
    embeddingModel: 'emb',
    ...more,
  }
  // The catalog is new with each call, so what a tool remembers in itself is gone by the next one.
  // A test of such memory has to build its tool once and keep it.
  const capability = createCatalog(deps as unknown as CatalogDeps).find((one) => one.id === id)
  const tool = (await capability?.buildTools?.(host))?.find((one) => one.name === name)
  // Preparing has to come before validation, because it repairs input that the schema would
  // refuse. An unknown tool name fails here, on the `tool!`.
  const written = { type: 'toolCall' as const, id: 'call', name, arguments: tool!.prepareArguments?.(input) ?? input }
  const { content, details } = await tool!.execute('call', validateToolArguments(tool as never, written), undefined)
  // A part that isn't text counts as empty, and several parts would be joined by commas; a reply
  // of one text part comes out as it is.
  return { text: content.map((part) => (part.type === 'text' ? part.text : '')).join(), details }
}

describe('media', () => {
  test('a picture is saved into the workspace under its own name, and only the transcript gets its settings', async () => {
    writeFileSync(join(media, 'castle gate.png'), 'picture')
    const images = [{ id: 'i', type: 'image', imageUrl: 'zmbx-media://media/castle%20gate.png', settings: { seed: 1 } }]
    deps.runMediaTool.mockResolvedValue({ images })
    const { text, details } = await use('media', 'generateImage', { prompt: 'a castle' })
    expect(readFileSync(join(workspace, 'generated/castle gate.png'), 'utf8')).toBe('picture')
    expect(JSON.parse(text)).toMatchObject({ savedFiles: ['generated/castle gate.png'] })
    // `toEqual` is strict about extra keys: the item is the image as it was made, settings
    // included, plus mode, state and workspace path.
    expect(details).toEqual({
      items: [{ ...images[0], mode: 'imageGen', state: 'done', workspacePath: 'generated/castle gate.png' }],
    })
    // The input held only the prompt. The workflow comes from the `defaultWorkflow` of the spec,
    // and the batch size of 1 is filled in as well.
    expect(deps.runMediaTool).toHaveBeenCalledWith(
      expect.objectContaining({
        kind: 'create',
        args: { prompt: 'a castle', workflow: 'Draft Image', batchSize: 1 },
        conversationKey: 's',
        owner: { kind: 'tool', toolCallId: 'call' },
      }),
    )
  })

  test('the specialist gets a picture of the workspace, and its steps are told', async () => {
    // The ending is in capitals on purpose: the expected data URI still says image/png.
    writeFileSync(join(workspace, 'a.PNG'), 'picture')
    deps.runMediaAgentInMain.mockResolvedValue({
      text: 'Made it.',
      steps: [
        { toolName: 'comfyUI', input: { workflow: 'W1' }, output: { success: false, message: 'oom', images: [] } },
      ],
    })
    // The tool needs these host fields; the last line of the test calls it without them and
    // expects a rejection.
    const specialist = {
      mediaAgent: { system: 'Draw.', toolSpecs: [] },
      chatModel: { backend: 'llamaCPP' as const, modelId: 'm' },
    }
    const { details } = await use('media', 'media', { request: 'more', sourceImagePath: 'a.PNG' }, specialist)
    // The step reported no success and made no picture, so there are no items and the whole is
    // marked as failed. The line for the transcript joins tool, workflow and message.
    expect(details).toEqual({ items: [], steps: ['comfyUI (W1): failed — oom'], failed: true })
    expect(deps.runMediaAgentInMain.mock.calls[0][0]).toMatchObject({
      request: 'more',
      sourceImage: `data:image/png;base64,${btoa('picture')}`,
      conversationKey: 's',
    })
    await expect(use('media', 'media', { request: 'x' })).rejects.toThrow('Media specialist is not configured')
  })

  // Two of the paths lead out, one by its dots and one through a link. "." exists but is a folder,
  // and so counts as not found. The text file exists too, and fails only by its kind.
  test.each([
    ['../secret.png', 'escapes'],
    ['up/secret.png', 'escapes'],
    ['missing.png', 'not found'],
    ['.', 'not found'],
    ['notes.txt', 'Unsupported'],
  ])('a source outside or of another kind is refused: %s', async (sourceImagePath, reason) => {
    writeFileSync(join(media, 'secret.png'), 'secret')
    // The secrets have to exist outside. Otherwise "not found" could be the true answer, and the
    // refusal to leave the workspace would go untested.
    writeFileSync(join(workspace, '../secret.png'), 'secret')
    writeFileSync(join(workspace, 'notes.txt'), 'text')
    // "up/secret.png" has no dots that climb, so only following the link shows where it leads.
    symlinkSync(media, join(workspace, 'up'))
    await expect(use('media', 'editImage', { sourceImagePath })).rejects.toThrow(new RegExp(reason, 'i'))
    // A refusal has to come before any work is handed over.
    expect(deps.runMediaTool).not.toHaveBeenCalled()
  })

  test('a medium whose name climbs, and a folder that leads out, write nothing elsewhere', async () => {
    writeFileSync(join(media, 'x.png'), 'picture')
    // The source is found whatever the URL says, so the test is about the name under which the
    // file is written.
    deps.mediaUrlPath = () => join(media, 'x.png')
    const made = (url: string) =>
      deps.runMediaTool.mockResolvedValue({ images: [{ id: 'i', type: 'image', imageUrl: url }] })
    // The last segment decodes to "../../x.png". Joined to the generated folder as it stands, it
    // would land two levels up; expected is plain "x.png" inside.
    made('zmbx-media://media/%2e%2e%2f%2e%2e%2fx.png')
    await use('media', 'generateImage', {})
    expect(readdirSync(join(workspace, 'generated'))).toEqual(['x.png'])
    const other = temporaryFolder()
    // A fresh workspace, because the old one already has a real `generated` folder and the link
    // needs that name.
    workspace = temporaryFolder()
    symlinkSync(other, join(workspace, 'generated'))
    const { text } = await use('media', 'generateImage', {})
    // The linked folder stays empty and no saved files are told, yet the call itself answers
    // instead of throwing.
    expect([readdirSync(other), JSON.parse(text).savedFiles]).toEqual([[], undefined])
  })
})

describe('speech', () => {
  // An MP3 clip of an engine for which `speak` tells neither language nor mode.
  const clip = { audioBase64: btoa('sound'), mediaType: 'audio/mpeg', voice: 'Ryan', engine: 'kokoro' }

  test('a clip never replaces an earlier one, and the model learns how to send it', async () => {
    deps.askRenderer.mockResolvedValue(clip)
    // Both calls ask for the same name, so the second meets the file of the first.
    const speak = () => use('media', 'synthesizeTextToSpeech', { text: 'News', outputFileName: 'news summary.wav' })
    await speak()
    const { text, details } = await speak()
    // The ending asked for was .wav, but the media type of the clip makes it .mp3. The space
    // became an underscore, and the second clip got "_1".
    expect(readdirSync(join(workspace, 'generated'))).toEqual(['news_summary.mp3', 'news_summary_1.mp3'])
    expect(JSON.parse(text)).toMatchObject({ ok: true, savedFilePath: 'generated/news_summary_1.mp3' })
    expect(text).toContain('notify_user')
    expect(details).toMatchObject({ audio: { workspacePath: 'generated/news_summary_1.mp3' } })
  })

  test('a clip that is named like a device of Windows gets another name', async () => {
    deps.askRenderer.mockResolvedValue(clip)
    // "aux.wav" loses its ending first; "aux" alone is then known as a device name and prefixed.
    const { text } = await use('media', 'synthesizeTextToSpeech', { text: 'News', outputFileName: 'aux.wav' })
    expect(JSON.parse(text)).toMatchObject({ savedFilePath: 'generated/speech_aux.mp3' })
  })

  test('a recording is written down; whatever is wrong is told to the model', async () => {
    writeFileSync(join(workspace, 'note.m4a'), 'sound')
    // The first request succeeds, each later one fails. Of the three calls at the end only the
    // last gets as far as the renderer, since the other two are refused for their paths.
    deps.askRenderer.mockResolvedValueOnce({ text: 'Hello.' }).mockRejectedValue(new Error('no voice model'))
    const listen = async (sourceAudioPath?: string) =>
      JSON.parse((await use('media', 'transcribeAudio', { sourceAudioPath })).text)
    expect(await listen('note.m4a')).toEqual({ ok: true, message: 'Transcribed note.m4a.', transcript: 'Hello.' })
    const clip = { kind: 'speech-transcribe', url: `lent:${join(workspace, 'note.m4a')}` }
    expect(deps.askRenderer).toHaveBeenCalledWith(clip, expect.anything())
    // The URL that was lent for the first recording has been given back.
    expect(deps.lendFile.mock.results[0]?.value.end).toHaveBeenCalled()
    expect([await listen(), await listen('../x.wav'), await listen('note.m4a')]).toEqual([
      { ok: false, message: expect.stringContaining('No sourceAudioPath') },
      { ok: false, message: expect.stringContaining('escapes') },
      { ok: false, message: 'no voice model' },
    ])
  })
})

describe('document search', () => {
  // Runs after the outer `beforeEach`, which has made the workspace by then.
  beforeEach(() => {
    writeFileSync(join(workspace, 'report.pdf'), 'pdf')
    writeFileSync(join(workspace, 'page.html'), 'html')
  })
  const search = async (input: object) => (await use('rag', 'rag', input)).text

  // The first two entries are one file in two spellings, hence one document and one ingestion. The
  // k of 99 is brought down to 20, the text of the passage is trimmed, and the two entries that
  // can't be searched are listed with different reasons.
  test('passages are told with their place, and what was left out with its reason', async () => {
    const source = join(workspace, 'report.pdf')
    deps.retrieveChunks.mockResolvedValue([{ pageContent: ' Seven. ', metadata: { source, loc: { pageNumber: 7 } } }])
    expect(
      await search({ files: ['/workspace/report.pdf', 'report.pdf', 'page.html', '../x.pdf'], query: 'budget', k: 99 }),
    ).toBe(
      `1 passage(s) from 1 document (k=20):

── passage 1 — report.pdf (page 7) ──
Seven.

Skipped:
  - "page.html" — not an indexable document (pdf, docx, doc, md, txt)
  - "../x.pdf" — not a file in the workspace folder`,
    )
    expect(deps.ingestDocument).toHaveBeenCalledTimes(1)
  })

  // Three ways to stop before the document is read: no file that can be indexed, a download that
  // failed, and a user who declined. In the first the renderer isn't even asked, since a question
  // about a model would be pointless.
  test('nobody is asked for a model when no file can be searched, and a refusal is final', async () => {
    expect(await search({ files: 'page.html', query: 'x' })).toContain('No documents could be searched')
    expect(deps.executeToolInRenderer).not.toHaveBeenCalled()
    // Replaces the default answer "ready" of `createDeps`.
    deps.executeToolInRenderer.mockResolvedValue({ status: 'failed', error: 'disk full' })
    expect(await search({ files: ['report.pdf'], query: 'x' })).toContain('could not be downloaded (disk full)')
    deps.executeToolInRenderer.mockResolvedValue({ status: 'declined' })
    expect(await search({ files: ['report.pdf'], query: 'x' })).toContain('declined the embedding model')
    expect(deps.ingestDocument).not.toHaveBeenCalled()
  })

  // The chat holds the shared `searchPatiently` first. The agent's first try fails while the chat
  // is still at it, and its second has to come after the chat's end, which `order` records.
  test('a search that lost the one server to a chat with another model waits until that one is through', async () => {
    const order: string[] = []
    const { promise: chatEnds, resolve: endChat } = Promise.withResolvers<void>()
    const chat = deps.searchPatiently('of the chat', () => chatEnds.then(() => void order.push('chat')))
    deps.retrieveChunks
      .mockImplementationOnce(async () => {
        // The chat's end is set off by the failing try itself, 20 ms later, so it can't come
        // before the agent has failed once.
        setTimeout(endChat, 20)
        throw new Error("The embedding server can't be reached.")
      })
      .mockImplementation(async () => {
        order.push('agent')
        return []
      })
    expect(await search({ files: ['report.pdf'], query: 'x' })).toBe('No passage matched the query.')
    // Waits for the chat as well, so that `order` is complete when it is compared.
    await chat
    expect(order).toEqual(['chat', 'agent'])
  })

  test('a server that doesn’t start is named, with what to do instead', async () => {
    deps.ensureEmbeddingServer.mockRejectedValue(new Error('no memory'))
    // The pattern wants the cause in brackets and, right after it, advice that begins with "Read".
    expect(await search({ files: ['report.pdf'], query: 'x' })).toMatch(/^Could not start .* \(no memory\)\. Read/)
  })

  // Preparing turns the single text into a list of one before the schema is applied. A `k` that
  // wasn't given isn't added.
  test('one file may be given as a text: small models write it so', async () => {
    const [tool] = (await createCatalog(deps as unknown as CatalogDeps).find(({ id }) => id === 'rag')!.buildTools!({
      sessionId: 's',
    } as CapabilityHost))!
    const written = tool.prepareArguments?.({ files: 'report.pdf', query: 'x' }) as Record<string, unknown>
    const call = { type: 'toolCall' as const, id: '1', name: 'rag', arguments: written }
    expect(validateToolArguments(tool as never, call)).toEqual({ files: ['report.pdf'], query: 'x' })
  })

  // One tool is kept for all three calls, as `use` would build a new one each time.
  test('a file is split again only when it has changed', async () => {
    const capability = createCatalog(deps as unknown as CatalogDeps).find(({ id }) => id === 'rag')
    const host = {
      sessionId: 's',
      workspaceDir: workspace,
      toolSpecs: [],
      agentDir: '',
      skillsRoot: '/skills',
      keepModelsLoaded: false,
    }
    const [tool] = (await capability?.buildTools?.({ ...host, embeddingModel: 'emb' })) ?? []
    const ask = () => tool.execute('c', { files: ['report.pdf'], query: 'x' })
    await ask()
    await ask()
    expect(deps.ingestDocument).toHaveBeenCalledTimes(1)
    // Sets the file's time to one second after the epoch. The content stays the same, so the time
    // alone makes it count as changed.
    utimesSync(join(workspace, 'report.pdf'), 1, 1)
    await ask()
    // Two ingestions for three calls, but three checks of the server: a document that is
    // remembered doesn't mean that the server still runs.
    expect([deps.ingestDocument, deps.ensureEmbeddingServer].map((one) => one.mock.calls.length)).toEqual([2, 3])
  })
})

// The heading shows the query as the browser gives it back, "cats", not " cats" as it was sent.
// The failed page becomes a text that begins with "Error:", and the call doesn't reject.
test('the web tools answer also when a page fails', async () => {
  deps.webBrowser.search.mockResolvedValue({ query: 'cats', results: [{ title: 'Cats', url: 'u', snippet: 'Meow' }] })
  deps.webBrowser.navigate.mockRejectedValue(new Error('No URL provided'))
  expect([
    (await use('web', 'web_search', { query: ' cats' })).text,
    (await use('web', 'web_fetch', { url: '' })).text,
  ]).toEqual(['Search results for "cats":\n[1] Cats — u\n    Meow', 'Error: No URL provided'])
})

// Both the "/workspace/" form and the absolute path are made relative to the workspace. "../d.png"
// is handed on unchanged, together with the folder that the paths belong to.
test('a message takes files along by the paths that other tools show', async () => {
  deps.sendNotification.mockResolvedValue({ delivered: true })
  const attachments = ['a.png', '/workspace/generated/b.png', join(workspace, 'c.png'), '../d.png']
  expect((await use('notify', 'notify_user', { message: 'Look', attachments })).text).toBe('delivered')
  expect(deps.sendNotification).toHaveBeenCalledWith('Look', {
    sessionId: 's',
    attachments: { workspaceDir: workspace, paths: ['a.png', 'generated/b.png', 'c.png', '../d.png'] },
  })
})
