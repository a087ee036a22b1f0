/*
 * Feeds `lastWords` the error output of failed programs and compares the one line that comes back.
 * The rows walk down its fallbacks: a failure joined with its deepest cause, then the last line
 * that names an error, then the last line of all, then undefined.
 */
import { expect, test } from 'vitest'
import { lastWords } from './lastWords.ts'

// In the disk case three causes follow the failure and the last one wins; its indented second line
// is joined on with a space, and the hint after the blank line stays out. `main.py: error:` keeps
// its start, as only a leading `error: ` is cut.
test.each([
  [
    'a full disk',
    `Resolved 8 packages in 336ms
Downloading numpy (16.1MiB)
  × Failed to download \`pycparser==3.12\`
  ├─▶ Failed to extract archive: pycparser-3.12-py3-none-any.whl
  ├─▶ I/O operation failed during extraction
  ╰─▶ failed to write to file \`/cache/pycparser/c_ast.py\`:
      No space left on device (os error 28)

hint: \`pycparser\` (v3.12) was included because \`small\` (v0) depends on \`cffi\` (v2.1.1)`,
    'Failed to download `pycparser==3.12`: failed to write to file `/cache/pycparser/c_ast.py`: No space left on device (os error 28)',
  ],
  [
    'a lost network',
    `error: Request failed after 3 retries in 7.9s
  Caused by: error sending request for url (https://host/cpython.tar.gz)
  Caused by: failed to lookup address information: Name or service not known`,
    'Request failed after 3 retries in 7.9s: failed to lookup address information: Name or service not known',
  ],
  [
    'a missing driver, with a warning behind it',
    `Traceback (most recent call last):
  File "main.py", line 3, in <module>
RuntimeError: Found no NVIDIA driver on your system.
[W102 03:25:47 AllocatorConfig.cpp:28] Warning: PYTORCH_CUDA_ALLOC_CONF is deprecated`,
    'RuntimeError: Found no NVIDIA driver on your system.',
  ],
  [
    'a wrong flag',
    'usage: main.py [-h]\nmain.py: error: argument --a: not allowed',
    'main.py: error: argument --a: not allowed',
  ],
  ['anything else', 'first\nlast \n', 'last'],
  ['silence', '', undefined],
])('says why it failed: %s', (_, stderr, words) => {
  expect(lastWords({ stderr })).toBe(words)
})
