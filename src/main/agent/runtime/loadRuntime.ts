/**
 * The agent runtime, a large package that nobody pays for before the first agent turn. Every value of it comes from here.
 * Its version is pinned, and so is the shell emulator's, since what surrounds them leans on how they work inside.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

export type AgentRuntime = Awaited<ReturnType<typeof importRuntime>>
/** Only ever loaded on the thread that holds a sandbox. */
export type ShellEmulator = typeof import('just-bash')

/** Its folder for settings, skills and what extensions keep. Never the one in a user's home, which is theirs. */
export function agentFolder(appData: string): string {
  const folder = join(appData, 'pi', 'agent')
  mkdirSync(folder, { recursive: true })
  return folder
}

let runtime: Promise<AgentRuntime> | undefined

export function loadAgentRuntime(folder: string): Promise<AgentRuntime> {
  return (runtime ??= importRuntime(folder))
}

async function importRuntime(folder: string) {
  process.env.PI_CODING_AGENT_DIR = folder
  process.env.PI_OFFLINE = '1'
  const [sessions, { completeSimple }, { streamSimpleOpenAICompletions }] = await Promise.all([
    import('@mariozechner/pi-coding-agent'),
    import('@mariozechner/pi-ai'),
    import('@mariozechner/pi-ai/openai-completions'),
  ])
  return { ...sessions, completeSimple, streamSimpleOpenAICompletions }
}
