/** Lets an agent send its user a message on their Home Agent channel. Whether one is set up is decided at each call. */
import { NOTIFY_CAPABILITY_ID } from '../../../common/lib/agentCapabilities.ts'
import { workspacePathOf } from '../files/generatedMedia.ts'
import { ALLOWED_ATTACHMENTS } from '../notifier/attachments.ts'
import type { Notifier } from '../notifier/notifier.ts'
import { failedResult, textResult } from '../tools/agentTool.ts'
import type { AgentCapability } from './capability.ts'
import { NOTIFY_USER_TOOL } from './notifyTool.ts'

/**
 * Joined with blanks into one paragraph. The allowed attachments come from the shared constant,
 * here and in the parameter's description, so both tell the model the same.
 */
const DESCRIPTION = [
  "Send a short notification to the user's Home Agent channel (Telegram, Slack or LAN chat), which reaches them away from Zembrix.",
  'The user can answer it; an answer arrives in this session as their next message.',
  'Call it whenever the user asks to be notified, pinged, messaged, alerted or told about something ("let me know when it is done", "notify me if it fails"), even without naming a device or channel, and when a Task step says so.',
  'Do not call it otherwise.',
  `To show the user a file (an image, video, speech clip or 3D model you generated), pass it in \`attachments\` (${ALLOWED_ATTACHMENTS}); for a 3D model the user receives a picture of it plus the file.`,
  'Generated files are not sent unless attached, and the user cannot open a workspace path, so attach the file instead of naming its location.',
].join(' ')
/**
 * The tool's name is written out here, so a change of `NOTIFY_USER_TOOL` has to be made in this
 * text as well.
 */
const GUIDELINE =
  'When the user asks to be notified, pinged, messaged or told when something happens, call notify_user once it happens; a reply in this chat does not count as notifying them'

/**
 * There is no `unavailableReason`, so the capability stays on offer without a channel, and the
 * model learns of a failure from the result of its call. As it may lie dormant in a small context,
 * its summary has to say by itself when to activate it.
 */
export function createNotifyCapability({ sendNotification }: Pick<Notifier, 'sendNotification'>): AgentCapability {
  return {
    id: NOTIFY_CAPABILITY_ID,
    label: 'Channel notifications',
    summary:
      'Sends the user a notification on their Home Agent channel. Activate it whenever the user asks to be notified, pinged or told when something happens.',
    lazyEligible: true,
    // The tool is bound to one session and its workspace: the model names neither, and the
    // notifier is told which session is sending.
    buildTools: ({ sessionId, workspaceDir }) => [
      {
        name: NOTIFY_USER_TOOL,
        label: NOTIFY_USER_TOOL,
        description: DESCRIPTION,
        promptSnippet: 'Notify the user on their Home Agent channel (Telegram, Slack, LAN chat)',
        promptGuidelines: [GUIDELINE],
        parameters: {
          type: 'object',
          additionalProperties: false,
          required: ['message'],
          properties: {
            message: { type: 'string', description: 'Plain text to send. Keep it short.' },
            attachments: {
              type: 'array',
              items: { type: 'string' },
              description: `Workspace-relative paths of files to send with the message, in order; the message captions the first; a 3D model arrives as a picture plus the file. Allowed: ${ALLOWED_ATTACHMENTS}.`,
            },
          },
        },
        async execute(_id, { message, attachments = [] }: { message: string; attachments?: string[] }) {
          // Keeps the order of the model's list, which counts because the message becomes the
          // caption of the first file.
          const paths = attachments.map((path) => workspacePathOf(workspaceDir, path))
          // For an empty list the `attachments` key is left out altogether, so the notifier gets
          // either at least one path or no attachments at all.
          const sent = await sendNotification(message, {
            sessionId,
            ...(paths.length > 0 && { attachments: { workspaceDir, paths } }),
          })
          // The reason goes back as a failed result, not as an exception, so the model can read
          // why the user wasn't reached.
          if (!sent.delivered) return failedResult(`not delivered: ${sent.reason}`)
          // The message has arrived even if a 3D file hasn't, so this stays a success with a
          // remark. A failed result would tell the model that nothing was delivered.
          const { fileNotSentReason } = sent
          return textResult(fileNotSentReason ? `delivered (3D file not sent: ${fileNotSentReason})` : 'delivered')
        },
      },
    ],
  }
}
