/** How an installation's own step names read, and how far through them it is. */
import { BACKENDS } from '../../../common/lib/backends.ts'
import type { BackendStatus, SetupProgress } from '../../../common/types/services.ts'
import { t, type MessageKey } from '../../lib/texts.ts'

/**
 * The keys have to match the reported step names to the letter, spaces and capitals included. A
 * step without an entry is shown by its debugMessage instead.
 */
const STEP_TEXTS: Record<string, MessageKey | undefined> = {
  start: 'SETUP_STEP_START',
  download: 'SETUP_STEP_DOWNLOAD',
  extract: 'SETUP_STEP_EXTRACT',
  'configure-service': 'SETUP_STEP_SSD_OFFLOAD',
  'configure-nmb-dit': 'SETUP_STEP_NIMBREL_SERVICE',
  'install dependencies': 'SETUP_STEP_DEPENDENCIES',
  'install python': 'SETUP_STEP_PYTHON',
  'linux dependencies': 'SETUP_STEP_SYSTEM_PACKAGES',
  'install comfyUI': 'SETUP_STEP_COMFYUI',
  'configure comfyUI': 'SETUP_STEP_CONFIGURE',
  'install builtin custom nodes': 'SETUP_STEP_CUSTOM_NODES',
  'install comfyUI manager': 'SETUP_STEP_COMFYUI_MANAGER',
}

/** "Downloading... (2/4)", or what else the component is busy with. */
export function busyText(
  progress: SetupProgress | undefined,
  activity: string | undefined,
  status: BackendStatus,
): string {
  // Reported progress wins over an activity, and an activity over the bare status.
  if (progress) {
    const label = STEP_TEXTS[progress.step]
    const text = label ? t(label) : progress.debugMessage
    const steps = BACKENDS[progress.serviceName].installSteps
    // Counts from 1, and an unlisted step gives -1 + 1 = 0, which leaves the counter out. The
    // second of four steps has index 1 and reads "(2/4)".
    const position = steps.indexOf(progress.step) + 1
    return position > 0 ? `${text} (${position}/${steps.length})` : text
  }
  if (activity) return activity
  if (status === 'stopping') return t('SETUP_STEP_STOPPING')
  // Any status but 'stopping' and 'starting' ends here with the text of the first step, so a
  // component without a report yet has a text too.
  return status === 'starting' ? t('SETUP_STEP_STARTING') : t('SETUP_STEP_START')
}
