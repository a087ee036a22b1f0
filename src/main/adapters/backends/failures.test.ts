/*
 * Follows a failure from where it arises to what the user reads. Thrown errors and the output of
 * child processes go through the classification, the advice and the last words, and the tests
 * compare the codes and texts that come out. Where exit codes or streams matter, real Node.js
 * processes are started, so waiting for the right event is part of those tests. The tests at the
 * end patch real files in temporary folders, with git replaced by a function that writes the clone
 * itself.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { failure } from '../../../common/lib/codedTexts.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type { ErrorDetails } from '../../../common/types/services.ts'
import { spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import {
  adviceFromError,
  APPLICATION_CONTROL_USER_MESSAGE,
  createApplicationControlWatch,
  isApplicationControlBlock,
  withApplicationControlHint,
} from './applicationControl.ts'
import { createEnhancedErrorDetails, withNextStep } from './errorDetails.ts'
import { installHijacks, patchFile } from './hijacks.ts'
import { StartupOutput } from './startupOutput.ts'

// The words are looked for anywhere in the message and the first rule that fits wins. "EACCES
// after EPERM" gives 13, because EACCES is asked for before the fallback to 1, and the archive's
// name alone makes the checksum message a git operation. Without a status such as "404 Not Found"
// a download has no exit code.
test.each<[string, string | undefined, Pick<ErrorDetails, 'command' | 'exitCode'>]>([
  [
    'Failed to download it: 404 Not Found',
    'download operation',
    { command: 'Download from download operation', exitCode: 404 },
  ],
  ['fetch failed', undefined, { command: 'Network request' }],
  ['powershell ended with exit code 5', undefined, { command: 'PowerShell command', exitCode: 5 }],
  ['ENOENT: no such file', 'x', { command: 'File operation: x', exitCode: 2 }],
  ['EACCES after EPERM', undefined, { command: 'File system operation', exitCode: 13 }],
  ['Checksum mismatch: /x/portable-git.7z.exe', 'x', { command: 'Git operation: x' }],
  ['something else', undefined, { command: 'Unknown operation' }],
])('classifies "%s"', (message, context, expected) => {
  const { command, exitCode, stderr, stdout } = createEnhancedErrorDetails(new Error(message), context)
  expect({ command, ...(exitCode !== undefined && { exitCode }), stderr }).toEqual({ ...expected, stderr: message })
  // One heading, "Stack trace:", and at most five lines of the stack make six.
  expect(stdout!.split('\n').length).toBeLessThanOrEqual(6)
})

test('a failed command is told with its output, anything else by its text', async () => {
  const blocked = 'console.error("blocked: os error 4551"); process.exit(1)'
  // A program that ends with code 1 rejects, and the catch turns that rejection into the value to
  // examine. Had it resolved, the details would name an unknown operation instead of the command,
  // and the test would fail.
  const error = await spawnProcessAsync(process.execPath, ['-e', blocked]).catch((failure: unknown) => failure)
  expect(createEnhancedErrorDetails(error)).toMatchObject({
    command: `${process.execPath} -e ${blocked}`,
    exitCode: 1,
    stderr: 'blocked: os error 4551\n',
    hint: APPLICATION_CONTROL_USER_MESSAGE,
  })
  // A thrown string has no message or stack of its own: its text becomes stderr, and without a
  // context the command stays unknown.
  expect(createEnhancedErrorDetails('no way')).toMatchObject({ command: 'Unknown operation', stderr: 'no way' })
})

test('a library that Windows misses comes with the package that brings it', () => {
  // The sentence is German on purpose: only the number in brackets is the same in every language
  // of Windows, so the advice must hang on that.
  const words = 'OSError: [WinError 126] Das angegebene Modul wurde nicht gefunden. Error loading "c10.dll"'
  expect(createEnhancedErrorDetails(new Error(words)).hint).toContain(
    'Install the Microsoft Visual C++ Redistributable',
  )
})

// The number 4551 counts as an error of the system, not as a port. A spawn that fails with UNKNOWN
// counts on Windows alone, and no evidence at all means not blocked.
test.each([
  [{ text: 'An Application Control policy has blocked this file. (os error 4551)' }, true],
  [{ text: 'CreateProcess failed: ERROR_VIRUS_INFECTED' }, true],
  [{ text: 'spawn UNKNOWN', code: 'UNKNOWN', syscall: 'spawn', platform: 'win32' as const }, true],
  [{ text: 'spawn UNKNOWN', code: 'UNKNOWN', syscall: 'spawn', platform: 'linux' as const }, false],
  [{ text: 'listening on port 4551' }, false],
  [{}, false],
])('recognises what Windows blocked: %o', (evidence, blocked) => {
  expect(isApplicationControlBlock(evidence)).toBe(blocked)
})

test.each([
  ['runs', 'It was refused.'],
  ['has ended', 'RuntimeError: Found no driver'],
])('a start that failed says why, also by a program that %s', async (state, reason) => {
  const log = { info: () => {}, warn: () => {}, error: () => {} }
  const output = new StartupOutput('server', log)
  // The timer keeps the program alive after it has printed; without it the program ends by itself,
  // which is the other case.
  const rest = state === 'runs' ? 'setInterval(() => {}, 60_000)' : ''
  const child = spawn(process.execPath, [
    '-e',
    `console.error('RuntimeError: Found no driver\\nStarting server');${rest}`,
  ])
  // Attached before anything is awaited, so that no output of the child is missed.
  output.follow(child)
  // A running program never closes, so its first output has to do. For the other, "close" comes
  // only after the streams have ended, when all its output has been read.
  await (state === 'runs' ? once(child.stderr, 'data') : once(child, 'close'))
  output.noteError(new Error('It was refused.'))
  // Without this the timer would let the child outlive the test; one that has ended already isn't
  // affected.
  child.kill()
  expect(lastWords(output.failureDetails('It was refused.'))).toBe(reason)
})

test.each(['stdout', 'stderr'])('only what went wrong counts as an error in the log, also on %s', async (stream) => {
  const seen: string[] = []
  const note = (level: string) => (text: string) => void seen.push(`${level}: ${text}`)
  const log = { info: note('info'), warn: note('warn'), error: note('error') }
  for (const line of ['Volume Decoding:  47%', 'WARNING: old driver', 'RuntimeError: no driver']) {
    // With -e the first extra argument is argv[1], so the line needs no quoting. It is written
    // without a line end, so an unfinished last line must reach the log, too.
    const child = spawn(process.execPath, ['-e', `process.${stream}.write(process.argv[1])`, line])
    new StartupOutput('server', log).follow(child)
    // One child after the other, else the order of the entries below would be left to chance.
    await once(child, 'close')
  }
  expect(seen).toEqual(['info: Volume Decoding:  47%', 'warn: WARNING: old driver', 'error: RuntimeError: no driver'])
})

/** In the words of uv, git, Node.js and Python. */
test.each([
  ['install/no-connection', 'Failed to download uv.tar.gz from http://host: connect ECONNREFUSED 10.0.0.1:443'],
  ['install/no-connection', 'error: Failed to fetch: `https://host/simple/`\n  Caused by: dns error'],
  ['install/no-connection', "fatal: unable to access 'https://host/x/': Could not resolve host: host"],
  [
    'install/no-connection',
    'error: RPC failed; curl 18 transfer closed with outstanding read data remaining\nfatal: early EOF\nfatal: fetch-pack: invalid index-pack output',
  ],
  [
    'install/no-connection',
    'error: Failed to fetch: `https://host/a.whl`\n  Caused by: error sending request for url (https://host/)\n  Caused by: Broken pipe (os error 32)',
  ],
  ['install/disk-full', "ENOSPC: no space left on device, write '/a'"],
  [
    'install/disk-full',
    '  × Failed to download `a==1.0`\n  ├─▶ Failed to extract archive: a.whl\n  ╰─▶ No space left on device (os error 28)',
  ],
  ['install/no-memory', 'Resolved 3 packages in 313ms\nDownloading a (57.2MiB)\nerror: uv was ended by SIGKILL'],
  ['install/no-memory', 'OSError: [WinError 1455] Die Auslagerungsdatei ist zu klein'],
  ['install/no-memory', "RuntimeError: DefaultCPUAllocator: can't allocate memory: you tried to allocate 8 bytes."],
  [
    'install/no-right',
    'error: Failed to create virtual environment\n  Caused by: failed to create directory `/a/.venv`: Permission denied (os error 13)',
  ],
  ['install/no-right', "EBUSY: resource busy or locked, rename 'C:\\a' -> 'C:\\b'"],
  [
    'install/proxy',
    'error: Request failed after 6 retries\n  Caused by: error sending request for url (https://host/)\n  Caused by: tunnel error: proxy authorization required',
  ],
  ['install/proxy', "fatal: unable to access 'https://host/x/': CONNECT tunnel failed, response 407"],
  [
    'install/certificate',
    'error: Failed to fetch: `https://host/`\n  Caused by: error sending request for url (https://host/)\n  Caused by: invalid peer certificate: UnknownIssuer',
  ],
  ['install/certificate', 'Failed to download Llamacpp: self-signed certificate in certificate chain'],
  [
    'install/refused',
    "  ╰─▶ Because a was not found in the package registry and your project depends on a, we can conclude that your project's requirements are unsatisfiable.\n\nhint: An index (https://host/) returned a 403 Forbidden error.",
  ],
  ['install/refused', "fatal: unable to access 'https://host/x/': The requested URL returned error: 403"],
  [
    'install/overloaded',
    'error: Request failed after 6 retries\n  Caused by: HTTP status server error (503 Service Unavailable) for url (https://host/)',
  ],
  ['install/gone', 'Failed to download uv.tar.gz from http://host: Not Found'],
  ['install/gone', "fatal: repository 'https://host/x/' not found"],
  [
    'install/no-build',
    "error: Distribution `a==1.0 @ registry+https://host/` can't be installed because it doesn't have a source distribution or wheel for the current platform",
  ],
  [
    'install/damaged',
    '  × Failed to download `a==1.0`\n  ├─▶ Failed to extract archive: a.whl\n  ╰─▶ Bad CRC (got 7476fac0, expected ee9c19df) for file: a.bin',
  ],
  ['install/damaged', 'Checksum mismatch: /x/portable-git.7z.exe'],
  [undefined, "Downloading certifi\nModuleNotFoundError: No module named 'torch'"],
])('a failed installation says what the user can do: %s', (code, stderr) => {
  // Only stderr is given, so the code comes from the text alone. "error sending request for url"
  // stands in rows for the connection, the proxy and the certificate: the cause beneath it must
  // decide. The last row fits nothing and gets no hint.
  expect(withNextStep({ stderr }).codedHint?.code).toBe(code)
})

test('what is missing on the computer is named', () => {
  // The failure brings its own code and values, so a hint is there already and withNextStep leaves
  // it; the program's name would be lost if a code were derived from the text again.
  const details = withNextStep(createEnhancedErrorDetails(failure('install/no-program', { program: 'Python' })))
  expect(details.codedHint).toEqual({ code: 'install/no-program', values: { program: 'Python' } })
})

test('a hint is given once and kept', () => {
  // The error itself says nothing of a block; the text passed beside it does.
  expect(adviceFromError(new Error('fails'), 'os error 4551')).toEqual({
    hint: APPLICATION_CONTROL_USER_MESSAGE,
    codedHint: { code: 'program/blocked' },
  })
  expect(withApplicationControlHint({ stderr: 'os error 4551' }).hint).toBe(APPLICATION_CONTROL_USER_MESSAGE)
  expect(withApplicationControlHint({ stderr: 'os error 4551', hint: 'mine' }).hint).toBe('mine')
  const watch = createApplicationControlWatch()
  watch.noteText('fine')
  expect(watch.advice()).toEqual({})
  watch.noteText('os error 4551')
  // A harmless line after the telling one must not clear what the watch has noted.
  watch.noteText('fine')
  expect(watch.advice().hint).toBe(APPLICATION_CONTROL_USER_MESSAGE)
})

test('lines are put behind the marker, indented like it', async () => {
  const file = join(temporaryFolder(), 'a.py')
  // Two markers, Windows line ends and no line end at the close: the lines go behind the first
  // marker only, and the file comes back with plain line feeds and still no final one.
  await writeFile(file, 'def f():\r\n    marker = 1\r\n    marker = 2')
  await patchFile(file, 'marker', ['one()', 'two()'])
  expect(await readFile(file, 'utf8')).toBe('def f():\n    marker = 1\n    one()\n    two()\n    marker = 2')
  await expect(patchFile(file, 'nowhere', ['x'])).rejects.toThrow(`Failed to find line to patch in ${file}`)
})

test('a shim whose checkout failed is cloned again, never used', async () => {
  const root = temporaryFolder()
  const source = { repository: 'https://host/shim', commit: 'abc' }
  const log = { info: () => {}, warn: () => {}, error: () => {} }
  // Replaced further down, so that the same fake git fails at first and succeeds later.
  let checkout = async (): Promise<string> => {
    throw new Error('no such commit')
  }
  // The third argument of a clone is its target. The files are written before the checkout fails,
  // so the first attempt leaves a folder that looks complete.
  const run = vi.fn(async ([command, , target]: string[]) => {
    if (command !== 'clone') return checkout()
    await mkdir(target!, { recursive: true })
    await writeFile(join(target!, '__init__.py'), '')
    await writeFile(join(target!, 'hijacks.py'), 'device_supports_fp64 = torch.xpu.has_fp64_dtype()')
    return ''
  })
  await expect(installHijacks(root, { run }, log, source)).rejects.toThrow('no such commit')
  checkout = async () => ''
  await installHijacks(root, { run }, log, source)
  // The clone brings only the line about fp64, so this text can only come from the patching.
  expect(await readFile(join(root, 'hijacks', 'torquex_to_cuda', 'hijacks.py'), 'utf8')).toContain(
    'allow_fp16_bf16_reduction_math_sdp(True)',
  )
  await installHijacks(root, { run }, log, source)
  // Clone and failed checkout, then clone and checkout again, make four; the third installation
  // finds a finished shim and runs no git.
  expect(run).toHaveBeenCalledTimes(4)
})
