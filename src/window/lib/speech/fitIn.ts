/**
 * What was said, as it fits between what stands in a field already. An engine writes every dictation as sentences of their
 * own, with a capital and a full stop.
 */
const WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}。、！？，：；]/u

export function fitIn(said: string, before: string, after: string): string {
  let text = said
  if (/[^\s.!?…:。！？]\s*$/.test(before) && !/\n\s*$/.test(before))
    text = withoutCapital(text, `${before} ${said} ${after}`)
  if (/^\s*[\p{Ll},;:.!?]/u.test(after)) text = text.replace(/(?<!\.)[.。]$/, '')
  if (/[^\s([{„“«¿¡/-]$/.test(before) && !isBetweenSigns(before.at(-1)!, text[0]!)) text = ` ${text}`
  if (/^[\p{L}\p{N}]/u.test(after) && !isBetweenSigns(text.at(-1)!, after[0]!)) text += ' '
  return text
}

/** But for abbreviations, the English "I", and names: those have their capital in the middle of a sentence too. */
function withoutCapital(text: string, everything: string): string {
  const word = /^[\p{L}\p{N}]+/u.exec(text)?.[0] ?? ''
  if (word === 'I' || /.\p{Lu}/u.test(word)) return text
  const isName = new RegExp(`[\\p{L},;] ${word}(?![\\p{L}\\p{N}])`, 'u').test(everything.replace(` ${text}`, ' '))
  return isName ? text : text.charAt(0).toLocaleLowerCase() + text.slice(1)
}

const isBetweenSigns = (left: string, right: string) => WITHOUT_SPACES.test(left) && WITHOUT_SPACES.test(right)
