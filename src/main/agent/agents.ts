/** Agent mode as the application has it: with its window, its log and its folders. */
import { join } from 'node:path'
import type { ShellWindow } from '../../shell/types.ts'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import { isDeveloperMode } from '../kernel/build/developerMode.ts'
import * as eventBus from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import { typedSend } from '../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createAgentMode, type AgentModeDeps } from './agentMode.ts'
import { importAttachment } from './files/attachments.ts'
import { createMediaFileActions, type MediaFileActionDeps } from './files/mediaFileActions.ts'

export interface AgentsOptions extends Pick<
  AgentModeDeps,
  'createModelFetch' | 'queue' | 'readiness' | 'requestDownloadConsent'
> {
  llmServerMtpArmed(backend: 'karvex'): boolean
  userWaits: Pick<UserWaits, 'whileRendererAnswers' | 'isWaitingOnUser' | 'onUserWaitChange'>
  readAgentSessionWorkspaceDir(sessionId: string): Promise<string | null>
  getAudioDir(): string
  mediaUrlPath(url: string): string | undefined
}

export type Agents = ReturnType<typeof createAgents>

export function createAgents({ llmServerMtpArmed, userWaits, ...options }: AgentsOptions) {
  const agentMode = createAgentMode({
    ...options,
    appData: appDataFolder(),
    workerEntry: isPackaged() ? join(builtFiles, 'agentWorker.js') : join(import.meta.dirname, 'toolbox', 'worker.ts'),
    isPackaged: isPackaged(),
    isDeveloperMode,
    isDraftModelLoaded: () => llmServerMtpArmed('karvex'),
    isTracing: () => false,
    previewUrl: async () => undefined,
    builtIn: [],
    mcpCapability: (serverId) => ({ id: `mcp:${serverId}`, label: `MCP: ${serverId}`, summary: '' }),
    events: eventBus,
    missingChatModels: async () => [],
    noteAnswerTurn() {},
    windowTools: {
      ...userWaits,
      push(request) {
        const window = eventBus.getKernelEventWindow()
        if (!window || window.destroyed) return false
        typedSend(window, 'agentMode:executeTool', request)
        return true
      },
    },
    log,
  })

  /** Of a session whose first turn has not begun there is only the record. */
  async function sessionWorkspaceDir(sessionId: string): Promise<string | undefined> {
    return (
      agentMode.liveWorkspaceOf(sessionId) ?? ((await options.readAgentSessionWorkspaceDir(sessionId)) || undefined)
    )
  }

  return {
    ...agentMode,
    importAttachment,
    sessionWorkspaceDir,
    /** `ways`: what the application lets anybody do with files. */
    createMediaFileActions: (
      ways: Pick<MediaFileActionDeps, 'open' | 'reveal' | 'saveCopy'> & { drag(path: string): unknown },
    ) =>
      createMediaFileActions({
        sessionWorkspaceDir,
        mediaUrlPath: options.mediaUrlPath,
        audioDir: options.getAudioDir,
        ...ways,
        drag: async (_window: ShellWindow, path) => void (await ways.drag(path)),
      }),
  }
}
