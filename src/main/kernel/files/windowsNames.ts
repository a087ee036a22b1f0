/**
 * Names that Windows takes and turns into something else: "Report: Q3.md" becomes an empty file "Report", and "nul" or
 * "notes." one that the Explorer can neither open nor delete.
 */
const DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³])(\.|$)/i
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u001f<>:"|?*]/

/** Fails with the reason when a part of the relative path is such a name. Elsewhere all of them are fine. */
export function assertNameFitsSystem(relativePath: string, platform = process.platform): void {
  if (platform !== 'win32') return
  for (const name of relativePath.split(/[\\/]/)) {
    const reason = reasonAgainst(name)
    if (reason) throw new Error(`Windows can't have a file or folder named "${name}": ${reason}. Choose another name.`)
  }
}

function reasonAgainst(name: string): string | undefined {
  const [character] = FORBIDDEN.exec(name) ?? []
  if (character) return `the character ${JSON.stringify(character)} isn't allowed`
  if (isDeviceName(name)) return 'that is the name of a device'
  if (/[. ]$/.test(name) && !/^\.\.?$/.test(name)) return "a name can't end in a dot or a blank"
}

export function isDeviceName(name: string): boolean {
  return DEVICE.test(name)
}
