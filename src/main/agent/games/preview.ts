/**
 * Shows agents the pages of their workspace. Nobody serves a folder before one of its pages is opened, and there is one
 * server at a time, for the session that opened a page last; with it goes that session's browser. A server that can't
 * start leaves the agent without its pages, and no turn fails for it.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { createPreviewBrowser, type PreviewBrowser, type PreviewBrowserOptions } from './previewBrowser.ts'
import { pathOnPreviewServer, startPreviewServer, type PreviewServer } from './previewServer.ts'

export interface Preview {
  /** An address may also be the name of a file in the workspace. */
  runBrowserAction: PreviewBrowser['runBrowserAction']
  closeServer(): Promise<void>
  /** Without a session, the browsers of all. */
  closeBrowser(sessionId?: string): Promise<void>
}

interface Runtime {
  sessionId: string
  workspaceDir: string
  /** Nothing when it didn't start. */
  server: Promise<PreviewServer | undefined>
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

  async function serverOf(sessionId: string, workspaceDir: string): Promise<PreviewServer | undefined> {
    if (current?.sessionId === sessionId && current.workspaceDir === workspaceDir) return current.server
    const closed = closeServer()
    const { server } = (current = { sessionId, workspaceDir, server: start(workspaceDir) })
    await closed
    return server
  }

  return {
    closeServer,
    closeBrowser: (sessionId) => (sessionId === undefined ? closeAllBrowserSessions() : closeBrowserSession(sessionId)),
    async runBrowserAction(sessionId, workspaceDir, { url, ...input }, signal) {
      const path = url ? pathOnPreviewServer(url) : undefined
      const server = path === undefined ? undefined : await serverOf(sessionId, workspaceDir)
      const address = server && path ? URL.parse(path, server.baseUrl)?.href : url
      return runBrowserAction(sessionId, workspaceDir, { ...input, url: address }, signal)
    },
  }
}
