/** What a file is to the prompt bar: pictures and clips by their type, documents by the ending of their name. */
import { validFileExtensions, type ValidFileExtension } from '../../../common/types/rag.ts'

export interface SortedFiles {
  images: File[]
  audio: File[]
  documents: File[]
  /** Nothing that a prompt takes, such as tables, web pages and folders. */
  others: File[]
}

export function sortFiles(files: readonly File[]): SortedFiles {
  const images = files.filter(({ type }) => type.startsWith('image/'))
  const audio = files.filter(({ type }) => type.startsWith('audio/'))
  const rest = files.filter((file) => !images.includes(file) && !audio.includes(file))
  const documents = rest.filter(({ name }) => documentType(name) !== undefined)
  return { images, audio, documents, others: rest.filter((file) => !documents.includes(file)) }
}

/** The last segment of a path on any system. */
export function fileNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? ''
}

/** Absent: not a document that can be read. */
export function documentType(path: string): ValidFileExtension | undefined {
  const [ending] = /(?<=.\.)[^.]+$/.exec(fileNameOf(path)) ?? []
  return validFileExtensions.find((type) => type === ending?.toLowerCase())
}
