/** The public model hub, which a mirror can stand in for. */
export const HUB_URL = 'https://huggingface.co'
export const HUB_HOST = new URL(HUB_URL).host

/** Every access token of the hub begins so. */
export function isHubToken(token: string | undefined): token is string {
  return token?.startsWith('hf_') === true
}
