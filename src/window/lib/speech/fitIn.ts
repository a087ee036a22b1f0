/**
 * What was said, as it fits between what stands in a field already. An engine writes every dictation as sentences of their
 * own, with a capital and a full stop.
 */
const ROMANCE_ARTICLES = new Set(['el', 'la', 'los', 'las', 'le', 'les', 'il', 'lo', 'gli'])
/** With which sentences begin, a language after the other. What is also a name isn't among them. */
const LITTLE_WORDS = new Set(
  [
    'the a an and but or so then that this these those there here it he she we you they my your his her its our their',
    'is are was were be been have has had do does did can could would should in on at to of for from with by about as if',
    'when while because since not no yes what which who where how why maybe also just very all some any every',
    "it' that' there' here' he' she' we' you' they' what' who' where' how' let' don't doesn't didn't can't couldn't won't",
    "wouldn't shouldn't isn't aren't wasn't weren't haven't hasn't hadn't",
    'der die das den dem des ein eine einen einem einer und aber oder doch dass weil wenn als ob ich du er es wir ihr man',
    'mein meine dein deine sein seine unser unsere ist sind war hat im am auf mit von vom zu zum zur für bei nach aus über',
    'nicht auch dann dort hier so wie was wer wo wann warum noch schon nur sehr kein keine dieser diese dieses',
    'un una unos unas y pero o que si yo tú él nosotros ellos en con de del al por para su sus mi mis es son está',
    'no como cuando donde porque muy más también este esta esto e ma che se io lui lei noi voi loro è sono di dal nel per',
    "non come quando dove perché anche questo questa l' d' j' c' n' s' qu' un' une des et mais ou donc je tu elle nous vous",
    'ils elles est sont dans sur avec pour par pas ce cet cette ces son sa ses mon ma mes quand où parce',
    'a ale lub że bo jeśli gdy ja on ona my wy oni w we z ze na do od dla o nie jest są to ten ta jak co kto gdzie',
    've ama veya çünkü eğer sen biz siz onlar bir bu şu değil için ile gibi ne nerede',
    'tetapi atau karena jika saya kamu dia kami kita mereka ini itu di ke dari untuk dengan tidak',
    'và nhưng hoặc vì nếu tôi bạn anh chị chúng của là không cho với này đó ở',
  ].flatMap((words) => words.split(' ')),
)
const WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}。、！？，：；]/u

export function fitIn(said: string, before: string, after: string): string {
  let text = said
  if (/[^\s.!?…:。！？]\s*$/.test(before) && !/\n\s*$/.test(before)) text = withoutCapital(text)
  if (/^\s*[\p{Ll},;:.!?]/u.test(after)) text = text.replace(/(?<!\.)[.。]$/, '')
  if (/[^\s([{„“«¿¡/-]$/.test(before) && !isBetweenSigns(before.at(-1)!, text[0]!)) text = ` ${text}`
  if (/^[\p{L}\p{N}]/u.test(after) && !isBetweenSigns(text.at(-1)!, after[0]!)) text += ' '
  return text
}

/** Of the rest nobody can say whether it is a name, or a noun that German writes with a capital. */
function withoutCapital(text: string): string {
  const [word = '', next = ''] = /^(\p{L}+(?:['’]t?)?)\s*(.)?/u.exec(text)?.slice(1) ?? []
  const little = word.toLocaleLowerCase().replace('’', "'")
  // "Las Vegas" is no "las casas".
  const isLittle =
    !/.\p{Lu}/u.test(word) &&
    (LITTLE_WORDS.has(little) || (ROMANCE_ARTICLES.has(little) && next === next.toLocaleLowerCase()))
  return isLittle ? text.charAt(0).toLocaleLowerCase() + text.slice(1) : text
}

const isBetweenSigns = (left: string, right: string) => WITHOUT_SPACES.test(left) && WITHOUT_SPACES.test(right)
