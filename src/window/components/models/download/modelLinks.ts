/** Where a model tells about itself and its licence. Links open in the user's own browser. */
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { HUB_URL } from '../../../lib/models/hub.ts'

const UPSCALER_SOURCE = 'https://github.com/xinntao/Real-ESRGAN'
const STABLE_DIFFUSION_LICENSE = '/spaces/CompVis/stable-diffusion-license'
const SDXL_LICENSE = '/stabilityai/stable-diffusion-xl-base-1.0/blob/main/LICENSE.md'

/** Models whose own page doesn't hold the terms. */
const LICENSE_PAGES: Record<string, string> = {
  'RunDiffusion/Juggernaut-XL-v9': STABLE_DIFFUSION_LICENSE,
  'microsoft/Phi-3-mini-4k-instruct': '/microsoft/Phi-3-mini-4k-instruct/resolve/main/LICENSE',
  'BAAI/bge-large-en-v1.5': '/datasets/choosealicense/licenses/blob/main/markdown/mit.md',
  'latent-consistency/lcm-lora-sdv1-5': SDXL_LICENSE,
  'latent-consistency/lcm-lora-sdxl': SDXL_LICENSE,
}

export function infoLink({ repo_id: repoId, type }: Pick<DownloadModelParam, 'repo_id' | 'type'>): string {
  if (type === 'upscale') return UPSCALER_SOURCE
  const known = Object.hasOwn(LICENSE_PAGES, repoId) ? LICENSE_PAGES[repoId] : undefined
  if (known) return HUB_URL + known
  if (/^[^/]+\/dreamshaper-8(-inpainting)?$/.test(repoId)) return HUB_URL + STABLE_DIFFUSION_LICENSE
  return `${HUB_URL}/${repoId.split('/').slice(0, 2).map(encodeURIComponent).join('/')}`
}

/** It comes from a preset's file, which anybody may have written: only a web address is a link. */
export function licenseLink({
  additionalLicenseLink: link,
}: Pick<DownloadModelParam, 'additionalLicenseLink'>): string | undefined {
  return link !== undefined && ['http:', 'https:'].includes(URL.parse(link)?.protocol ?? '') ? link : undefined
}
