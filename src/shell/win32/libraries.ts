/** The way to the system's own functions. The package that calls them is loaded by the first who needs it. */
import { createRequire } from 'node:module'

type Koffi = typeof import('koffi')
/** An address in the system's memory, good for nothing but further calls. */
export type Handle = bigint

/** Where the library of a name lies; replaced in tests. */
type LibraryPath = (name: string) => string

export function loadKoffi(): Koffi {
  return createRequire(import.meta.url)('koffi')
}

export const systemLibrary: LibraryPath = (name) => `${name}.dll`
