/** Forms of commands that the emulated shell would take for something else, and report success. */

/** `s/old/`, of whatever sign. */
export const SUBSTITUTE = String.raw`(?<![a-z\\])s(?<mark>[^\w\s])(?:\\.|(?!\k<mark>).)*\k<mark>`
/**
 * One end of a sed range: a line number, also with a plus, the last line, or an expression between
 * slashes, in which an escaped slash doesn't end it. The rule for c needs two of them with a
 * comma, so `2,5c` and `/a/,$c` are refused there while `2c` passes.
 */
export const ADDRESS = String.raw`(?:\+?\d+|\$|\/(?:\\.|[^/\\])+\/)`

/**
 * Two rules of sed share it, for s and for an address at the beginning. `s/\(a\)\1/b/` is refused;
 * `s/\(a\)/\1\1/` passes, since the search for \1 stops at the second sign.
 */
const FOUND_BEFORE = 'what was found before (\\1) is supported in the new text only'

/** In one argument; with what to say of it. */
const LACKED: Record<string, [form: RegExp, reason: string][]> = {
  awk: [
    [/(?<![A-Z_])RS\s*=(?!\s*"?\\n)/, 'RS is not supported here: it reads lines'],
    [/%0\d+\.\d+[feg]/, 'a number with leading zeros and decimals is not supported here: use printf of the shell'],
    [
      /^(?=.*\blength\s*\(\s*([a-z_]\w*)\s*\)).*(?:\b\1\s*\[|\bin\s+\1\b|\bsplit\s*\([^()]*,\s*\1\b)/is,
      'the length of an array is not supported here: count in a loop',
    ],
  ],
  expr: [[/\\\(/, 'groups are not supported here: use [[ =~ ]]']],
  printf: [[/(?<!\\)\\(?:x[89a-f][\da-f]|[23][0-7]{2})/i, 'bytes that are no text are not supported here']],
  sed: [
    [
      new RegExp(String.raw`${SUBSTITUTE}(?:\\[^ULEul]|(?!\k<mark>)[^\\])*\\[ULEul]`, 's'),
      '\\U, \\L and \\u are not supported here: use toupper() of awk',
    ],
    [
      new RegExp(String.raw`${SUBSTITUTE}(?:\\.|(?!\k<mark>).)*\k<mark>[gipI\d]*(?:\dg|g\d|w)`, 's'),
      's///2g and s///w are not supported here',
    ],
    [new RegExp(String.raw`^\s*${ADDRESS},\s*${ADDRESS}\s*c`, 'm'), 'c is supported for one line only: use d and i'],
    [
      /(?<![a-z\\])s(?<mark>[^\w\s])(?:\\.|(?!\k<mark>).)*?(?:\$\\\||\\\|\^)/s,
      '^ and $ beside \\| are not supported here: use -E and |',
    ],
    [/(?<![a-z\\])s(?<mark>[^\w\s])(?:\\[^1-9]|(?!\k<mark>)[^\\])*\\[1-9]/s, FOUND_BEFORE],
    [/^\/(?:\\[^1-9]|[^/\\])*\\[1-9]/, FOUND_BEFORE],
    [/[{;]\s*\/\/\s*!?\s*[a-z]/, '// within braces is not supported here: write the expression again'],
    [/^\$\s*a\\$/, '$a\\ is not supported here: use echo >> FILE'],
  ],
  sort: [[/^-(k|-key=)[\d.,]*[a-z]*g/i, '-k with g is not supported here: use n']],
  stat: [[/%[dfhimotTwWxXzZ]/, 'of the formats only %a %A %F %n %s %u %U %g %G %y %Y are supported here']],
  touch: [[/^-\w*t/, '-t is not supported here: use -d']],
}

/**
 * Gives the reason to refuse a command, or undefined when no form fits or the command has no list:
 * `sort -k2,2g` gets the one for g, `sort -k2,2n` none.
 */
export function whatIsLacking(name: string, args: string[]): string | undefined {
  // The order of the forms decides which reason is told, not that of the arguments. Each argument
  // is tested alone, so ^ means its own beginning. No form may get the flag g: test() would then
  // go on from its last match.
  return LACKED[name]?.find(([form]) => args.some((arg) => form.test(arg)))?.[1]
}
