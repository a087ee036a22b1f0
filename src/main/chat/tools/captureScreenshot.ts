/** The tool that shows the model the one window that the user chose for it. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { labelled } from '../../../common/lib/codedTexts.ts'
import type { Hardware } from '../../adapters/hardware/hardware.ts'
import type { ChatToolActivities } from './activities.ts'
import type { ChatToolBody } from './toolSet.ts'

export interface ScreenshotDeps
  extends Pick<ChatToolActivities, 'trackChatToolActivity'>, Pick<Hardware['screenshots'], 'captureWindow'> {}

export function createScreenshotTool({ captureWindow, trackChatToolActivity }: ScreenshotDeps): ChatToolBody {
  // The model's input is ignored: the window comes from the request, so the model has no say in
  // which one is captured.
  return async (_input, _call, { request: { screenshotWindow: target, conversationKey } }) => {
    // Answered before tracking starts, so no activity appears for a capture that can't happen.
    if (!target) return { ok: false, message: 'No window is selected for screenshots.' }
    const activity = { category: 'tools', ...labelled('doing/screenshot'), conversationKey } as const
    try {
      const dataUri = await trackChatToolActivity(activity, () => captureWindow(target))
      return { ok: true, message: `Captured ${target.name}.`, windowName: target.name, dataUri }
    } catch (error) {
      // The error becomes an ordinary result that the model can read. By then the tracker has
      // already shown the activity as failed.
      return { ok: false, message: extractMessage(error) }
    }
  }
}
