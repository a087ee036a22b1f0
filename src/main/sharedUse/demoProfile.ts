/**
 * The demo profile that a product mode ships for Shared Use stations, with its picture turned into a data URI. A
 * station without one works all the same, so at start a broken profile is only logged.
 */
import { existsSync, readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { DemoProfileSchema, type DemoProfile } from '../../common/types/sharedUse.ts'
import type { Log } from '../observability/log.ts'

type ProfileLog = Pick<Log, 'warn' | 'error'>

const SOURCE = 'demo-profile'
const MEDIA_TYPES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
}

/** null when the mode has no profile; throws on one that can't be used. */
export function loadDemoProfile(modeDemoDir: string, baseDemoDir: string, log?: ProfileLog): DemoProfile | null {
  const path = join(modeDemoDir, '_profile.json')
  if (!existsSync(path)) {
    log?.warn(`Demo mode enabled but no _profile.json found at ${path}`, SOURCE)
    return null
  }
  const profile = DemoProfileSchema.parse(JSON.parse(readFileSync(path, 'utf8')))
  if (!profile.inputImage) return profile
  return { ...profile, inputImage: pictureDataUri(profile.inputImage, [modeDemoDir, baseDemoDir]) }
}

/** As `loadDemoProfile`, for a mode by name; a failure is logged and gives null. */
export function loadModeDemoProfile(modesDir: string, mode: string, log: ProfileLog): DemoProfile | null {
  try {
    return loadDemoProfile(join(modesDir, mode, 'demo'), join(modesDir, 'base', 'demo'), log)
  } catch (error) {
    log.error(`Failed to load demo profile: ${error}`, SOURCE)
    return null
  }
}

function pictureDataUri(name: string, folders: string[]): string {
  const path = folders.map((folder) => join(folder, name)).find(existsSync)
  if (!path) {
    throw new Error(`Demo profile references inputImage "${name}" but file not found in ${folders.join(' or ')}`)
  }
  const extension = extname(path).toLowerCase()
  const mediaType = MEDIA_TYPES[extension]
  if (!mediaType) throw new Error(`Demo profile inputImage "${name}" has unsupported extension "${extension}"`)
  return `data:${mediaType};base64,${readFileSync(path).toString('base64')}`
}
