/** FNV-1a over UTF-16 units, from 0 to 2 ** 32 - 1: the same for a text at any time, and for nothing that has to be secret. */
export function textHash(text: string): number {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return hash >>> 0
}
