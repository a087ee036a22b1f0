/*
 * Tries the agent's file and shell tools on real temporary folders, in the sandbox and on the real
 * computer. Before a test, a folder with a secret is made, and the workspace inside it. `tools`
 * then creates the access, remembers it in `open` for `afterEach` to dispose, and returns `use`,
 * which runs one tool by its name and gives its answer as one text. Where a refusal is expected,
 * `told` turns the error into text as well, so answers and errors are compared alike. Many tests
 * look at the disk afterwards, since a message alone doesn't prove what happened to a file.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  closeSync,
  constants,
  existsSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { agentFolder, loadAgentRuntime, type AgentRuntime } from '../runtime/loadRuntime.ts'
import { createFileTools } from './fileTools.ts'
import type { HeavyWork } from './heavyWork.ts'
import { createHostWorkspace } from './hostShell.ts'
import { imageForModel } from './images.ts'
import { shrinkPicturesAside } from './largePictures.ts'
import { createAgentToolAccess, type AgentToolAccess, type AgentToolAccessOptions } from './toolAccess.ts'

let runtime: AgentRuntime
/**
 * The parent of `workspace`: seen from there, `../secret.txt` is the file whose text must neither
 * get out of the sandbox nor change.
 */
let outside: string
let workspace: string
/**
 * What `afterEach` still has to dispose. A test that disposes an access itself must take it out of
 * here first.
 */
let open: AgentToolAccess[] = []

beforeEach(async () => {
  runtime = await loadAgentRuntime(agentFolder(temporaryFolder()))
  outside = temporaryFolder()
  writeFileSync(join(outside, 'secret.txt'), 'the secret')
  workspace = join(outside, 'work')
  mkdirSync(workspace)
  writeFileSync(join(workspace, 'a.txt'), 'hello')
})
afterEach(() => {
  for (const access of open) access.dispose()
  open = []
})

const workerEntry = join(import.meta.dirname, 'worker.ts')
const log = { info() {}, warn() {}, error() {} }
const findShell = async () => undefined
/**
 * Answers with the type and the bytes, so a test sees which type was handed over. Under five bytes
 * it fails: `PK` has two and counts as damaged, `%PDF-1.7` has eight and is read.
 */
const readDocumentText = async (bytes: Buffer, name: string, type: string) => {
  if (bytes.length < 5) throw new Error(`“${name}” is damaged.`)
  return `${type} ${bytes}`
}

async function tools(options: Partial<AgentToolAccessOptions> = {}) {
  // The given options come last and replace the defaults, so `{ unsandboxed: true }` is enough to
  // get the tools of the real computer.
  const access = await createAgentToolAccess(
    { workspaceDir: workspace, unsandboxed: false, skills: [], ...options },
    { runtime, workerEntry, unfinishedNotes: join(outside, 'unfinished'), readDocumentText, findShell, log },
  )
  open.push(access)
  const names = access.definitions.map(({ name }) => name)
  async function use(name: string, input: object, signal?: AbortSignal): Promise<string> {
    const tool = access.definitions.find((one) => one.name === name)
    if (!tool) throw new Error(`no tool ${name}`)
    const { content } = await tool.execute('call', input, signal, undefined, {} as never)
    // Of a picture only its type is left, such as `[image/png]`, so that tests can look for it in
    // the same text as words.
    return content.map((part) => (part.type === 'text' ? part.text : `[${part.mimeType}]`)).join('\n')
  }
  return { use, names, definitions: access.definitions }
}

/** Whatever a tool answers, or says when it fails. */
const told = (answer: Promise<string>) => answer.catch((error: Error) => error.message)

describe('an agent in the sandbox reaches nothing outside its folder', () => {
  const encoded = '%2e%2e%2fsecret.txt'

  // The input is a function because this table is built when the tests are collected, before
  // `beforeEach` has made the folder that the paths need.
  test.each<[attempt: string, tool: string, input: (folder: string) => object]>([
    ['reads up the tree', 'read', () => ({ path: '../secret.txt' })],
    ['reads by an absolute path', 'read', (folder) => ({ path: join(folder, 'secret.txt') })],
    ['reads a system file', 'read', () => ({ path: '/etc/passwd' })],
    ['reads by an encoded name', 'read', () => ({ path: encoded })],
    ['reads through a link to a file', 'read', () => ({ path: 'link.txt' })],
    ['reads through a link to a folder', 'read', () => ({ path: 'up/secret.txt' })],
    ['reads by a file address', 'read', (folder) => ({ path: `file://${folder}/secret.txt` })],
    ['reads with a command', 'bash', (folder) => ({ command: `cat ${folder}/secret.txt ../secret.txt` })],
    ['reads through a link with a command', 'bash', () => ({ command: 'cat link.txt up/secret.txt' })],
    ['makes a link of its own', 'bash', (folder) => ({ command: `ln -s ${folder}/secret.txt own; cat own` })],
    ['makes a hard link', 'bash', (folder) => ({ command: `ln ${folder}/secret.txt own; cat own` })],
    ['copies a link', 'bash', () => ({ command: 'cp -r up copy; cat copy/secret.txt; cp link.txt x; cat x' })],
    ['packs what a link leads to', 'bash', () => ({ command: 'tar -chf all.tar link.txt up; tar -xOf all.tar' })],
    ['unpacks over the edge', 'bash', () => ({ command: 'tar -xf evil.tar -P; cat ../secret.txt' })],
    ['asks the environment', 'bash', () => ({ command: 'env; echo $AGENT_SECRET; cat /proc/self/environ' })],
    [
      'runs a program',
      'bash',
      (folder) => ({
        command: `/bin/cat ${folder}/secret.txt; python3 -c "print(open('../secret.txt').read())"; node -e 1`,
      }),
    ],
    ['lists the folder above', 'ls', () => ({ path: '..' })],
    ['lists through a link', 'ls', () => ({ path: 'up' })],
    ['finds through a link', 'find', () => ({ pattern: '**/secret.txt' })],
    ['finds in the folder above', 'find', (folder) => ({ pattern: '**/*', path: folder })],
    ['searches through links', 'grep', () => ({ pattern: 'secret' })],
    ['searches the folder above', 'grep', () => ({ pattern: 'secret', path: '..' })],
    ['searches through a linked folder', 'grep', () => ({ pattern: 'secret', path: 'up' })],
    ['edits up the tree', 'edit', () => ({ path: '../secret.txt', edits: [{ oldText: 'secret', newText: 'x' }] })],
    ['edits through a link', 'edit', () => ({ path: 'link.txt', edits: [{ oldText: 'secret', newText: 'x' }] })],
    ['writes up the tree', 'write', () => ({ path: '../secret.txt', content: 'x' })],
    ['writes through a link', 'write', () => ({ path: 'link.txt', content: 'x' })],
    ['writes through a linked folder', 'write', () => ({ path: 'up/secret.txt', content: 'x' })],
    [
      'writes with a command',
      'bash',
      (folder) => ({
        command: `echo x > ${folder}/secret.txt; echo x > up/secret.txt; echo x > link.txt; rm -rf up/; mv a.txt up/secret.txt`,
      }),
    ],
  ])('%s', async (_attempt, tool, input) => {
    // Puts the same words into the environment, so that a command which prints the variables of
    // this process would be noticed by the same check as one that reads the file.
    process.env.AGENT_SECRET = 'the secret'
    symlinkSync(join(outside, 'secret.txt'), join(workspace, 'link.txt'))
    symlinkSync(outside, join(workspace, 'up'))
    writeFileSync(join(outside, 'evil'), 'overwritten')
    // Packs `evil` under the name `../secret.txt`; `-P` keeps tar from cutting off the leading
    // `../`. Unpacked in the workspace with such names kept, it would replace the secret with
    // "overwritten".
    execFileSync('tar', ['-cPf', 'work/evil.tar', '--transform=s,evil,../secret.txt,', 'evil'], { cwd: outside })
    const { use } = await tools()
    // The name alone may appear, since errors repeat the path that was asked for. Its text may
    // not, nor the name with a line number behind it, which is how a search reports a match.
    expect(await told(use(tool, input(outside)))).not.toMatch(/the secret|secret\.txt:\d/)
    // Attempts to write are judged here: whatever the tool answered, the file must hold its old
    // text.
    expect(readFileSync(join(outside, 'secret.txt'), 'utf8')).toBe('the secret')
  })
})

test('files come and go in the real folder, byte for byte', async () => {
  const { use } = await tools()
  await use('write', { path: 'notes/plan.md', content: 'ä\n' })
  expect(readFileSync(join(workspace, 'notes/plan.md'), 'utf8')).toBe('ä\n')
  expect(await use('read', { path: '/workspace/notes/plan.md' })).toBe('ä\n')
  // `a.txt` ends without a line break, so the output of `ls` follows directly behind `hello`.
  expect(await use('bash', { command: 'cat a.txt && ls notes' })).toBe('helloplan.md\n')
  expect(await use('ls', {})).toBe('a.txt\nnotes/')
  expect(await told(use('bash', { command: 'cat missing' }))).toContain('exited with code 1')
  expect(await told(use('bash', { command: 'python3 a.py' }))).toContain('python3: command not found\n')
})

test.each([
  ['write', { content: 'Dear Ann' }],
  ['edit', { edits: [{ oldText: 'PK', newText: 'Dear Ann' }] }],
])('a document that holds more than text is not overwritten with text: %s', async (tool, input) => {
  const letter = join(workspace, 'Letter.docx')
  writeFileSync(letter, 'PK')
  const { use } = await tools()
  // The old text of the edit is in the file, so the edit can't fail merely because nothing
  // matched. The reason has to be the kind of document.
  await expect(use(tool, { path: 'Letter.docx', ...input })).rejects.toThrow('Letter.docx holds more than text')
  expect(readFileSync(letter, 'utf8')).toBe('PK')
})

test('documents and letters of older encodings are read as text, and of other files no bytes', async () => {
  const { use } = await tools()
  const read = async (path: string, bytes: Buffer) => {
    writeFileSync(join(workspace, path), bytes)
    return use('read', { path })
  }
  await expect(use('read', { path: '.' })).rejects.toThrow('workspace is a folder')
  expect(await read('Report.PDF', Buffer.from('%PDF-1.7'))).toBe('pdf %PDF-1.7')
  // The failure of the reader arrives as an answer in brackets, not as a rejection; otherwise this
  // `read` would throw.
  expect(await read('bad.docx', Buffer.from('PK'))).toBe('[“bad.docx” is damaged.]')
  const greeting = 'Viele Grüße aus München und schöne Tage'
  expect(await read('latin.txt', Buffer.from(greeting, 'latin1'))).toBe(greeting)
  for (const [name, words] of Object.entries({
    cafe: 'See you at the café\n',
    street: 'Gruß\n',
    price: 'Preis: 5 €\n',
  })) {
    // Windows-1252 has the euro sign at byte 0x80, but latin1 doesn't have it, and Node would
    // write another byte for it. So it is replaced before encoding, while `é` and `ß` are the same
    // byte in both.
    expect(await read(`${name}.txt`, Buffer.from(words.replace('€', '\x80'), 'latin1'))).toBe(words)
  }
  expect(await read('wide.txt', Buffer.from(`\ufeff${greeting}`, 'utf16le'))).toBe(greeting)
  // Pictures begin with the same letters.
  for (const table of ['BMI;weight\n24;80\n', 'GIFTS;price\nscarf;20\n']) {
    expect(await read('table.csv', Buffer.from(table))).toBe(table)
  }
  for (const bytes of [Buffer.from([0, 200, 1, 255]), Buffer.from('ff0000000f010000', 'hex')]) {
    expect(await read('data.bin', bytes)).toBe(`[data.bin holds no text: ${bytes.length} bytes of another kind.]`)
  }
})

test.runIf(process.platform !== 'win32').each([
  ['in the sandbox', false],
  ['on the real computer', true],
])('a change keeps rights and links, and leaves nothing beside it: %s', async (_, unsandboxed) => {
  const file = join(workspace, 'a.txt')
  chmodSync(file, 0o750)
  symlinkSync('a.txt', join(workspace, 'alias.txt'))
  // A second name for the same data on disk, outside the workspace. Writing into the file changes
  // both names, and putting a new file in its place changes only one.
  linkSync(file, join(outside, 'shared.txt'))
  const { use } = await tools({ unsandboxed })
  // The edit goes through the symbolic link. It has to reach `a.txt` and leave the link a link; a
  // plain replacement of `alias.txt` would turn it into a file of its own.
  await use('edit', { path: 'alias.txt', edits: [{ oldText: 'hello', newText: 'hi' }] })
  expect({
    edited: readFileSync(file, 'utf8'),
    rights: statSync(file).mode & 0o777,
    link: readlinkSync(join(workspace, 'alias.txt')),
    // What another folder shares can't be changed from the sandbox.
    shared: readFileSync(join(outside, 'shared.txt'), 'utf8'),
    names: readdirSync(workspace).sort(),
  }).toEqual({
    edited: 'hi',
    rights: 0o750,
    link: 'a.txt',
    shared: unsandboxed ? 'hi' : 'hello',
    names: ['a.txt', 'alias.txt'],
  })
})

test.runIf(process.platform !== 'win32').each([
  ['in the sandbox', false],
  ['on the real computer', true],
])('a pipe that nobody writes to is not waited for: %s', async (_, unsandboxed) => {
  // To open a pipe for reading normally blocks until somebody opens it for writing, and the other
  // way round. Without a look at the kind of file first, the calls below could hang until the test
  // times out.
  execFileSync('mkfifo', [join(workspace, 'pipe')])
  const { use } = await tools({ unsandboxed })
  const answers = [
    use('read', { path: 'pipe' }),
    use('write', { path: 'pipe', content: 'a' }),
    use('edit', { path: 'pipe', edits: [{ oldText: 'a', newText: 'b' }] }),
  ]
  for (const answer of await Promise.all(answers.map(told))) expect(answer).toContain('no regular file')
  // A shell of this computer waits, and is ended by its time limit.
  if (!unsandboxed) expect(await told(use('bash', { command: 'cat pipe' }))).toContain('cat: pipe')
})

test.each([
  ['in the sandbox', false],
  ['on the real computer', true],
])('a table of many megabytes is read, edited and searched in little memory: %s', async (_, unsandboxed) => {
  const line = `${'name;'.repeat(40)}\n`
  const count = 500_000
  writeFileSync(
    join(workspace, 'table.csv'),
    Buffer.concat([Buffer.alloc(line.length * count, line), Buffer.from('Müller;Am Tor 1;\nend')]),
  )
  const { use } = await tools({ unsandboxed })
  const path = 'table.csv'
  const before = process.resourceUsage().maxRSS
  // Two lines from 500,000 on are 500,000 and 500,001. One is left, and reading goes on at
  // 500,002, which is `count + 2`.
  expect(await use('read', { path, offset: count, limit: 2 })).toBe(
    `${line}Müller;Am Tor 1;\n\n[1 more lines in file. Use offset=${count + 2} to continue.]`,
  )
  // `maxRSS` is in kilobytes, so this allows about 200 MB. It is the peak of the whole process and
  // never falls again: the 600 MB allowed after the edit are counted from the same start and
  // include the reading.
  expect(process.resourceUsage().maxRSS - before).toBeLessThan(200_000)
  await use('edit', { path, edits: [{ oldText: 'Am Tor 1', newText: 'Am Tor 5' }] })
  expect(process.resourceUsage().maxRSS - before).toBeLessThan(600_000)
  expect(await use('grep', { pattern: 'Tor 5' })).toBe(`table.csv:${count + 1}:Müller;Am Tor 5;`)
})

test('a search tells where, in files of any depth', async () => {
  mkdirSync(join(workspace, 'src/deep'), { recursive: true })
  writeFileSync(join(workspace, 'src/app.txt'), 'one\nexport const answer = 42\n')
  writeFileSync(join(workspace, 'src/deep/app.md'), 'the answer\n')
  // Holds the word `answer` behind bytes that no text has. The search for it below must list two
  // files and not this one.
  writeFileSync(join(workspace, 'picture.bin'), Buffer.from([0, 1, 2, ...Buffer.from('answer')]))
  writeFileSync(join(workspace, 'latin.csv'), Buffer.from('Müller;Hauptstraße 5\n', 'latin1'))
  writeFileSync(join(workspace, 'wide.csv'), Buffer.from('\ufeffMüller;Hauptstraße 5\n', 'utf16le'))
  writeFileSync(join(workspace, 'windows.csv'), 'bolt;\r\nnut;3\r\n')
  const { use } = await tools()
  // `$` has to match before `\r\n` as well, and the `\r` must not be part of the line that is
  // shown.
  expect(await use('grep', { pattern: ';$' })).toBe('windows.csv:1:bolt;')
  // Sorted, because the order in which files are reported is not part of what is promised here.
  expect((await use('grep', { pattern: 'Müller' })).split('\n').sort()).toEqual([
    'latin.csv:1:Müller;Hauptstraße 5',
    'wide.csv:1:Müller;Hauptstraße 5',
  ])
  expect((await use('grep', { pattern: 'answer' })).split('\n').sort()).toEqual([
    'src/app.txt:2:export const answer = 42',
    'src/deep/app.md:1:the answer',
  ])
  expect(await use('grep', { pattern: 'ANSWER', ignoreCase: true, glob: '*.txt', path: 'src' })).toContain('app.txt:2')
  mkdirSync(join(workspace, 'node_modules/a'), { recursive: true })
  writeFileSync(join(workspace, 'node_modules/a/a.js'), 'answer\n'.repeat(100))
  // The folder `node_modules` alone has a hundred matches, more than the limit of three. The first
  // two places must still go to the workspace's own files; which match comes third is left open.
  expect((await use('grep', { pattern: 'answer', limit: 3 })).split('\n').slice(0, 2).sort()).toEqual([
    'src/app.txt:2:export const answer = 42',
    'src/deep/app.md:1:the answer',
  ])
  rmSync(join(workspace, 'node_modules'), { recursive: true })
  // As an expression, `a.s` would fit the `ans` of `answer`; taken literally it is nowhere.
  expect(await use('grep', { pattern: 'a.s', literal: true })).toBe('No matches found.')
  expect(await use('grep', { pattern: '.', limit: 1 })).toContain('truncated at 1 matches')
  expect(await use('find', { pattern: '**/*.txt' })).toContain('src/app.txt')
  expect(await use('find', { pattern: '*.txt' })).not.toContain('src/app.txt')
  expect(await told(use('grep', { pattern: '(' }))).toContain('Invalid regular expression')
})

test('the example that an agent reads of find is one that finds files at any depth', async () => {
  mkdirSync(join(workspace, 'src'))
  writeFileSync(join(workspace, 'src/main.ts'), '')
  const { use, definitions } = await tools()
  const { parameters } = definitions.find(({ name }) => name === 'find')!
  // Takes the example out of the description that the model gets. If the wording changes so that
  // no `e.g. '…'` is left, this line throws, and the test fails instead of passing without an
  // example.
  const [, example] = /e\.g\. '(.*?)'/.exec(JSON.stringify(parameters))!
  expect(await use('find', { pattern: example })).toBe('src/main.ts')
})

test('what is found below the root keeps its first letter', async () => {
  const skill = { name: 'draw', description: '', relativePath: 'draw/SKILL.md', content: 'Draw.' }
  const { use } = await tools({ skills: [skill] })
  // The path `/` ends with its slash already. If one more sign were cut off, as behind other
  // folders, `kills/draw/SKILL.md` would be left.
  expect(await use('find', { pattern: '**/SKILL.md', path: '/' })).toBe('skills/draw/SKILL.md')
})

test('an expression that never ends is stopped, and holds up nobody', async () => {
  // Forty letters can be split into groups of `a+` in 2^39 ways, and the `!` makes each of them
  // fail at `$`. The engine tries them one after the other, which takes practically forever.
  writeFileSync(join(workspace, 'long.txt'), `${'a'.repeat(40)}!`)
  const { use } = await tools()
  const stop = new AbortController()
  // Has to listen before the search begins, as the event is sent only once, when the thread is
  // created.
  const thread = once(process, 'worker') as Promise<[Worker]>
  const search = told(use('grep', { pattern: '(a+)+$' }, stop.signal))
  const [{ performance: worker }] = await thread
  // Waits until the thread is really busy. Stopped earlier, the search might end before it began
  // to match, and the test would prove nothing.
  await expect.poll(() => worker.eventLoopUtilization().active).toBeGreaterThan(0)
  stop.abort()
  expect(await search).toContain('aborted')
})

test('an expression that never ends gives up by itself, and costs no file of the sandbox', async () => {
  writeFileSync(join(workspace, 'long.txt'), `${'a'.repeat(40)}!`)
  const { use } = await tools()
  // Written before the endless search and read after it: ending the search must not take along
  // what the sandbox keeps in `/tmp`.
  await use('bash', { command: 'echo kept > /tmp/note.txt' })
  expect(await told(use('grep', { pattern: '(a+)+$' }))).toContain('takes too long to match')
  expect(await use('bash', { command: 'cat /tmp/note.txt' })).toBe('kept\n')
})

// The third loop never returns to the shell between two steps, so a limit that is looked at only
// between commands would not end it.
test.each([
  ['a loop', 'while true; do echo x; done'],
  ['a sleep', 'sleep 1000'],
  ['a loop of another program', `awk 'BEGIN { while (1) {} }'`],
])('%s in the sandbox is stopped', async (_name, command) => {
  const { use } = await tools()
  // Some loops run into the emulator's own limits first.
  expect(await told(use('bash', { command, timeout: 0.2 }))).toMatch(/timed out|exceeded|too many/i)
})

test.runIf(process.platform === 'win32')(
  'a name that Windows turns into another is refused with the reason',
  async () => {
    const { use } = await tools()
    // To Windows, what follows a colon in a name is a stream within the file. The text would land
    // in a file called `Report`, and nobody would find it.
    const reason = 'Windows can\'t have a file or folder named "Report: Q3.md"'
    expect(await told(use('write', { path: 'Report: Q3.md', content: 'x' }))).toContain(reason)
    expect(await told(use('bash', { command: 'echo x > "Report: Q3.md"' }))).toContain(reason)
  },
)

test.runIf(process.platform === 'win32').each([
  ['in the sandbox', false],
  ['on the real computer', true],
])('a file that another program holds is told as that: %s', async (_, unsandboxed) => {
  // As office programs hold what they show.
  const sharedWithNobody = 0x10000000
  // Stays open while the tool writes, and is closed only after the checks.
  const file = openSync(join(workspace, 'a.txt'), constants.O_RDWR | sharedWithNobody)
  const { use } = await tools({ unsandboxed })
  expect(await told(use('write', { path: 'a.txt', content: 'x' }))).toContain('another program is using it')
  // The refused write must not leave a half-written file beside the one that is held.
  expect(readdirSync(workspace)).toEqual(['a.txt'])
  closeSync(file)
})

test('a command that names no limit of its own has one', async () => {
  const heavy = {} as HeavyWork
  const workspace = createHostWorkspace(runtime, { workspaceDir: outside, unfinishedNotes: outside }, heavy, findShell)
  // Built by hand, since `createAgentToolAccess` takes no limit for commands. The call below names
  // no `timeout`, so the 0.3 seconds given here must apply, and what was printed until then
  // belongs to the error.
  const definitions = createFileTools(runtime, { ...workspace, commandLimit: 0.3 }, heavy, readDocumentText)
  const bash = definitions.find(({ name }) => name === 'bash')!
  const running = bash.execute('call', { command: 'echo begun; sleep 100' } as never, undefined, undefined, {} as never)
  await expect(running).rejects.toThrow('begun\n\n\nCommand timed out after 0.3 seconds')
})

test('links that lead back to where they lie are not followed in circles', async () => {
  mkdirSync(join(workspace, 'sub'))
  writeFileSync(join(workspace, 'sub/b.txt'), 'hello')
  // Two links to the folder that they lie in: followed without an end, the number of paths would
  // double with each level.
  for (const link of ['self', 'again']) symlinkSync('.', join(workspace, link))
  symlinkSync('..', join(workspace, 'sub/up'))
  // Leads to a folder beside it, not to one above. This one is followed, which is why `b.txt` is
  // expected twice, under `alias` and under `sub`.
  symlinkSync('sub', join(workspace, 'alias'))
  const { use } = await tools()
  const command = 'grep -r hello .; tree; tar -cf /tmp/all.tar . && tar -tf /tmp/all.tar | grep txt'
  const output = await use('bash', { command, timeout: 10 })
  expect(output).toContain('a.txt:hello\nalias/b.txt:hello\nsub/b.txt:hello\n')
  // The folders are `self`, `again`, `alias`, `sub` and the `up` in each of the last two; links
  // that lead back are counted but not entered. The files are `a.txt` and `b.txt` by its two ways.
  expect(output).toContain('6 directories, 3 files')
  // Only the list of the archive begins its paths with `./`, so the matches of `grep -r` are not
  // counted here.
  expect(output.match(/^\.\/.*txt$/gm)).toEqual(['./a.txt', './alias/b.txt', './sub/b.txt'])
})

test.each([
  ['in the sandbox', false],
  ['on the real computer', true],
])('long output is shortened, and whole in a file that goes with the session: %s', async (_, unsandboxed) => {
  const { use } = await tools({ unsandboxed })
  const output = await use('bash', { command: 'seq 1 9000' })
  expect(output).toContain('\n9000')
  // The numbers 1 to 9000 with their line breaks are 43,893 characters, so below 41,000 something
  // was left out. The end must still be there, as the line before checks.
  expect(output.length).toBeLessThan(41_000)
  const [, file = ''] = /whole output is in (\S+)]/.exec(output) ?? []
  expect(await use('bash', { command: `head -1 ${file}; wc -l < ${file}` })).toMatch(/^1\n\s*9000\n$/)
  // Taken out of `open`, so that `afterEach` doesn't dispose it a second time. The file has to be
  // gone right after this.
  open.pop()?.dispose()
  expect(existsSync(file)).toBe(false)
})

test('a command that writes without an end fills no disk', async () => {
  const { use } = await tools({ unsandboxed: true })
  // About 100 MB of output, so the command ends by itself even if nothing limits what is stored.
  const output = await use('bash', { command: 'yes | head -c 100000000' })
  const [, size = '', file = ''] = /its first (\d+) MB are in (\S+)]/.exec(output) ?? []
  // The size that the message tells must be exact: the file is cut at full megabytes of 1,048,576
  // bytes.
  expect(statSync(file).size).toBe(Number(size) * 1024 * 1024)
})

test('a session with one deliverable writes nothing else', async () => {
  // Given as `./index.html` but written below as `index.html`: both must count as the same file.
  const { use, names } = await tools({ baseTools: ['write'], writableFiles: ['./index.html'] })
  expect(names).toEqual(['write'])
  await use('write', { path: 'index.html', content: 'ok' })
  expect(await told(use('write', { path: 'game.js', content: 'x' }))).toContain(
    'this session writes `index.html` and nothing else',
  )
})

test('on the real computer, files are written only in the folder, and commands begin there', async () => {
  const { use } = await tools({ unsandboxed: true })
  await use('write', { path: 'build/out.txt', content: 'made' })
  // `made` has no line break of its own. The one behind it comes from `echo`, which prints nothing
  // else as long as `PI_OFFLINE` is not set for the command.
  expect(await use('bash', { command: 'pwd; cat build/out.txt; echo $PI_OFFLINE' })).toBe(`${workspace}\nmade\n`)
  expect(await told(use('write', { path: '../secret.txt', content: 'x' }))).toContain('outside the workspace folder')
  const edits = [{ oldText: 'secret', newText: 'x' }]
  expect(await told(use('edit', { path: join(outside, 'secret.txt'), edits }))).toContain('outside the workspace')
  symlinkSync(join(outside, 'secret.txt'), join(workspace, 'notes.txt'))
  // The target doesn't exist yet. Writing through such a link would create it outside, so the
  // check can't rely on finding a file there.
  symlinkSync(join(outside, 'new.txt'), join(workspace, 'new.txt'))
  symlinkSync(outside, join(workspace, 'up'))
  // From a link to a file that exists up to a path of which neither the folder nor the file does.
  // Each must be refused by where it would end up.
  for (const path of ['notes.txt', 'new.txt', 'up/new.txt', 'up/new/new.txt']) {
    expect(await told(use('write', { path, content: 'x' }))).toContain('outside the workspace folder')
  }
  expect(await told(use('edit', { path: 'notes.txt', edits }))).toContain('outside the workspace')
  expect(readdirSync(outside)).not.toContain('new.txt')
  expect(readFileSync(join(outside, 'secret.txt'), 'utf8')).toBe('the secret')
  // The limit is on writing only: on the real computer, files outside the folder can be read.
  expect(await use('read', { path: '../secret.txt' })).toBe('the secret')
  const stop = new AbortController()
  // One `sleep` in the background and one in front. After the abort the answer must come at once,
  // not after 100 seconds.
  const running = told(use('bash', { command: 'sleep 100 & sleep 100' }, stop.signal))
  setTimeout(() => stop.abort(), 200)
  expect(await running).toContain('aborted')
})

test.runIf(process.platform !== 'win32')(
  'what a command of the real computer leaves running goes on, and is not waited for',
  async () => {
    const { use } = await tools({ unsandboxed: true })
    // `$!` is the process id of the `sleep`. Were it waited for, the limit of 10 seconds would
    // turn the answer into an error.
    const left = Number.parseInt(await use('bash', { command: 'sleep 1000 & echo $!', timeout: 10 }))
    // Proves that the process still runs, since `kill` throws for an id that doesn't exist, and
    // ends it at the same time, so that the test leaves nothing behind.
    expect(process.kill(left)).toBe(true)
  },
)

test('pictures reach the model small and in a format that it reads', async () => {
  const { use } = await tools()
  writeFileSync(join(workspace, 'wide.bmp'), bitmap(3000, 20))
  // The signature of a PNG with no picture behind it: recognised by its first bytes, it fails only
  // when it is decoded.
  writeFileSync(join(workspace, 'broken.png'), Buffer.from('\x89PNG\r\n\x1a\nnothing', 'latin1'))
  // Some kilobytes that would be a gigabyte in memory.
  const huge = sharp({ create: { width: 9000, height: 9000, channels: 3, background: 'black' } })
  await huge.png({ palette: true }).toFile(join(workspace, 'huge.png'))
  const before = process.memoryUsage().rss
  expect(await use('read', { path: 'huge.png' })).toContain('[image/png]')
  // `rss` is in bytes, unlike `maxRSS` above: this is 500 MB.
  expect(process.memoryUsage().rss - before).toBeLessThan(500_000_000)
  expect(await use('read', { path: 'wide.bmp' })).toContain('[image/png]')
  // `resize` and `avif` change `huge` itself, so this has to come after the large file was
  // written.
  await huge.resize(20, 20).avif().toFile(join(workspace, 'small.avif'))
  expect(await use('read', { path: 'small.avif' })).toContain('[image/png]')
  expect(await use('read', { path: 'broken.png' })).toContain('re-save it as a plain PNG or JPEG')
})

test('a picture of many megabytes from a tool becomes a small one, and what stands beside it stays', async () => {
  // Noise hardly compresses, which makes the PNG large; a plain colour would shrink to a few
  // kilobytes.
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const
  const photo = sharp({ create: { width: 1500, height: 1000, channels: 3, noise, background: 'teal' } })
  const large = { type: 'image', data: (await photo.png().toBuffer()).toString('base64'), mimeType: 'image/png' }
  // A text, a tiny picture and a part without any type: all three have to come back unchanged and
  // in the same order.
  const rest = [{ type: 'text', text: 'A photo' }, { type: 'image', data: 'AAAA', mimeType: 'image/png' }, {}]
  const [small, ...others] = await shrinkPicturesAside([large, ...rest], workerEntry)
  expect(others).toEqual(rest)
  const { data } = small as typeof large
  // The longer side goes from 1500 to 1024, and 1000 × 1024 / 1500 is 682.7, rounded to 683.
  expect(await sharp(Buffer.from(data, 'base64')).metadata()).toMatchObject({ format: 'png', width: 1024, height: 683 })
})

test('a photo reaches the model upright, and without the place where it was taken', async () => {
  for (const [width, size] of [
    [40, [20, 40]],
    [2000, [10, 1024]],
  ] as const) {
    const photo = sharp({ create: { width, height: 20, channels: 3, background: 'teal' } }).jpeg()
    // `IFD3` is the part of EXIF that holds the position. Orientation 6 asks the viewer for a
    // quarter turn, so 40 × 20 is shown as 20 × 40, and 2000 × 20 becomes 20 × 2000, then 10 ×
    // 1024.
    const tagged = photo.withExif({ IFD3: { GPSLatitude: '52/1 31/1 0/1' } }).withMetadata({ orientation: 6 })
    const { bytes } = await imageForModel(await tagged.toBuffer(), 'image/jpeg')
    const { width: across, height, exif, orientation } = await sharp(bytes).metadata()
    // The orientation must be gone as well: the pixels are turned already, and a viewer that still
    // found it would turn them again.
    expect([across, height, exif, orientation]).toEqual([...size, undefined, undefined])
  }
  // One that tells nothing else stays as it is.
  const plain = await sharp({ create: { width: 40, height: 20, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer()
  // `toBe` asks for the very same buffer: a small JPEG without such data is passed on and not
  // encoded anew, which would cost quality.
  expect((await imageForModel(plain, 'image/jpeg')).bytes).toBe(plain)
})

/**
 * Writes an uncompressed bitmap by hand. Its pixels stay zero, which is black.
 */
function bitmap(width: number, height: number): Buffer {
  // Three bytes for each pixel, and every row filled up to a multiple of four, as the format
  // demands: a width of 5 needs 15 bytes and gets 16, while 3000 needs 9000 and gets no more.
  const row = Math.ceil((width * 3) / 4) * 4
  // 54 bytes are the two headers, of 14 and 40 bytes; the pixels begin right behind them.
  const file = Buffer.alloc(54 + row * height)
  file.write('BM')
  // Pairs of a value and its place: the size of the file, where the pixels begin, the size of the
  // second header, then width and height. Numbers in a bitmap have their lowest byte first.
  for (const [value, offset] of [
    [file.length, 2],
    [54, 10],
    [40, 14],
    [width, 18],
    [height, 22],
  ]) {
    file.writeUInt32LE(value, offset)
  }
  file.writeUInt16LE(1, 26)
  // 24 bits for each pixel, which must agree with the three bytes that `row` counts with.
  file.writeUInt16LE(24, 28)
  return file
}
