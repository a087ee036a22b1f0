/** The keys under which consent is remembered. */

/** A remote turn of the Home Agent downloads missing models without asking in the channel. */
export const REMOTE_DOWNLOAD_GRANT = 'download:remote-turns'
export const VRAM_WARNING_GRANT_PREFIX = 'vram-warning:'

export function vramWarningGrantKey(presetName: string): string {
  return VRAM_WARNING_GRANT_PREFIX + presetName
}
