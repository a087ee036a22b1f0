/**
 * The whole pattern has to match the whole relative path: `**` crosses folders, `*` and `?` stay in one. Every other
 * letter is itself, also `[` and `{`.
 */
export function globToRegExp(glob: string): RegExp {
  const source = glob.replace(/\*\*\/|\*\*|\*|\?|[\\^$.+()[\]{}|]/g, (token) => {
    switch (token) {
      case '**/':
        return '(?:[^/]+/)*'
      case '**':
        return '.*'
      case '*':
        return '[^/]*'
      case '?':
        return '[^/]'
      default:
        return `\\${token}`
    }
  })
  return new RegExp(`^${source}$`, 's')
}
