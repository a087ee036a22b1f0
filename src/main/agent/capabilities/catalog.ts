/**
 * The capabilities that the application brings, in the order of the settings list. Of two tools of one name the later one
 * wins, and the tools of MCP servers come before all of these.
 */
import type { Notifier } from '../notifier/notifier.ts'
import type { AgentCapability } from './capability.ts'
import { createDocumentSearchCapability, type DocumentSearchDeps } from './documentSearch.ts'
import { createGameStudioCapabilities, type GameStudioDeps } from './gameStudio.ts'
import { createMediaCapability, type MediaCapabilityDeps } from './media.ts'
import { createMemoryCapability, type MemoryDeps } from './memory/memory.ts'
import { createNotifyCapability } from './notify.ts'
import { createWebCapability, type WebCapabilityDeps } from './web.ts'
import { createWebDebugCapability, type WebDebugDeps } from './webDebug.ts'

export interface CatalogDeps
  extends
    MediaCapabilityDeps,
    DocumentSearchDeps,
    WebDebugDeps,
    GameStudioDeps,
    MemoryDeps,
    Pick<Notifier, 'sendNotification'> {
  webBrowser: WebCapabilityDeps
}

export function createCatalog(deps: CatalogDeps): AgentCapability[] {
  return [
    createWebDebugCapability(deps),
    createWebCapability(deps.webBrowser),
    createMediaCapability(deps),
    createMemoryCapability(deps),
    createDocumentSearchCapability(deps),
    createNotifyCapability(deps),
    ...createGameStudioCapabilities(deps),
  ]
}
