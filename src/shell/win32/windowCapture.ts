/** The windows of a Windows desktop and what they show, also where others cover them. */
import type { DesktopWindow, DesktopWindows, Size } from '../desktop.ts'
import { fitPixels } from '../pixels.ts'
import { encodePng } from '../png.ts'
import { loadKoffi, systemLibrary, type Handle } from './libraries.ts'

/**
 * In UTF-16 units, the closing zero included; a longer title is cut.
 */
const LONGEST_TITLE = 512
/** Programs that sleep in the background keep windows that only look as if they were shown. */
const CLOAKED = 14
/** Also what the graphics card has drawn. */
const WHOLE_CONTENT = 2
const [SCREEN_WIDTH, SCREEN_HEIGHT] = [0, 1]
const REAL_PIXELS = -3

export function createWindowsWindows(libraryPath = systemLibrary): DesktopWindows {
  let functions: ReturnType<typeof bind> | undefined

  // Binds the functions at the first call and sets the awareness of this thread once. Everything
  // here gets them through it, so no size is measured before that.
  function system() {
    if (functions) return functions
    functions = bind(libraryPath)
    // Otherwise a display of 150 % passes for a smaller one, and a picture shows two thirds of its window.
    functions.setThreadDpiAwareness(REAL_PIXELS)
    return functions
  }

  return {
    list: async () => listWindows(system()),
    // Takes an `id` as `list` gave it out. The window may have gone since; null is then passed on
    // instead of a picture.
    async picture(id, fit) {
      const image = readPixels(system(), BigInt(id))
      return image && encodePng(fitPixels(image, fit))
    },
    async screenSize() {
      // The size of the primary display, in real pixels.
      const { getSystemMetrics } = system()
      return { width: getSystemMetrics(SCREEN_WIDTH), height: getSystemMetrics(SCREEN_HEIGHT) }
    },
  }
}

type System = ReturnType<typeof bind>

function listWindows({
  enumWindows,
  isWindowVisible,
  getWindowAttribute,
  getWindowText,
  getClassName,
}: System): DesktopWindow[] {
  const handles: Handle[] = []
  // The system goes on to the next window as long as the callback returns something other than 0.
  // `push` returns the new length, at least 1, so the result is 1 each time.
  enumWindows((window: Handle) => handles.push(window) && 1, 0)
  return handles
    .filter((window) => {
      // Starts as 0, so a window whose attribute can't be read counts as not cloaked.
      const cloaked = new Uint32Array(1)
      getWindowAttribute(window, CLOAKED, cloaked, cloaked.byteLength)
      return isWindowVisible(window) && cloaked[0] === 0
    })
    .map((window) => {
      const read = (name: (window: Handle, text: Buffer, room: number) => number) => {
        const text = Buffer.alloc(LONGEST_TITLE * 2)
        // The functions return the number of characters without the closing zero, and each takes
        // two bytes: "Editor" gives 6, so 12 bytes are decoded. A failure gives 0 and so an empty
        // text.
        return text.toString('utf16le', 0, name(window, text, LONGEST_TITLE) * 2)
      }
      // The handle becomes a decimal text, which `picture` turns back with `BigInt`. `program`
      // holds the name of the window's class.
      return { id: String(window), title: read(getWindowText), program: read(getClassName) }
    })
}

/** Nothing for a window that is minimised or gone. */
function readPixels(system: System, window: Handle): (Size & { data: Uint8Array }) | null {
  const edges = new Int32Array(4)
  if (system.isIconic(window) || !system.getWindowRect(window, edges)) return null
  // The system fills in left, top, right and bottom. Edges of 100, 50, 900 and 650 make 800 × 600;
  // left and top may be negative on a display beside the primary one.
  const [left, top, right, bottom] = edges as unknown as [number, number, number, number]
  const [width, height] = [right - left, bottom - top]
  if (width <= 0 || height <= 0) return null

  const screen: Handle = system.getDc(null)
  const canvas: Handle = system.createCompatibleDc(screen)
  // Made to match the screen, not `canvas`: a new memory context holds a single monochrome pixel,
  // and a bitmap that matches it would have no colours.
  const bitmap: Handle = system.createCompatibleBitmap(screen, width, height)
  const previous: Handle = system.selectObject(canvas, bitmap)
  try {
    if (!system.printWindow(window, canvas, WHOLE_CONTENT)) return null
    // A bitmap can't be read while it is selected.
    system.selectObject(canvas, previous)
    // With four bytes a pixel no row needs padding: 800 × 600 takes 1,920,000 bytes.
    const data = Buffer.alloc(width * height * 4)
    const rows: number = system.getDiBits(canvas, bitmap, 0, height, data, bitmapHeader(width, height), 0)
    // The system returns the number of rows it copied; fewer than asked for, or 0 after a failure,
    // is no picture.
    return rows === height ? { width, height, data } : null
  } finally {
    // The context goes first: when `printWindow` fails, the bitmap is still selected in it, and a
    // selected bitmap can't be deleted. The screen's context was borrowed, so it is released, not
    // deleted.
    system.deleteDc(canvas)
    system.deleteObject(bitmap)
    system.releaseDc(null, screen)
  }
}

/** Asks for four bytes a pixel, the first row first. */
function bitmapHeader(width: number, height: number): Buffer {
  // The system's BITMAPINFOHEADER. Fields that aren't written stay 0, which means uncompressed
  // pixels and no colour table.
  const header = Buffer.alloc(40)
  header.writeUInt32LE(header.length, 0)
  header.writeInt32LE(width, 4)
  // A negative height asks for the top row first; a positive one would turn the picture upside
  // down.
  header.writeInt32LE(-height, 8)
  header.writeUInt16LE(1, 12)
  header.writeUInt16LE(32, 14)
  return header
}

function bind(libraryPath: typeof systemLibrary) {
  const { load, pointer, proto } = loadKoffi()
  const [user32, gdi32, dwmapi] = ['user32', 'gdi32', 'dwmapi'].map((name) => load(libraryPath(name)))
  // The type of the callback for `enumWindows`. The system calls it only while that function runs,
  // so it needn't be registered for longer.
  const visit = pointer(proto('__stdcall', 'int32', ['void *', 'intptr_t']))
  return {
    enumWindows: user32!.func('__stdcall', 'EnumWindows', 'int32', [visit, 'intptr_t']),
    isWindowVisible: user32!.func('__stdcall', 'IsWindowVisible', 'int32', ['void *']),
    isIconic: user32!.func('__stdcall', 'IsIconic', 'int32', ['void *']),
    getWindowText: user32!.func('__stdcall', 'GetWindowTextW', 'int32', ['void *', 'void *', 'int32']),
    getClassName: user32!.func('__stdcall', 'GetClassNameW', 'int32', ['void *', 'void *', 'int32']),
    getWindowRect: user32!.func('__stdcall', 'GetWindowRect', 'int32', ['void *', 'void *']),
    setThreadDpiAwareness: user32!.func('__stdcall', 'SetThreadDpiAwarenessContext', 'void *', ['intptr_t']),
    getSystemMetrics: user32!.func('__stdcall', 'GetSystemMetrics', 'int32', ['int32']),
    getDc: user32!.func('__stdcall', 'GetDC', 'void *', ['void *']),
    releaseDc: user32!.func('__stdcall', 'ReleaseDC', 'int32', ['void *', 'void *']),
    printWindow: user32!.func('__stdcall', 'PrintWindow', 'int32', ['void *', 'void *', 'uint32']),
    getWindowAttribute: dwmapi!.func('__stdcall', 'DwmGetWindowAttribute', 'int32', [
      'void *',
      'uint32',
      'void *',
      'uint32',
    ]),
    createCompatibleDc: gdi32!.func('__stdcall', 'CreateCompatibleDC', 'void *', ['void *']),
    createCompatibleBitmap: gdi32!.func('__stdcall', 'CreateCompatibleBitmap', 'void *', ['void *', 'int32', 'int32']),
    selectObject: gdi32!.func('__stdcall', 'SelectObject', 'void *', ['void *', 'void *']),
    getDiBits: gdi32!.func('__stdcall', 'GetDIBits', 'int32', [
      'void *',
      'void *',
      'uint32',
      'uint32',
      'void *',
      'void *',
      'uint32',
    ]),
    deleteObject: gdi32!.func('__stdcall', 'DeleteObject', 'int32', ['void *']),
    deleteDc: gdi32!.func('__stdcall', 'DeleteDC', 'int32', ['void *']),
  }
}
