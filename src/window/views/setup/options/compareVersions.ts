/**
 * Negative when `a` is older than `b`, positive when it is newer. Leading letters and what follows a hyphen don't count;
 * segments that aren't both numbers compare as text.
 */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [segments(a), segments(b)]
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = compareSegments(left[at] ?? '0', right[at] ?? '0')
    if (difference !== 0) return difference
  }
  return 0
}

function segments(version: string): string[] {
  return version
    .replace(/^[a-z]+/i, '')
    .replace(/-.*$/s, '')
    .split('.')
}

function compareSegments(a: string, b: string): number {
  const difference = Number(a) - Number(b)
  if (!Number.isNaN(difference)) return difference
  if (a === b) return 0
  return a < b ? -1 : 1
}
