import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { ModelServiceBackend } from '../../../../common/types/models.ts'
import type { ModelEntry } from './rows.ts'

/** The models of two speech services lie in the Karvex folders. */
const DOWNLOAD_BACKENDS: Record<ModelServiceBackend, DownloadModelParam['backend']> = {
  llama_cpp: 'llama_cpp',
  karvex: 'karvex',
  comfyui: 'comfyui',
  qwen3_tts: 'karvex',
  whisper: 'karvex',
}

/** What rows that aren't on disk need: each model, and the projector without which it couldn't see. */
export function entriesToDownloadParams(
  entries: readonly ModelEntry[],
  folderOf: (type: string, backend: DownloadModelParam['backend']) => string,
): DownloadModelParam[] {
  const requests = new Map<string, DownloadModelParam>()
  for (const { name, capabilities, pathKey: type, serviceBackend, downloaded, additionalLicenseLink } of entries) {
    if (downloaded) continue
    const backend = DOWNLOAD_BACKENDS[serviceBackend]
    for (const repoId of [name, capabilities.mmproj]) {
      if (!repoId || requests.has(repoId)) continue
      requests.set(repoId, {
        repo_id: repoId,
        type,
        backend,
        model_path: folderOf(type, backend),
        ...(additionalLicenseLink && { additionalLicenseLink }),
      })
    }
  }
  return [...requests.values()]
}
