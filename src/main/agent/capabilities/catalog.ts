import type { Notifier } from '../notifier/notifier.ts'
/**
 * The capabilities that the application brings, in the order of the settings list. Of two tools of one name the later one
 * wins, and the tools of MCP servers come before all of these.
 */
import type { AgentCapability } from './capability.ts'
import { createDocumentSearchCapability, type DocumentSearchDeps } from './documentSearch.ts'
import { createMediaCapability, type MediaCapabilityDeps } from './media.ts'
import { createMemoryCapability } from './memory/memory.ts'
import { createNotifyCapability } from './notify.ts'
import { createWebCapability, type WebCapabilityDeps } from './web.ts'

export interface CatalogDeps extends MediaCapabilityDeps, DocumentSearchDeps, Pick<Notifier, 'sendNotification'> {
  webBrowser: WebCapabilityDeps
}

export function createCatalog(deps: CatalogDeps): AgentCapability[] {
  return [
    createWebCapability(deps.webBrowser),
    createMediaCapability(deps),
    createMemoryCapability(deps.log),
    createDocumentSearchCapability(deps),
    createNotifyCapability(deps),
  ]
}
