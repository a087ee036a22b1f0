/*
 * Judges recorded configurations without a registry or real folders. `machine` builds a probe that
 * answers from plain records, while `registry` renders values as the text of a query, so they
 * still pass through the real parser. The probe also notes each path it is asked about, which lets
 * a test prove that a path was never touched. The later tests call the parser, the path and owner
 * checks and the match with the running installation directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  installConfigAppliesTo,
  isTrustedOwnerSid,
  normalizeLocalAbsolutePath,
  parseRegistryValues,
  readInstallConfig,
  type InstallConfigProbe,
} from './installConfig.ts'

const folder = { isDirectory: () => true, isSymbolicLink: () => false }
/**
 * As `lstat` reports it, a link is no directory, even when it leads to one.
 */
const link = { isDirectory: () => false, isSymbolicLink: () => true }
/**
 * The code decides: a missing `resources` passes on ENOENT, while the same error for the shared
 * folder itself is a refusal.
 */
const missing = Object.assign(new Error('missing'), { code: 'ENOENT' })

vi.spyOn(console, 'error').mockImplementation(() => {})
// Clears the calls but keeps the silencing, so that each case counts only its own report.
afterEach(() => vi.clearAllMocks())

function registry(values: Record<string, string>): string {
  // Values are indented and the key's line isn't, which is how the parser tells them apart.
  const lines = Object.entries(values).map(([name, value]) => `    ${name}    REG_SZ    ${value}`)
  return ['', 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Zembrix', ...lines, ''].join('\r\n')
}

/** A machine where everything exists and belongs to Administrators, except what a case says. */
function machine(
  values: Record<string, string>,
  entries: Record<string, typeof folder | 'missing'> = {},
  owner = 'S-1-5-32-544',
) {
  const lookups: string[] = []
  const probe: InstallConfigProbe = {
    registryStdout: () => registry(values),
    // An empty `owner` stands for one that can't be found out.
    ownerSid: (path) => (lookups.push(`owner ${path}`), owner || null),
    lstat: (path) => {
      lookups.push(path)
      // Keys of `entries` must be in normal form, with backslashes, since that is how the paths
      // are asked for.
      const entry = entries[path] ?? folder
      if (entry === 'missing') throw missing
      return entry
    },
  }
  return { probe, lookups }
}

const shared = {
  modelFolderMode: 'shared',
  sharedResourcesDir: 'D:/ZMB data/',
  installDir: 'C:\\Program Files\\Zembrix',
}

test('a shared folder of an administrator is accepted in normal form, also before its resources exist', () => {
  const { probe } = machine(shared, { 'D:\\ZMB data\\resources': 'missing' })
  expect(readInstallConfig(probe)).toEqual({
    modelFolderMode: 'shared',
    sharedResourcesDir: 'D:\\ZMB data',
    installDir: 'C:\\Program Files\\Zembrix',
  })
})

test.each([
  ['its folder is missing', machine(shared, { 'D:\\ZMB data': 'missing' })],
  ['an ancestor is a link', machine(shared, { 'D:\\': link })],
  ['its resources are a link', machine(shared, { 'D:\\ZMB data\\resources': link })],
  ['an ordinary user owns it', machine(shared, {}, 'S-1-5-21-1-2-3-1001')],
  ['its owner is unknown', machine(shared, {}, '')],
  ['the installation lies on a share', machine({ ...shared, installDir: '\\\\server\\zembrix' })],
  ['its mode is unknown', machine({ ...shared, modelFolderMode: 'festival' })],
])('a shared configuration is ignored and the reason reported when %s', (_, { probe }) => {
  expect(readInstallConfig(probe)).toBeNull()
  expect(console.error).toHaveBeenCalledOnce()
})

test('nothing is looked up for a folder on a share, nor for a per-user configuration', () => {
  const share = machine({ modelFolderMode: 'shared', sharedResourcesDir: '//server/data' })
  // The share is refused by its text alone, before any look at the folder or its owner. The
  // per-user mode returns before the shared folder is considered, so that folder is missing from
  // the result too.
  expect([readInstallConfig(share.probe), share.lookups]).toEqual([null, []])
  const perUser = machine({ modelFolderMode: 'per-user', sharedResourcesDir: 'D:\\data' })
  expect([readInstallConfig(perUser.probe), perUser.lookups]).toEqual([{ modelFolderMode: 'per-user' }, []])
})

// `C:data` depends on the drive's current folder and is refused. A path with `..` is refused
// rather than resolved, though it would end at `C:\other`. In the first case blanks, the `.` step
// and the last slash go, while the drive letter keeps its case.
test.each([
  ['  c:/data/./models/ ', 'c:\\data\\models'],
  ['\\\\server\\share', null],
  ['//server/share', null],
  ['\\\\?\\C:\\data', null],
  ['C:data', null],
  ['data', null],
  ['C:\\data\\..\\other', null],
  ['C:\\da\0ta', null],
  ['', null],
])('%j is the local folder %j', (path, expected) => {
  expect(normalizeLocalAbsolutePath(path)).toBe(expected)
})

test('only the system, administrators and services are trusted owners', () => {
  const trusted = [' s-1-5-18 ', 'S-1-5-32-544', 'S-1-5-80-956008885']
  // The service prefix needs something after it and must open the text.
  const others = ['S-1-5-21-1-2-3-1001', 'S-1-5-80-', 'XS-1-5-80-1', '', null]
  expect([...trusted, ...others].filter(isTrustedOwnerSid)).toEqual(trusted)
})

test('reads texts with blanks and numbers from a registry query', () => {
  const stdout = [
    'HKEY_LOCAL_MACHINE\\SOFTWARE\\Zembrix',
    '    mode    REG_SZ    two words ',
    '    on    REG_DWORD    0x1',
    '    seconds    REG_DWORD    0x12c',
    '    raw    REG_BINARY    00',
    '    empty    REG_SZ    ',
  ].join('\r\n')
  // 0x12c is 256 + 32 + 12 = 300. The binary value matches neither pattern and is left out, while
  // an empty text is kept.
  expect(Object.fromEntries(parseRegistryValues(stdout))).toEqual({ mode: 'two words', on: 1, seconds: 300, empty: '' })
})

// A named folder decides by itself, ignoring case and a trailing slash, whatever `writable` says.
// Only without a name does the configuration apply exactly when the folder can't be written.
test.each([
  ['C:\\PROGRAM FILES\\Zembrix\\', true, true],
  ['C:\\Users\\a\\Zembrix', false, false],
  [undefined, false, true],
  [undefined, true, false],
])('a configuration of %s on a folder that is writable: %s applies: %s', (installDir, writable, applies) => {
  const config = { modelFolderMode: 'shared' as const, ...(installDir ? { installDir } : {}) }
  expect(installConfigAppliesTo(config, 'C:\\Program Files\\Zembrix', () => writable)).toBe(applies)
})
