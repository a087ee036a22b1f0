/** The file and shell tools of one session, in the sandbox or on the real computer. */
import type { ExtensionFactory, ToolDefinition } from '@mariozechner/pi-coding-agent'
import type { Log } from '../../observability/log.ts'
import type { AgentRuntime } from '../runtime/loadRuntime.ts'
import type { AgentSkill } from '../tools/skills.ts'
import { createFileTools } from './fileTools.ts'
import { createHeavyWork } from './heavyWork.ts'
import { createHostWorkspace, type FindShell } from './hostShell.ts'
import { shrinkLargePictures } from './largePictures.ts'
import type { ReadDocumentText } from './readableText.ts'
import { createSandbox } from './sandbox.ts'

export interface AgentToolAccessOptions {
  /** The real path, without symbolic links. */
  workspaceDir: string
  /** The user switched the real shell on, and the application is in developer mode. */
  unsandboxed: boolean
  skills: AgentSkill[]
  /** The only tools that stay; of a capability that owns its session, as `writableFiles`. */
  baseTools?: string[]
  /** Relative to the workspace; the only files that may be written. */
  writableFiles?: string[]
}

export interface AgentToolAccess {
  definitions: ToolDefinition[]
  cwd: string
  /** What the session's other tools need of this one's thread. */
  extension: ExtensionFactory
  dispose(): void
}

interface ToolAccessDeps {
  runtime: AgentRuntime
  /** The program of the thread for heavy work. */
  workerEntry: string
  /** See unfinished.ts. */
  unfinishedNotes: string
  readDocumentText: ReadDocumentText
  findShell: FindShell
  log: Log
}

export function createAgentToolAccess(
  options: AgentToolAccessOptions,
  { runtime, workerEntry, unfinishedNotes, readDocumentText, findShell, log }: ToolAccessDeps,
): AgentToolAccess {
  const { workspaceDir, unsandboxed, baseTools } = options
  const { skills, writableFiles } = options
  const place = { workspaceDir, skills, writableFiles, unfinishedNotes }
  const heavy = createHeavyWork(workerEntry, unsandboxed ? undefined : place)
  const workspace = unsandboxed ? createHostWorkspace(runtime, place, heavy, findShell) : createSandbox(place, heavy)
  const tools = createFileTools(runtime, workspace, heavy, readDocumentText)
  const definitions = tools.filter(({ name }) => baseTools?.includes(name) ?? true)
  const names = definitions.map(({ name }) => name).join(', ')
  log.info(
    `agent tools: ${unsandboxed ? 'HOST SHELL' : 'sandboxed'} mode in ${workspaceDir} (${names})`,
    'piToolOperations',
  )
  return {
    definitions,
    cwd: workspace.cwd,
    extension: shrinkLargePictures(heavy),
    dispose() {
      heavy.dispose()
      workspace.dispose?.()
    },
  }
}
