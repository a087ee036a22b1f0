/** Gives downloads their service, and answers the main process's prompts. Once per page load, before the stores have their data. */
import { startModelDownloader } from './downloads/startModelDownloader.ts'
import { startPermissionsAdapter } from './prompts/adapter.ts'

export function startModels(): void {
  startModelDownloader()
  startPermissionsAdapter()
}
