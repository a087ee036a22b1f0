/** Opening and play-testing the pages that an agent builds: one small tool, and a skill that teaches its use. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { Log } from '../../observability/log.ts'
import { workspaceFileToDataUri } from '../files/workspaceFiles.ts'
import type { Preview } from '../games/preview.ts'
import type { BrowserToolInput } from '../games/previewBrowser.ts'
import { textResult, type AgentTool } from '../tools/agentTool.ts'
import type { SkillSource } from '../tools/skills.ts'
import type { AgentCapability, CapabilityHost } from './capability.ts'

/**
 * The browser itself is behind `preview`; this capability only hands actions over and shows the
 * picture that may come back.
 */
export interface WebDebugDeps {
  preview: Pick<Preview, 'runBrowserAction'>
  /** Under the card of the tool, for the user. */
  showToolImage(sessionId: string, toolCallId: string, dataUri: string, label: string): void
  log: Log
}

const WEB_DEBUG_ID = 'web-debug'

/**
 * The model reads this as the description of `action`, so it has to agree with the `enum` in
 * `PARAMETERS` and with the skill below.
 */
const ACTIONS =
  'open: navigate to `url` (clears previous logs); console: read console messages and uncaught errors since the last open; eval: run `script` in the page and return its result; probe: play-test the page and report errors, whether the animation loop runs, whether the canvas is drawn on and whether it reacts to keys; screenshot: save a PNG of the page into the workspace and return its path (for the user to look at — do not read it back).'

/**
 * Only the action is required. That `open` goes with a url and `eval` with a script is told in
 * words alone; the schema lets a call without them through.
 */
const PARAMETERS = {
  type: 'object',
  additionalProperties: false,
  required: ['action'],
  properties: {
    action: { type: 'string', enum: ['open', 'console', 'eval', 'probe', 'screenshot'], description: ACTIONS },
    url: {
      type: 'string',
      description:
        'Page to open (action=open): either a workspace-relative path like "index.html" (resolved against the workspace preview server) or a full http URL.',
    },
    script: { type: 'string', description: 'JavaScript to evaluate (action=eval).' },
  },
}

/**
 * Teaches a loop: open, probe, edit, then open and probe again. Opening comes first each time
 * because it loads the edited page and clears the old log, so errors from before the fix don't
 * count against it. The tool and action names in the text have to match those of `browserTool` and
 * `PARAMETERS`.
 */
const BROWSER_DEBUGGING_SKILL: SkillSource = {
  name: 'browser-debugging',
  description:
    'Preview and debug a web page you built in the workspace: open it, probe it for errors and signs of life, fix the file, reload.',
  body: `The app already serves the workspace over HTTP, and the browser tool finds a bare file name on that server: you need no port, and never a \`file://\` path. A connection error means that you used an old address; try again with just the file name.

Use the \`browser\` tool. It drives the browser engine that is built into the app.

1. browser with {"action":"open","url":"index.html"}
   Loads the page and clears the old log. The reply says how many errors the page has thrown already.
2. browser with {"action":"probe"}
   The play-test. One call tells the uncaught errors, whether an animation loop runs, how much of the canvas is drawn on, which input the page listens for, what pressing a key changes, and \`window.__game\` if the page has it. Its last line, the verdict, names the one thing to fix next.
3. browser with {"action":"console"}
   The whole log, for when the probe's first few errors aren't enough.
4. Edit the file in the workspace (a relative path such as \`game.js\`) so that the cause is gone, then open and probe again. Repeat until the verdict is clean.
5. browser with {"action":"eval","script":"document.title"}
   Looks at the state of the page: an expression, or statements that end in \`return\`. A script that throws comes back with its own error message; read it instead of guessing another script.
6. browser with {"action":"screenshot"}
   Saves a PNG into the workspace and answers its path. The user sees the picture; don't read it back, since the probe has already said what is on the page.`,
}

export function createWebDebugCapability(deps: WebDebugDeps): AgentCapability {
  return {
    id: WEB_DEBUG_ID,
    label: 'Web debugging',
    summary:
      'Open pages from the workspace in a real browser, play-test them and read their console output to debug them.',
    skills: [BROWSER_DEBUGGING_SKILL],
    // Built for each host, because the tool holds on to the session and the workspace that its
    // actions run in.
    buildTools: (host) => [browserTool(host, deps)],
    lazyEligible: true,
  }
}

/**
 * Passes the action to the preview, shows a screenshot to the user if there is one, and answers
 * with the text alone. The picture and the answer take separate ways: the model learns the path
 * from the text, the user sees the image.
 */
function browserTool({ sessionId, workspaceDir }: CapabilityHost, deps: WebDebugDeps): AgentTool {
  const { preview, showToolImage, log } = deps
  return {
    name: 'browser',
    label: 'browser',
    description:
      'Drive a headless browser (the engine built into the app) to preview and debug web pages you created in the workspace. Open pages by their file name, never by file:// paths.',
    parameters: PARAMETERS,
    async execute(toolCallId, input: Partial<BrowserToolInput>, signal) {
      // The empty action stands before the spread, so it only fills in for an input that has none.
      // If this call rejects, so does `execute`; only showing the picture is guarded.
      const { text, screenshotPath } = await preview.runBrowserAction(
        sessionId,
        workspaceDir,
        { action: '', ...input },
        signal,
      )
      // Actions that took no screenshot skip this and answer at once.
      if (screenshotPath) {
        // By now the action has succeeded and its text is worth having. A picture that can't be
        // read or shown is therefore only logged, and the answer goes out all the same.
        try {
          const picture = await workspaceFileToDataUri(workspaceDir, screenshotPath)
          // The id of the call ties the picture to its own card, and its path serves as the label.
          showToolImage(sessionId, toolCallId, picture, screenshotPath)
        } catch (error) {
          log.warn(`could not show screenshot in chat: ${extractMessage(error)}`, 'webDebugCapability')
        }
      }
      return textResult(text)
    },
  }
}
