/*
 * Calls the window's handlers directly, with fake windows that note what is asked of them and real
 * files in a temporary folder. Handlers that answer are awaited. Those behind a send return
 * nothing, so their slower effects are polled for, while opening a link or a file can be compared
 * straight away.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { Rectangle, RequestContext, ShellWindow, WindowOptions } from '../../shell/types.ts'
import { buildWindowSendRegistry, buildWindowRegistry, type WindowSendDeps } from './window.ts'

const log = { info: () => {}, error: () => {} }

/**
 * The notes keep the order of the calls. Setting the bounds is only noted: `getBounds` goes on
 * answering with the rectangle given here.
 */
function fakeWindow(bounds: Rectangle = { x: 5, y: 100, width: 800, height: 600 }) {
  const calls: unknown[][] = []
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void calls.push([name, ...args])
  const window = {
    destroyed: false,
    getBounds: async () => bounds,
    setBounds: note('bounds'),
    setZoom: note('zoom'),
    load: note('load'),
  }
  const context: RequestContext = { sender: window as unknown as ShellWindow }
  return { calls, window: context.sender, context }
}

test('a resize keeps the bottom edge, and the same size changes nothing', async () => {
  const { calls, context } = fakeWindow()
  const handlers = buildWindowRegistry({ log, dialogs: {} as never })
  await handlers.setWinSize(context, 800, 600)
  await handlers.setWinSize(context, 700, 500)
  // The first call asks for the size the window has and leaves no entry. In the second the bottom
  // edge is at 100 + 600 = 700, so a height of 500 puts the top at 200.
  expect(calls).toEqual([['bounds', { x: 5, y: 200, width: 700, height: 500 }]])
})

test('zooming in and out again comes back to the exact size', async () => {
  const { calls, context } = fakeWindow()
  const handlers = buildWindowRegistry({ log, dialogs: {} as never })
  for (const step of ['zoomIn', 'zoomIn', 'zoomOut', 'zoomOut'] as const) await handlers[step](context)
  // Two steps in and two out end at 1.2 to the power of 0, exactly 1. Multiplying and dividing the
  // factor itself could leave a rounding error.
  expect(calls.at(-1)).toEqual(['zoom', 1])
})

function sends(changes: Partial<WindowSendDeps> = {}) {
  // The secret lies beside the media folder, so a subfolder of `..` names a file that does exist
  // and must still lead nowhere.
  const root = writeTree(temporaryFolder(), { 'media/sub/x.png': 'picture', 'secret.txt': '' })
  const media = join(root, 'media')
  const used: unknown[] = []
  const note = (value: unknown) => void used.push(value)
  const errors: string[] = []
  // The changes are spread last, so a test can replace any of these defaults.
  const handlers = buildWindowSendRegistry({
    getMediaDir: () => media,
    comfyUiBaseUrl: () => 'http://127.0.0.1:8188',
    getLocalPathFromZmbxMediaUrl: (url) => join(media, String(url).slice('zmbx-media://media/'.length)),
    openExternal: note,
    openFileWithSystem: note,
    revealFileInFolder: note,
    externalRes: '/res',
    log: { info: () => {}, error: (line) => void errors.push(line) },
    ...changes,
  } as WindowSendDeps)
  return { root, media, handlers, used, errors, context: fakeWindow().context }
}

test.each([
  ['zmbx-media://media/sub/x.png', 'sub/x.png'],
  ['http://127.0.0.1:8188/view?filename=x.png&subfolder=sub', 'sub/x.png'],
  ['http://127.0.0.1:8188/view?filename=secret.txt&subfolder=..', undefined],
  ['https://example.org/sub/x.png', 'sub/x.png'],
  ['no address', undefined],
])('%s is the file %s', (url, file) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { media, handlers, used, context } = sends()
  handlers.openImageInFolder(context, url)
  expect(used).toEqual(file ? [join(media, file)] : [])
})

test('only web addresses are opened', () => {
  const { handlers, used, context } = sends()
  // The second and third are valid addresses with another protocol; the last is no address at all.
  for (const url of ['https://example.org/', 'file:///etc/passwd', 'javascript:alert(1)', '--help'])
    handlers.openUrl(context, url)
  expect(used).toEqual(['https://example.org/'])
})

test('a picture is saved whole, and a failed download leaves the old file alone', async () => {
  const target = join(temporaryFolder(), 'mine.png')
  const { handlers, errors, context } = sends({
    dialogs: { showSaveDialog: async () => ({ canceled: false, filePath: target }) },
  })
  handlers.saveImage(context, 'zmbx-media://media/sub/x.png')
  // The whole folder is compared, so a temporary file left behind by the save would show as well.
  await expect.poll(() => readTree(join(target, '..'))).toEqual({ 'mine.png': 'picture' })

  // The answer has a body that could be written, so only the check of the status keeps it out of
  // the picture.
  vi.stubGlobal('fetch', async () => new Response('<h1>Not found</h1>', { status: 404 }))
  handlers.saveImage(context, 'https://example.org/gone.png')
  await expect.poll(() => errors).toHaveLength(1)
  vi.unstubAllGlobals()
  expect(readTree(join(target, '..'))).toEqual({ 'mine.png': 'picture' })
})

// The first fits: 800 + 32 and 600 + 48. The second would need 5032 by 4048 and is cut to the work
// area.
test.each([
  [800, 600, 832, 648],
  [5000, 4000, 1920, 1040],
])(
  'a picture of %i x %i gets a window of %i x %i, without the bridge',
  async (width, height, outerWidth, outerHeight) => {
    const opened: WindowOptions[] = []
    const { window, calls } = fakeWindow()
    const createWindow = async (options: WindowOptions) => (opened.push(options), window)
    const { handlers, context } = sends({ createWindow, workArea: async () => ({ width: 1920, height: 1040 }) })
    handlers.openImageWin(context, 'zmbx-media://media/x.png', 'x', width, height)
    // Loading is the last step, so once it is noted the options of the window have been noted too.
    await expect.poll(() => calls).toEqual([['load', 'zmbx-media://media/x.png']])
    expect(opened).toEqual([
      {
        title: 'x',
        width: outerWidth,
        height: outerHeight,
        frame: true,
        bridge: false,
        icon: join('/res', 'app-ico.svg'),
      },
    ])
  },
)
