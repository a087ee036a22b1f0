/** A folder as people write it: below their own one it begins with "~". */
export function homePath(path: string): string {
  const home = envVars.homeFolder
  if (!home || !path.startsWith(home)) return path
  const rest = path.slice(home.length)
  return /^([\\/]|$)/.test(rest) ? `~${rest}` : path
}
