/** Loads the parts, each once. One that fails is reported, and tried again when somebody needs it. */
import { shallowReactive, type Component } from 'vue'
import type { ModeType } from '../../common/types/preset.ts'
import { whenIdle } from '../lib/idle.ts'
import { whenOpen } from '../lib/openingReads.ts'
import { useErrors } from '../store/errors.ts'
import { useI18N } from '../store/i18n.ts'
import { laterStores, type LaterStores } from './laterStores.ts'
import type { ModeView, Part, Place, SetupPage } from './part.ts'
import { partNames, parts, partWithMode, type PartName } from './parts.ts'

const loaded = shallowReactive(new Map<PartName, Part>())
const loading = new Map<PartName, Promise<void>>()

/** One after another, whenever the window has nothing else to do. */
export async function loadAllParts(): Promise<void> {
  for (const name of partNames) {
    await whenIdle()
    await loadPart(name)
  }
}

/** Settles when the part is there, or has failed. */
export function loadPart(name: PartName): Promise<void> {
  const running = loading.get(name) ?? load(name)
  loading.set(name, running)
  return running
}

async function load(name: PartName): Promise<void> {
  try {
    // A question of the main process may ask for it earlier.
    await whenOpen()
    const { part, english } = await parts[name].load()
    await useI18N().addPart(name, english)
    Object.assign(laterStores, await part.start?.())
    loaded.set(name, part)
  } catch (failure) {
    loading.delete(name)
    useErrors().report(failure, { code: 'window/part-not-loaded', context: { part: name }, surface: 'silent' })
  }
}

/** The part that brings a store. */
const HOMES: Record<keyof LaterStores, PartName> = {
  agentMode: 'agents',
  agentTasks: 'agents',
  sessionSettings: 'agents',
  sessionPrompts: 'agents',
  answerSessions: 'agents',
  artifactRuns: 'media',
  imagePanel: 'media',
  mediaModels: 'media',
  models3d: 'media',
  homeAgent: 'channels',
  speech: 'speech',
  speechSetup: 'speech',
  directSpeech: 'speech',
}

/** For whatever leaves the window: a store that isn't there yet says neither yes nor no. */
export async function whenThere<Name extends keyof LaterStores>(name: Name): Promise<LaterStores[Name]> {
  if (!laterStores[name]) await loadPart(HOMES[name])
  const store: LaterStores[Name] | undefined = laterStores[name]
  if (!store) throw new Error("This isn't available yet.")
  return store
}

/** For a component of the shell that has its texts in a part. */
export function withTexts<Module>(name: PartName, load: () => Promise<Module>): () => Promise<Module> {
  return async () => (await Promise.all([load(), loadPart(name)]))[0]
}

/** Nothing until the mode's part is there, which this asks for. */
export function laterView(mode: ModeType): ModeView | undefined {
  const name = partWithMode(mode)
  if (!name) return undefined
  if (!loaded.has(name)) void loadPart(name)
  return loaded.get(name)?.views?.[mode]
}

export function laterSettings(mode: ModeType): Component | undefined {
  return loadedParts().find(({ settings }) => settings?.[mode])?.settings?.[mode]
}

export function setupPage(page: SetupPage): Component | undefined {
  return loadedParts().find(({ setupPages }) => setupPages?.[page])?.setupPages?.[page]
}

export function toolCard(tool = ''): Component | undefined {
  return loadedParts().find(({ toolCards }) => toolCards?.[tool])?.toolCards?.[tool]
}

export function componentsIn(place: Place): Component[] {
  return loadedParts().flatMap(({ places }) => places?.[place] ?? [])
}

/** In the order of their list, whichever came first. */
function loadedParts(): Part[] {
  return partNames.flatMap((name) => loaded.get(name) ?? [])
}
