/**
 * Every outside address and pin that installers use. Whoever ships a release fills in the empty ones; until then the
 * feature behind one fails with a message that says so.
 */

/** The code-hosting site, which a mirror can replace. */
export function codeHost(): string {
  return process.env.ZMBX_CODE_HOST || 'https://github.com'
}

export const portableGit = {
  path: '/git-for-windows/git/releases/download/v2.51.2.windows.1/PortableGit-2.51.2-64-bit.7z.exe',
  sha256: '',
}

/** The shim that maps calls of the maker's GPU extension onto CUDA. */
export const hijacks = { repository: '', commit: '' }

export function requireConfigured(value: string, what: string): string {
  if (!value) throw new Error(`This build has no ${what}, so this part can't be installed`)
  return value
}
