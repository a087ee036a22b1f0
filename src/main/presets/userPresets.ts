/**
 * The user's own presets on disk. A file is named after its preset as far as letters and digits of ASCII go, so two
 * names in another script can ask for one file: the name inside tells whose it is, and a number is added.
 */
import { existsSync } from 'node:fs'
import { readFile, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { withoutByteOrderMark } from '../../common/lib/byteOrderMark.ts'
import { ownDocumentsFolder } from '../kernel/files/documentsFolder.ts'
import { atomicWrite, makeWriteChains } from '../kernel/files/jsonFiles.ts'
import { presetFileStem } from './presetFiles.ts'

/** One change at a time, from the choice of a file to its end: two new presets must not get the same one. */
const changes = makeWriteChains()

const NamedPresetSchema = z.object({ name: z.string() })

export function userPresetsDir(): string {
  return join(ownDocumentsFolder(), 'Zembrix', 'presets')
}

/** Writes the text as it is, in place of an older preset of that name; answers the file. Throws without a name. */
export async function saveUserPreset(folder: string, presetContent: string): Promise<string> {
  const { name } = NamedPresetSchema.parse(JSON.parse(presetContent))
  return changes.serialize(folder, async () => {
    const path = (await filesOf(folder, name))[0] ?? freeFile(folder, name)
    await atomicWrite(path, presetContent)
    return path
  })
}

/** Removes the preset of that name and no other; answers the files that went. */
export async function deleteUserPreset(folder: string, name: string): Promise<string[]> {
  const presetName = z.string().parse(name)
  return changes.serialize(folder, async () => {
    const files = await filesOf(folder, presetName)
    for (const file of files) await rm(file, { force: true })
    return files
  })
}

async function filesOf(folder: string, presetName: string): Promise<string[]> {
  if (!existsSync(folder)) return []
  const files = (await readdir(folder))
    .filter((file) => file.endsWith('.json'))
    .map((file) => join(folder, file))
    .sort()
  const names = await Promise.all(files.map(presetNameIn))
  return files.filter((_, index) => names[index] === presetName)
}

async function presetNameIn(file: string): Promise<string | undefined> {
  try {
    return NamedPresetSchema.parse(JSON.parse(withoutByteOrderMark(await readFile(file, 'utf8')))).name
  } catch {
    return undefined
  }
}

function freeFile(folder: string, presetName: string): string {
  const base = join(folder, presetFileStem(presetName))
  for (let number = 2, path = `${base}.json`; ; number += 1) {
    if (!existsSync(path)) return path
    path = `${base}_${number}.json`
  }
}
