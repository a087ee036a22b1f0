/**
 * The agent runtime and the shell emulator, two large packages that nobody pays for before the first agent turn. Every
 * value of them comes from here. Their versions are pinned, since what surrounds them leans on how they work inside.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

export type AgentRuntime = Awaited<ReturnType<typeof importRuntime>>
export type ShellEmulator = Awaited<ReturnType<typeof importEmulator>>

/** Its folder for settings, skills and what extensions keep. Never the one in a user's home, which is theirs. */
export function agentFolder(appData: string): string {
  const folder = join(appData, 'pi', 'agent')
  mkdirSync(folder, { recursive: true })
  return folder
}

let runtime: Promise<AgentRuntime> | undefined
let emulator: Promise<ShellEmulator> | undefined

export function loadAgentRuntime(folder: string): Promise<AgentRuntime> {
  return (runtime ??= importRuntime(folder))
}

export function loadShellEmulator(): Promise<ShellEmulator> {
  return (emulator ??= importEmulator())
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

function importEmulator() {
  return import('just-bash')
}
