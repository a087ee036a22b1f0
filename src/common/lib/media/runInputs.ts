/**
 * What a run hands to ComfyUI lies in its folder of inputs, among files that people have put there themselves. By their names
 * ours are told apart: theirs may begin with the application's, too.
 */

/** `digest`: the content's SHA-256 in hexadecimal. */
export function runInputName(digest: string, extension: string): string {
  return `zembrix-${digest}.${extension}`
}

export function isRunInput(name: string): boolean {
  return /^zembrix-[0-9a-f]{64}\./.test(name)
}
