import { loadKoffi, systemLibrary } from './libraries.ts'

const DOCUMENTS = 5
const LONGEST_PATH = 260

/** Where the Explorer has the user's documents: in OneDrive, or wherever the user has moved them. Nothing: it can't tell. */
export function findWindowsDocuments(libraryPath = systemLibrary): string | undefined {
  const shell32 = loadKoffi().load(libraryPath('shell32'))
  const types = ['void *', 'int32', 'void *', 'uint32', 'void *']
  const getFolderPath = shell32.func('__stdcall', 'SHGetFolderPathW', 'int32', types)
  const path = Buffer.alloc(LONGEST_PATH * 2)
  return getFolderPath(null, DOCUMENTS, null, 0, path) === 0 ? path.toString('utf16le').split('\0')[0] : undefined
}
