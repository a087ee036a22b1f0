/*
 * Checks how the reason for a program's end is picked out of its raw output, and how uv's running
 * fetches are followed. The table gives `reasonIn` a whole output for each kind of program and
 * compares the complete text that comes back, so a line too many fails as much as a missing one.
 * The last test gives `createFetchWatch` its text in pieces, because that function keeps state
 * between calls.
 */
import { expect, test, vi } from 'vitest'
import { createFetchWatch, reasonIn } from './lastWords.ts'

/**
 * Joins without a line break at the end. It builds both the outputs and the expected reasons,
 * which `reasonIn` also joins with `\n`.
 */
const lines = (...all: string[]) => all.join('\n')

// Each row holds a name for the title, the output and the reason expected from it. Without a
// Python traceback the first line that looks like an error starts the reason, and at most three
// lines are kept: uv's fourth line, `Caused by: more`, is dropped. With a traceback the last such
// line counts, so `KeyError: 1` gives way to the `ValueError`. The engine warning has no such
// line, so the last three that survive the filter are taken.
test.each([
  [
    'node',
    lines(
      'node:internal/modules/cjs/loader:1210',
      '  throw err;',
      '  ^',
      '',
      "Error: Cannot find module '/home/me/My'",
      '    at Module._resolveFilename (node:internal/modules/cjs/loader:1207:15)',
      '    at node:internal/main/run_main_module:28:49 {',
      "  code: 'MODULE_NOT_FOUND',",
      '  requireStack: []',
      '}',
      '',
      'Node.js v20.20.2',
    ),
    "Error: Cannot find module '/home/me/My'",
  ],
  [
    'npm',
    lines(
      'npm error code E404',
      'npm error 404 Not Found - GET https://registry.example/calender-mcp',
      'npm error 404',
      "npm error 404  The requested resource 'calender-mcp@*' could not be found.",
      'npm error 404 Note that you can also install from a',
      'npm error 404 tarball, folder, http url, or git url.',
      'npm error A complete log of this run can be found in: /home/me/.npm/_logs/debug-0.log',
    ),
    lines(
      '404 Not Found - GET https://registry.example/calender-mcp',
      "404  The requested resource 'calender-mcp@*' could not be found.",
    ),
  ],
  [
    'a server for a newer Node.js',
    lines(
      'npm warn EBADENGINE Unsupported engine {',
      "npm warn EBADENGINE   package: 'files-mcp@0.2.38',",
      "npm warn EBADENGINE   required: { node: '>=22.12.0' },",
      "npm warn EBADENGINE   current: { node: 'v20.20.2', npm: '10.8.2' }",
      'npm warn EBADENGINE }',
      'npm warn deprecated glob@7.2.3: Glob versions prior to v9 are no longer supported',
    ),
    lines('Unsupported engine {', "required: { node: '>=22.12.0' },", "current: { node: 'v20.20.2', npm: '10.8.2' }"),
  ],
  [
    'a server for a newer Python',
    lines(
      '  × No solution found when resolving tool dependencies:',
      '  ╰─▶ Because the current Python version (3.11.7) does not satisfy Python>=3.12 and notes-mcp==0.3.0 depends on',
      '      Python>=3.12, we can conclude that notes-mcp==0.3.0 cannot be used.',
      '      And because only notes-mcp<=0.3.0 is available, we can conclude that all versions cannot be used.',
      '      And because you require notes-mcp, we can conclude that your requirements are unsatisfiable.',
    ),
    lines(
      'Because the current Python version (3.11.7) does not satisfy Python>=3.12 and notes-mcp==0.3.0 depends on',
      'Python>=3.12, we can conclude that notes-mcp==0.3.0 cannot be used.',
      'And because only notes-mcp<=0.3.0 is available, we can conclude that all versions cannot be used.',
    ),
  ],
  [
    'npm without a network',
    lines(
      'npm error code ECONNREFUSED',
      'npm error syscall connect',
      'npm error errno ECONNREFUSED',
      'npm error FetchError: request to https://registry.example/a failed, reason: connect ECONNREFUSED',
      'npm error     at ClientRequest.emit (node:events:524:28)',
      'npm error   port: 443,',
      "npm error   type: 'system'",
      'npm error }',
      'npm error',
      "npm error If you are behind a proxy, please make sure that the 'proxy' config is set properly.",
    ),
    'FetchError: request to https://registry.example/a failed, reason: connect ECONNREFUSED',
  ],
  [
    'Python',
    lines(
      'Installed 31 packages in 52ms',
      'Traceback (most recent call last):',
      '  File "/home/me/.venv/bin/calendar", line 4, in <module>',
      '    sys.exit(main())',
      '             ^^^^^^',
      'KeyError: 1',
      'During handling of the above exception, another exception occurred:',
      '  File "/home/me/calendar.py", line 9, in main',
      'ValueError: CALENDAR_TOKEN is missing',
    ),
    'ValueError: CALENDAR_TOKEN is missing',
  ],
  [
    'uv',
    lines(
      'error: Request failed after 3 retries in 9.8s',
      '  Caused by: Failed to fetch: `https://index.example/a/`',
      '  Caused by: dns error',
      '  Caused by: more',
    ),
    lines(
      'error: Request failed after 3 retries in 9.8s',
      'Caused by: Failed to fetch: `https://index.example/a/`',
      'Caused by: dns error',
    ),
  ],
  ['one that likes colours', '\u001b[31mCALENDAR_TOKEN is not set\u001b[39m\n', 'CALENDAR_TOKEN is not set'],
  ['one that is brief', 'No calendar at ~/club.ics\n', 'No calendar at ~/club.ics'],
  ['one that is silent', '\n', ''],
])('the reason is found in the last words of %s', (_program, output, reason) => {
  expect(reasonIn(output)).toBe(reason)
})

// A piece is told when it begins, and the newest one still open is told when another ends. That is
// why torch comes up again after pillow is done, and `undefined` follows once nothing is open.
test('what uv fetches is known as long as it takes', () => {
  const told = vi.fn()
  const watch = createFetchWatch(told)
  // The cut falls inside a word: `Downlo` has no line break after it, so the watch must hold it
  // back until the next text completes the line.
  watch('Resolved 3 packages\nDownloading torch (2.3GiB)\nDownlo')
  watch('ading pillow (6.8MiB)\n Downloaded pillow\n Downloaded torch\nInstalled 2 packages\n')
  // Each call has one argument, so the flattened list has one entry for each call. The `Resolved`
  // and `Installed` lines add none.
  expect(told.mock.calls.flat()).toEqual(['torch (2.3GiB)', 'pillow (6.8MiB)', 'torch (2.3GiB)', undefined])
})
