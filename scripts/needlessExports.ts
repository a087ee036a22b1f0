/**
 * Exports that no other file names. Without its `export` the compiler tells when nothing needs a declaration any more. Tests
 * count: a rule that is tested by itself has to be reachable. Names are compared as words, which is quick and never wrong
 * about an export that is needed; a few needless ones, whose word stands elsewhere too, go unseen.
 */
import { readFileSync, writeFileSync } from 'node:fs'

interface NeedlessExport {
  file: string
  name: string
}

/** Whoever writes presets in TypeScript types a variant's overrides with it. */
const kept = new Set(['DeepPartial'])
const EXPORT = /^export (?=(?:async )?(?:function\*?|const|let|class|abstract class|type|interface|enum) (\w+))/gm

export function needlessExports(files: string[]): NeedlessExport[] {
  const texts = new Map(files.map((file) => [file, readFileSync(file, 'utf8')]))
  /** The one file that a word stands in; null when several have it. */
  const homes = new Map<string, string | null>()
  for (const [file, text] of texts) {
    for (const [word] of text.matchAll(/\w+/g)) {
      const home = homes.get(word)
      if (home === undefined) homes.set(word, file)
      else if (home !== file) homes.set(word, null)
    }
  }
  return [...texts].flatMap(([file, text]) =>
    [...text.matchAll(EXPORT)].flatMap(([, name]) =>
      homes.get(name) === file && !kept.has(name) ? [{ file, name }] : [],
    ),
  )
}

export function takeBack(exports: NeedlessExport[]): void {
  for (const [file, own = []] of Map.groupBy(exports, (needless) => needless.file)) {
    const names = new Set(own.map(({ name }) => name))
    const text = readFileSync(file, 'utf8')
    writeFileSync(
      file,
      text.replace(EXPORT, (word, name: string) => (names.has(name) ? '' : word)),
    )
  }
}
