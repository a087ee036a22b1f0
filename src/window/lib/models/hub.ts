/** The public model hub, which a mirror can stand in for. */
export const HUB_URL = 'https://huggingface.co'
export const HUB_HOST = new URL(HUB_URL).host

/** Every access token of the hub begins so. */
export function isHubToken(token: string | undefined): token is string {
  return token?.startsWith('hf_') === true
}

/** "owner/repository/folder/file", also from the address of its page, as it is copied from a browser. */
export function hubReference(typed: string): string {
  const text = typed.trim()
  if (!/^https?:/i.test(text) || !URL.canParse(text)) return text
  const { pathname, searchParams } = new URL(text)
  // Such as "/owner/repository/blob/main/folder/file".
  const parts = pathname.split('/').filter(Boolean)
  // A repository's page has this while it tells about one of its GGUF files.
  const file = searchParams.get('show_file_info')
  return [...parts.slice(0, 2), ...(file ? [file] : parts.slice(4))].join('/')
}
