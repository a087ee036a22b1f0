/** Capabilities as the settings name them. The main process describes them in English, for the model as well. */
import type { AgentCapabilityInfo } from '../../../common/types/agent.ts'
import { findText } from '../texts.ts'

/** MCP servers have no texts here and keep their own. */
export function inOwnWords(capability: AgentCapabilityInfo): AgentCapabilityInfo {
  const key = `AGENT_CAPABILITY_${capability.id.toUpperCase().replaceAll('-', '_')}`
  const { label, summary, unavailableReason, commands } = capability
  return {
    ...capability,
    label: findText(key) ?? label,
    summary: findText(`${key}_HINT`) ?? summary,
    unavailableReason: unavailableReason && (findText(`${key}_UNAVAILABLE`) ?? unavailableReason),
    commands: commands.map(({ command, description }) => ({
      command,
      description: findText(`AGENT_COMMAND_${command.slice(1).toUpperCase().replaceAll('-', '_')}`) ?? description,
    })),
  }
}
