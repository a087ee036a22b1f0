/**
 * The programming languages that code is coloured in, by the names that people write after a fence. Grammars are loaded
 * when the first code of their language is shown.
 */
import type { LanguageRegistration } from '@shikijs/primitive'

/**
 * The import stands inside a function, so building the table fetches no grammar; only a call does.
 * The default export is an array because a grammar can bring along those of the languages embedded
 * in it, as HTML does with CSS and JavaScript.
 */
type Load = () => Promise<{ default: LanguageRegistration[] }>

/**
 * Names are parted by exactly one space: a second would put the empty name into the map, and a
 * fence without info text would then match it. They are in lower case, since the lookup lowers
 * what people write. The first name of a row is also the id that the other functions pass on, so
 * changing the order within a row changes that id.
 */
const LANGUAGES: [names: string, load: Load][] = [
  ['bash sh shell shellscript zsh console', () => import('@shikijs/langs/shellscript')],
  ['bat batch cmd', () => import('@shikijs/langs/bat')],
  ['c h', () => import('@shikijs/langs/c')],
  ['clojure clj', () => import('@shikijs/langs/clojure')],
  ['cmake', () => import('@shikijs/langs/cmake')],
  ['cpp c++ cc hpp cxx', () => import('@shikijs/langs/cpp')],
  ['csharp cs c#', () => import('@shikijs/langs/csharp')],
  ['css', () => import('@shikijs/langs/css')],
  ['dart', () => import('@shikijs/langs/dart')],
  ['diff patch', () => import('@shikijs/langs/diff')],
  ['dockerfile docker', () => import('@shikijs/langs/docker')],
  ['elixir ex exs', () => import('@shikijs/langs/elixir')],
  ['fsharp fs f#', () => import('@shikijs/langs/fsharp')],
  ['glsl', () => import('@shikijs/langs/glsl')],
  ['go golang', () => import('@shikijs/langs/go')],
  ['graphql gql', () => import('@shikijs/langs/graphql')],
  ['haskell hs', () => import('@shikijs/langs/haskell')],
  ['html htm', () => import('@shikijs/langs/html')],
  ['ini conf properties', () => import('@shikijs/langs/ini')],
  ['java', () => import('@shikijs/langs/java')],
  ['javascript js mjs cjs node', () => import('@shikijs/langs/javascript')],
  ['json jsonl', () => import('@shikijs/langs/json')],
  ['jsonc json5', () => import('@shikijs/langs/jsonc')],
  ['jsx', () => import('@shikijs/langs/jsx')],
  ['julia jl', () => import('@shikijs/langs/julia')],
  ['kotlin kt kts', () => import('@shikijs/langs/kotlin')],
  ['latex tex', () => import('@shikijs/langs/latex')],
  ['less', () => import('@shikijs/langs/less')],
  ['lua', () => import('@shikijs/langs/lua')],
  ['makefile make', () => import('@shikijs/langs/make')],
  ['markdown md', () => import('@shikijs/langs/markdown')],
  ['matlab', () => import('@shikijs/langs/matlab')],
  ['nginx', () => import('@shikijs/langs/nginx')],
  ['nix', () => import('@shikijs/langs/nix')],
  ['objective-c objc', () => import('@shikijs/langs/objective-c')],
  ['perl pl', () => import('@shikijs/langs/perl')],
  ['php', () => import('@shikijs/langs/php')],
  ['powershell ps1 pwsh ps', () => import('@shikijs/langs/powershell')],
  ['python py python3', () => import('@shikijs/langs/python')],
  ['r', () => import('@shikijs/langs/r')],
  ['ruby rb', () => import('@shikijs/langs/ruby')],
  ['rust rs', () => import('@shikijs/langs/rust')],
  ['scala', () => import('@shikijs/langs/scala')],
  ['scss sass', () => import('@shikijs/langs/scss')],
  ['sql', () => import('@shikijs/langs/sql')],
  ['svelte', () => import('@shikijs/langs/svelte')],
  ['swift', () => import('@shikijs/langs/swift')],
  ['toml', () => import('@shikijs/langs/toml')],
  ['tsx', () => import('@shikijs/langs/tsx')],
  ['typescript ts mts cts', () => import('@shikijs/langs/typescript')],
  ['vue', () => import('@shikijs/langs/vue')],
  ['wgsl', () => import('@shikijs/langs/wgsl')],
  ['xml svg xsl', () => import('@shikijs/langs/xml')],
  ['yaml yml', () => import('@shikijs/langs/yaml')],
  ['zig', () => import('@shikijs/langs/zig')],
]

/**
 * Each name becomes a key of its own, and all names of a row share one id and one loader: "python
 * py python3" gives three keys that lead to the id "python". The id is itself a key, which is why
 * a result of `languageOf` can be looked up here again. Were a name in two rows, the later row
 * would win.
 */
const byName = new Map(
  LANGUAGES.flatMap(([names, load]) => names.split(' ').map((name, _, all) => [name, { id: all[0]!, load }] as const)),
)

/** The language of a fence's info text ("py title=x" is python), or null when there is no grammar for it. */
export function languageOf(info: string | undefined): string | null {
  // Takes the first run of characters without white space: "Py title=a" gives "Py", then "py",
  // then the id "python". Missing or empty info, or info that begins with a space, falls back to
  // the empty name, which no row has, and so ends as null.
  return byName.get(info?.match(/^\S+/)?.[0].toLowerCase() ?? '')?.id ?? null
}

/**
 * Expects a name from the table, such as the id that `languageOf` answers. With another one the
 * promise is rejected, as it is when the import fails, so callers have to handle null before they
 * come here.
 */
export async function loadGrammar(language: string): Promise<LanguageRegistration[]> {
  return (await byName.get(language)!.load()).default
}
