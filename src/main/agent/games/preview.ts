/**
 * Shows agents the pages of their workspace. There is one server at a time, for the session whose turn ran last; with it
 * goes that session's browser. A server that can't start leaves the agent without an address, and no turn fails for it.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { WorkspacePreview } from '../sessions/sessions.ts'
import { createPreviewBrowser, type PreviewBrowser, type PreviewBrowserOptions } from './previewBrowser.ts'
import { startPreviewServer, type PreviewServer } from './previewServer.ts'

export interface Preview extends WorkspacePreview, Pick<PreviewBrowser, 'runBrowserAction'> {
  /** An address for the name of a file in the workspace; whatever is an address already stays as it is. */
  resolvePreviewUrl(url: string | undefined): string | undefined
}

interface Runtime {
  sessionId: string
  workspaceDir: string
  /** Nothing when it didn't start. */
  server: Promise<PreviewServer | undefined>
  baseUrl?: string
}

const SOURCE = 'piWorkspaceRuntime'

export function createPreview(options: PreviewBrowserOptions): Preview {
  const { log } = options
  const { runBrowserAction, closeBrowserSession, closeAllBrowserSessions } = createPreviewBrowser(options)
  let current: Runtime | undefined

  async function start(folder: string): Promise<PreviewServer | undefined> {
    try {
      const server = await startPreviewServer(folder, (message) => log.warn(message, SOURCE))
      log.info(`workspace served at ${server.baseUrl} (root ${folder})`, SOURCE)
      return server
    } catch (error) {
      log.warn(`failed to start workspace server: ${extractMessage(error)}`, SOURCE)
      return undefined
    }
  }

  async function closeServer(): Promise<void> {
    const closing = current
    current = undefined
    if (!closing) return
    await closeBrowserSession(closing.sessionId)
    ;(await closing.server)?.close()
  }

  return {
    async urlOf(sessionId, workspaceDir) {
      if (current?.sessionId !== sessionId || current.workspaceDir !== workspaceDir) {
        const closed = closeServer()
        current = { sessionId, workspaceDir, server: start(workspaceDir) }
        await closed
      }
      const runtime = current
      runtime.baseUrl = (await runtime.server)?.baseUrl
      return runtime.baseUrl
    },
    closeServer,
    closeBrowser: (sessionId) => (sessionId === undefined ? closeAllBrowserSessions() : closeBrowserSession(sessionId)),
    resolvePreviewUrl(url) {
      const base = current?.baseUrl
      if (!url || !base || /^[a-z][a-z0-9+.-]*:/i.test(url)) return url
      return URL.parse(url.replace(/^\/+/, ''), base)?.href ?? url
    },
    runBrowserAction,
  }
}
