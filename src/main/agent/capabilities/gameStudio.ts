/**
 * Makes an agent a maker of games, whose workspace is a folder of the game library. One plans, builds step by step, draws and
 * plays what it builds; the other writes a whole game in one go, and hands it over when more is asked of it. Both shape the
 * session, so presets choose them, and no list offers them.
 */
import { GAME_STUDIO_ID, GAME_STUDIO_QUICK_ID, OFFER_GAME_AGENT_TOOL } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { workspacePathOf, type GeneratedMedia } from '../files/generatedMedia.ts'
import { readGame, setGameIcon, updateGame } from '../games/library.ts'
import { jsonResult, textResult, type AgentTool } from '../tools/agentTool.ts'
import type { WindowTools } from '../tools/windowTools.ts'
import type { AgentCapability, CapabilityHost } from './capability.ts'
import { gameStudioSkill } from './gameStudioSkill.ts'
import { mediaToolNames } from './media.ts'

/**
 * The record of generated media decides what may become a cover, and the renderer puts the offer
 * to the user.
 */
export interface GameStudioDeps
  extends Pick<GeneratedMedia, 'isGeneratedMedia'>, Pick<WindowTools, 'executeToolInRenderer'> {}

/**
 * Every field is optional, even `action`, because a model fills them in. `describeGame` therefore
 * checks what it needs by itself.
 */
interface GameToolInput {
  action?: string
  name?: string
  description?: string
  path?: string
}

const NO_GAME =
  'This workspace is not a game folder, so it has no library card. Select the Dodo Rurid preset to work on a game.'
/**
 * Names the file and the tool that the quick session has, so it must change together with
 * `writableFiles` and the tool's name below.
 */
const HANDOFF =
  'The plan is approved — build it. Send the whole game as one `write` to `index.html`, exactly as planned, then name it with the `game` tool. No restating the plan and no questions: the next thing you send is the file.'

/**
 * Returns both capabilities as plain descriptions. What depends on the session is a function of
 * the host, so one set of them can serve many sessions.
 */
export function createGameStudioCapabilities(deps: GameStudioDeps): AgentCapability[] {
  return [
    {
      id: GAME_STUDIO_ID,
      label: 'Game studio',
      summary:
        'Build playable browser games with generated art, then test them in the browser. Needs media generation and web debugging.',
      requires: ['media', 'web-debug'],
      // The skill names just the media tools that this host has, so the model isn't sent to a tool
      // it can't call.
      buildSkills: (host) => [gameStudioSkill(mediaToolNames(host))],
      buildTools: (host) => [gameTool(host, deps)],
      // Speech tools don't count here: a session that has only those still gets `media`, but not
      // this studio.
      unavailableReason: (host) =>
        mediaToolNames(host).length === 0
          ? 'Needs media generation — enable an image tool, or install a ComfyUI image workflow.'
          : undefined,
      lazyEligible: false,
      planningEnd: 'plan-file',
    },
    {
      id: GAME_STUDIO_QUICK_ID,
      label: 'Game studio (one shot)',
      summary:
        'Write a whole browser game into a single HTML file in one step, then name it in the library. No art, no play-testing.',
      // This one can write a single file and requires no other capability, so the offer is its way
      // to pass on whatever goes beyond that.
      buildTools: (host) => [gameTool(host, deps), offerTool(host, deps)],
      lazyEligible: false,
      ownSession: { baseTools: ['write'], writableFiles: ['index.html'] },
      planHandoff: HANDOFF,
      planningEnd: 'first-write',
    },
  ]
}

/**
 * The tool keeps no state of its own. Each call reads the card from the folder again, so it sees
 * what earlier calls changed.
 */
function gameTool(host: CapabilityHost, deps: GameStudioDeps): AgentTool {
  return {
    name: 'game',
    label: 'game',
    description:
      "Describe the game in this workspace for the user's game library: its title, a one-sentence description, and a cover image you generated. Call it once the game runs.",
    parameters: {
      type: 'object',
      additionalProperties: false,
      required: ['action'],
      properties: {
        action: {
          type: 'string',
          enum: ['set_metadata', 'set_icon', 'get'],
          description:
            'set_metadata: set the title and/or description shown in the library; set_icon: use a generated image as the cover; get: read the current card.',
        },
        name: { type: 'string', description: 'Title of the game (action=set_metadata).' },
        description: { type: 'string', description: 'One sentence on how the game plays (action=set_metadata).' },
        path: {
          type: 'string',
          description:
            'Workspace-relative image to use as the cover (action=set_icon): a path a media call reported under "savedFiles", or a file the user attached under "attachments/".',
        },
      },
    },
    // `describeGame` is synchronous, but an error it throws still reaches the caller as a
    // rejection, since this function is async.
    execute: async (_id, input: GameToolInput) => textResult(describeGame(host, deps, input)),
  }
}

/** Says of what is wrong with the model's input in an answer, so that it can put it right. */
function describeGame(host: CapabilityHost, deps: GameStudioDeps, input: GameToolInput): string {
  const { action, name, description, path } = input
  const { workspaceDir } = host
  // Comes first because no action makes sense without a card. The same reading serves the answer
  // to `get` at the end.
  const game = readGame(workspaceDir)
  if (!game) return NO_GAME
  if (action === 'set_metadata') {
    // A blank name counts as missing, but an empty description doesn't, as it is the way to clear
    // one. So a lone name of ' ' is turned down, and a lone description of '' goes through.
    if (!name?.trim() && description === undefined) return 'Provide a name and/or a description.'
    // Passes on only the fields that were given, so that the library keeps the others. Spreading
    // an empty text, `undefined` or `false` adds no key.
    const changed = updateGame(workspaceDir, {
      ...(name?.trim() && { name: name.trim() }),
      ...(description !== undefined && { description }),
    })
    // Answers with the card as it is after the update, so the model also sees the field that it
    // didn't touch.
    return `Library card updated: ${changed.name} — ${changed.description}`
  }
  if (action === 'set_icon') {
    if (!path) return 'Provide the path of the image to use as the cover.'
    // Must come before the check: it brings `./generated/a.png`, `/workspace/generated/a.png` and
    // the absolute path to the one form that the check and the library compare.
    const cover = workspacePathOf(workspaceDir, path)
    const refusal = coverRefusal(host, deps, cover)
    if (refusal) return refusal
    // An allowed path can still fail, for example when a generated picture has since been deleted.
    // The model gets the message as an answer and can try another path.
    try {
      return `Cover image set to ${setGameIcon(workspaceDir, cover).icon}.`
    } catch (error) {
      return extractMessage(error)
    }
  }
  // A missing or unknown action ends here too and gets the current card. An empty description
  // shows as '(none)', just like an absent one.
  return [
    `name: ${game.name}`,
    `description: ${game.description || '(none)'}`,
    `icon: ${game.icon ?? '(none)'}`,
    `saved to library: ${game.published ? 'yes' : 'not yet'}`,
  ].join('\n')
}

/** A model that was refused a picture likes to write a file and call it one. This leads it back to the missing call. */
function coverRefusal(host: CapabilityHost, { isGeneratedMedia }: GameStudioDeps, path: string): string | undefined {
  // Expects a path that is already resolved. With a raw `attachments/../generated/faked.png` the
  // prefix alone would let the picture through. A generated file is judged by the record, not by
  // its folder.
  if (path.startsWith('attachments/') || isGeneratedMedia(host.workspaceDir, path)) {
    return undefined
  }
  // Names the tools of this session, so the hint may read "Generate one with `generateImage` /
  // `editImage`". Without any, it points to attachments instead.
  const tools = mediaToolNames(host).map((name) => `\`${name}\``)
  const how =
    tools.length > 0
      ? `Generate one with ${tools.join(' / ')} and pass a path from its "savedFiles".`
      : 'This session has no media tool, so only a file the user attached can be the cover.'
  return `'${path}' is not an image this session produced. ${how} A file written with \`write\` or the shell is not a picture and cannot be the cover.`
}

/**
 * Takes only the session's id from the host, since the window handles the offer.
 */
function offerTool({ sessionId }: CapabilityHost, { executeToolInRenderer }: GameStudioDeps): AgentTool {
  return {
    name: 'offer_game_agent',
    label: 'offer_game_agent',
    description:
      'Offer to hand this game over to Dodo Rurid, which keeps the same folder but can read and edit the file you wrote, play-test it in a browser and generate art for it. Call this when the user reports a bug, asks to change a game that is already written, or asks for something you have no tool for. If they accept, Dodo Rurid starts on their request itself, from the summary you send. The result says whether they accepted.',
    parameters: {
      type: 'object',
      additionalProperties: false,
      required: ['reason', 'summary'],
      properties: {
        reason: {
          type: 'string',
          description:
            'What the user asked for, in one sentence and in their terms. It is shown to them on the offer, e.g. "the ship keeps moving after you let go of the key".',
        },
        summary: {
          type: 'string',
          description:
            'Two or three sentences for the agent taking over, which never sees this conversation: the game you wrote, its controls, the entities and their state, and anything you left unfinished or know to be shaky.',
        },
      },
    },
    // Missing fields become empty texts, so the renderer gets two strings either way.
    async execute(toolCallId, { reason = '', summary = '' }, signal) {
      // The renderer knows this tool by the shared constant, which differs from the name that the
      // model calls.
      const call = { sessionId, toolCallId, toolName: OFFER_GAME_AGENT_TOOL, input: { reason, summary } }
      // Waits for the user's decision. A refusal is an ordinary result with `accepted: false`, not
      // an error, so the model can go on from there.
      return jsonResult(await executeToolInRenderer(call, signal))
    },
  }
}
