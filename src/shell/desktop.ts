/**
 * What the application reaches beyond its own windows: shortcuts that work in every program, and pictures of other programs'
 * windows. A desktop that allows neither says so: a shortcut answers false, a capture fails with a sentence for the user.
 */
import { createWindowsShortcuts } from './win32/globalShortcuts.ts'
import { createWindowsWindows } from './win32/windowCapture.ts'
import { createX11Shortcuts } from './x11/globalShortcuts.ts'
import { createX11Windows } from './x11/windowCapture.ts'

export interface GlobalShortcuts {
  /** The keys as they are written, "Alt+Shift+C". False when the system, or another program that holds them, refuses. */
  register(keys: string, onPress: () => void): Promise<boolean>
  /** Harmless for keys that aren't registered. */
  release(keys: string): Promise<void>
}

export interface DesktopWindow {
  /** Holds for as long as the window is open. */
  id: string
  title: string
  /** What the system calls the program that the window belongs to; ids are given anew. */
  program: string
}

export interface Size {
  width: number
  height: number
}

export interface DesktopWindows {
  list(): Promise<DesktopWindow[]>
  /** A PNG file, made smaller to fit; null while nothing of the window is drawn, as when it is minimised. */
  picture(id: string, fit: Size): Promise<Uint8Array | null>
  /** Of the main screen, in its own pixels. */
  screenSize(): Promise<Size>
}

export interface Desktop {
  shortcuts: GlobalShortcuts
  windows: DesktopWindows
}

export function openDesktop(platform: NodeJS.Platform = process.platform): Desktop {
  if (platform === 'win32') return { shortcuts: createWindowsShortcuts(), windows: createWindowsWindows() }
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (platform !== 'linux' || !DISPLAY) return { shortcuts: noShortcuts, windows: noWindows }
  // Under Wayland a key grab holds only while one of the old-style windows has the focus.
  return { shortcuts: WAYLAND_DISPLAY ? noShortcuts : createX11Shortcuts(), windows: createX11Windows() }
}

const noShortcuts: GlobalShortcuts = { register: async () => false, release: async () => {} }

async function refuse(): Promise<never> {
  throw new Error("This desktop doesn't let Zembrix capture the windows of other programs.")
}

const noWindows: DesktopWindows = { list: refuse, picture: refuse, screenSize: refuse }
