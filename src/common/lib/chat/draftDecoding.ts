/**
 * Multi-token prediction of the model server KSRV: some models ship a draft graph with which it guesses several tokens a
 * step. The server is launched with or without the graph, and each request says how many tokens to draft; one that asks
 * for drafts from a server without the graph fails, so the two decisions are kept together.
 */

/** The draft graph, in the model's own folder. */
export const KSRV_MTP_GRAPH_FILE = 'karvex_mtp_model.xml'
/** The server joins a relative path to the model's folder. */
const KSRV_MTP_DRAFT_PATH = '.'
export const KSRV_MTP_ASSISTANT_TOKENS = 2
export const KSRV_MTP_ASSISTANT_TOKENS_MIN = 1
export const KSRV_MTP_ASSISTANT_TOKENS_MAX = 16

interface KsrvMtpLaunch {
  /** Absent: the server starts without drafts. */
  draftModelPath?: string
  /** The model could draft, but its copy on disk is older than its graph and has to be downloaded again. */
  stale: boolean
}

export function normalizeNumAssistantTokens(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return KSRV_MTP_ASSISTANT_TOKENS
  return Math.min(KSRV_MTP_ASSISTANT_TOKENS_MAX, Math.max(KSRV_MTP_ASSISTANT_TOKENS_MIN, Math.round(value)))
}

export function resolveKsrvMtpLaunch({
  enableMtp,
  deviceId,
  folderExists,
  mtpGraphExists,
}: {
  enableMtp: boolean
  deviceId: string
  folderExists: boolean
  mtpGraphExists: boolean
}): KsrvMtpLaunch {
  if (!enableMtp || deviceId.startsWith('NPU')) return { stale: false }
  // Without a folder the server downloads the current repository, graph included.
  return !folderExists || mtpGraphExists ? { draftModelPath: KSRV_MTP_DRAFT_PATH, stale: false } : { stale: true }
}

/** The server's prefix cache doesn't work together with drafts. */
export function ksrvMtpLaunchArgs(draftModelPath: string | undefined): string[] {
  return draftModelPath ? ['--draft_model_path', draftModelPath, '--enable_prefix_caching', 'false'] : []
}

/** Always stated: the server's own default drafts more than pays off. */
export function ksrvMtpRequestFields(
  isSupported: boolean,
  numAssistantTokens: number = KSRV_MTP_ASSISTANT_TOKENS,
): { num_assistant_tokens?: number } {
  return isSupported ? { num_assistant_tokens: normalizeNumAssistantTokens(numAssistantTokens) } : {}
}

function ksrvMtpStaleNoticeKey(modelRepoId: string): string {
  return `zmbx.ksrvMtpStaleNotice.${modelRepoId}`
}

/** True once for each model, so that its outdated copy is pointed out a single time. */
export function claimKsrvMtpStaleNotice(
  modelRepoId: string | undefined,
  storage: { getItem(key: string): string | null; setItem(key: string, text: string): void },
): boolean {
  if (!modelRepoId) return false
  const key = ksrvMtpStaleNoticeKey(modelRepoId)
  try {
    if (storage.getItem(key) === '1') return false
    storage.setItem(key, '1')
  } catch {
    // Better shown twice than never.
  }
  return true
}
