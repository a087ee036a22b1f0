/*
 * Checks that an edit changes the bytes of its place and no others, whatever the line ends,
 * encoding or lookalike letters around it, and that doubtful edits are refused. Most cases hand
 * bytes in memory straight to `applyEdits` and compare the result; only the one about free memory
 * writes a real file and goes through `editedFile`. Two cases guard the cost of a search, in
 * memory and in time.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { applyEdits, editedFile } from './exactEdit.ts'

/**
 * A string becomes UTF-8, while a Buffer goes in byte for byte, which lets a test give a file in
 * another encoding. The cast only settles the overload for TypeScript.
 */
const edit = (text: string | Buffer, oldText: string, newText: string) =>
  applyEdits(Buffer.from(text as string), [{ oldText, newText }], 'file')

// New text takes the first line end of the file: in the second row `x\nz` gets `\r\n`, though the
// line it replaces ended in `\n`. In the third row that first line end is `\n`, so `b\nc` isn't
// there as written and is found only once the `\r` is overlooked. The last row would fail if the
// text went through `String.replace`, which expands `$&`.
test.each<[what: string, before: string, oldText: string, newText: string, after: string]>([
  ['line ends of Windows', 'a\r\nb\r\nc', 'a\nb', 'x\ny', 'x\r\ny\r\nc'],
  ['mixed line ends elsewhere', 'a\r\nb\nc\r\n', 'b', 'x\nz', 'a\r\nx\r\nz\nc\r\n'],
  ['mixed line ends in the place', 'a\nb\r\nc\nd', 'b\nc', 'x', 'a\nx\nd'],
  ['blanks at the ends of lines', 'if (a) {  \n  b()\t\n}\n  \n', 'if (a) {\n  b()\n}', 'b()', 'b()\n  \n'],
  ['a byte order mark', '\uFEFFone', 'one', 'two', '\uFEFFtwo'],
  ['quotation marks of another form', 'He said “no” – “never”.', '"no"', 'yes', 'He said yes – “never”.'],
  ['replacement patterns', 'price', 'price', '$& $1 $$', '$& $1 $$'],
])('an edit keeps %s', (_what, before, oldText, newText, after) => {
  expect(edit(before, oldText, newText).bytes.toString()).toBe(after)
})

/**
 * ü and ß are the same single bytes in latin1 and windows-1252, so Buffer can build that file, and
 * they keep it from being valid UTF-8.
 */
const table = 'Müller;Hauptstraße 5\r\nMeier;Am Tor 1\r\n'
/** 住所は東京です。仕事はまだありませんが、来月から新しい会社で働くことになりました。 */
const japanese =
  '8f5a8f8a82cd938c8b9e82c582b781428e648e9682cd82dc82be82a082e882dc82b982f182aa814197888c8e82a982e7905682b582a289ef8ed082c593ad82ad82b182c682c982c882e882dc82b582bd8142'

// Compared as bytes, since decoded text would hide a lost byte order mark or a changed encoding.
// Buffer can't write shift_jis, hence the hex.
test.each<[encoding: string, before: Buffer, oldText: string, newText: string, after: Buffer]>([
  [
    'windows-1252',
    Buffer.from(table, 'latin1'),
    'Müller;Haupt',
    'Jürgen;Park',
    Buffer.from(table.replace('Müller;Haupt', 'Jürgen;Park'), 'latin1'),
  ],
  [
    'utf-16le',
    Buffer.from(`\ufeff${table}`, 'utf16le'),
    'Am Tor 1',
    'Grüner Weg 3 →',
    Buffer.from(`\ufeff${table.replace('Am Tor 1', 'Grüner Weg 3 →')}`, 'utf16le'),
  ],
  [
    'shift_jis',
    Buffer.from(japanese, 'hex'),
    '東京',
    '大阪',
    Buffer.from(japanese.replace('938c8b9e', '91e58de3'), 'hex'),
  ],
])('a file in %s is edited in its own letters', (_encoding, before, oldText, newText, after) => {
  expect(edit(before, oldText, newText).bytes).toEqual(after)
})

test('a letter that the file can’t hold is refused', () => {
  expect(() => edit(Buffer.from(table, 'latin1'), 'Meier', '鈴木')).toThrow('lacks a letter of the new text')
})

// The file has 1e8 bytes. An edit is reckoned at three times that in UTF-8, more than 2e8. At 5e8
// the first check lets the file be read, and the second, at nine times, refuses it.
test.each([
  ['in UTF-8', 'one', 2e8],
  ['in an older encoding, which takes more', Buffer.from('Müller', 'latin1'), 5e8],
])('a file too large for the memory that is free is refused, with a way out: %s', async (_, text, free) => {
  const root = temporaryFolder()
  writeFileSync(join(root, 'table.csv'), Buffer.concat([Buffer.alloc(1e8, ' '), Buffer.from(text as string)]))
  const memory = vi.spyOn(process, 'availableMemory').mockReturnValue(free)
  // Restored even when the expectation fails, or later tests would go on with the invented amount
  // of memory.
  onTestFinished(() => memory.mockRestore())
  const edits = [{ oldText: 'one', newText: 'two' }]
  const refused = editedFile({ root, path: 'table.csv', name: 'table.csv', edits, wayOut: 'Use sed.' })
  await expect(refused).rejects.toThrow(/too large.*Use sed/)
})

test('what is not there is looked for in little memory, also among millions of short lines', () => {
  // 36 million bytes lie above the 32 MB up to which differences are overlooked, so only the exact
  // search runs. Splitting 12 million lines into pieces would take far more than the file.
  const text = Buffer.alloc(36e6, 'a\r\n')
  const before = process.resourceUsage().maxRSS
  expect(() => edit(text, 'b', 'c')).toThrow('Could not find')
  // `maxRSS` is the peak of the process in kilobytes, so the limit is about 200 MB on top of the
  // file, which is allocated before the first reading.
  expect(process.resourceUsage().maxRSS - before).toBeLessThan(200_000)
})

test('bytes that are no text stay as they are', () => {
  // `\xe9` before a blank is not valid UTF-8. It has to come out as that one byte, not as the two
  // that UTF-8 has for é.
  const latin = Buffer.from('caf\xe9 one', 'latin1')
  expect(applyEdits(latin, [{ oldText: 'one', newText: 'two' }], 'file').bytes).toEqual(
    Buffer.from('caf\xe9 two', 'latin1'),
  )
})

// In the second row the blanks end in a dot, not a line end. A pattern that tried again from each
// of the 200,000 blanks would take quadratic time.
test.each([
  ['it is not there', 'one', 'two', /Could not find/],
  ['it is not there, beside a long row of blanks', `one${' '.repeat(200_000)}.`, 'two', /Could not find/],
  ['it stands there twice', 'one one', 'one', /more than once/],
  ['it is empty', 'one', '', /must not be empty/],
])('a text that is not one place is refused: %s', (_why, text, oldText, message) => {
  expect(() => edit(text, oldText, 'x')).toThrow(message)
})

// Both texts are looked for in the original. One after the other, the first edit would leave `one`
// standing twice and the second would be refused. `two` is in the diff because it lies between the
// first and the last line that differ.
test('several edits count from the same file, and their lines are told', () => {
  const edits = [
    { oldText: 'three', newText: 'one' },
    { oldText: 'one', newText: 'three' },
  ]
  const { bytes, diff, firstChangedLine } = applyEdits(Buffer.from('zero\none\ntwo\nthree\n'), edits, 'file')
  expect(bytes.toString()).toBe('zero\nthree\ntwo\none\n')
  expect([diff, firstChangedLine]).toEqual([
    [' 1 zero', '-2 one', '-3 two', '-4 three', '+2 three', '+3 two', '+4 one', ' 5 '].join('\n'),
    2,
  ])
  // Changes at both ends put some 20,000 lines between them into the diff; cut at 500 lines of
  // about 12 characters, it stays near 6,000.
  const long = Buffer.from(`one\n${'more\n'.repeat(10_000)}three`)
  expect(applyEdits(long, edits, 'file').diff.length).toBeLessThan(10_000)
  // `one t` ends at 5 and `two` starts at 4, so they share the `t`.
  expect(() =>
    applyEdits(
      Buffer.from('one two'),
      [
        { oldText: 'one t', newText: '' },
        { oldText: 'two', newText: '' },
      ],
      'f',
    ),
  ).toThrow('overlap')
})
