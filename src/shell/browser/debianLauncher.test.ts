/*
 * Gives the reader of Debian's settings texts held in memory, so no settings folder is read. Each
 * row lays its own files over one shared set, states the free shared memory in bytes, and names
 * the switches to expect, or undefined where a line needs a shell.
 */
import { expect, test } from 'vitest'
import { readSettings } from './debianLauncher.ts'

/**
 * Three entries are passed over by name: if the `.dpkg-old` one were parsed, its command would
 * turn every result into undefined.
 */
const shipped = {
  README: 'Any files placed in this directory will be sourced.',
  apikeys: '# For sync.\n\nexport GOOGLE_API_KEY="abc"\n',
  'default-flags': '# Pings\nexport CHROMIUM_FLAGS="$CHROMIUM_FLAGS --disable-pings"\n',
  'dev-shm': 'shm_avail=$(findmnt -bnr -o avail -T /dev/shm)\n',
  extensions: 'export CHROMIUM_FLAGS="$CHROMIUM_FLAGS --load-extension=`ls`"\n',
  'default-flags.dpkg-old': 'rm -r /',
}

// 8e9 bytes lie above the reader's limit of 4,080,218,931 and 64e6 below it.
test.each([
  ['as Debian ships it', {}, 8e9, ['--disable-pings']],
  ['little shared memory', {}, 64e6, ['--disable-pings', '--disable-dev-shm-usage']],
  [
    "the administrator's own switches",
    { screen: '  export CHROMIUM_FLAGS="$CHROMIUM_FLAGS --force-device-scale-factor=2  --lang=de"' },
    8e9,
    ['--disable-pings', '--force-device-scale-factor=2', '--lang=de'],
  ],
  ['a condition', { screen: 'if test -e /dev/dri; then' }, 8e9, undefined],
  ['a variable', { screen: 'export CHROMIUM_FLAGS="$CHROMIUM_FLAGS --lang=$LANG"' }, 8e9, undefined],
  ['a variable for the browser', { screen: 'export LIBVA_DRIVER_NAME=iHD' }, 8e9, undefined],
])(
  "Debian's settings for its browser are read without a shell where that is enough: %s",
  (_, added, free, expected) => {
    // `screen` is a new key and so comes last, which puts its switches after `--disable-pings`.
    expect(readSettings({ ...shipped, ...added }, free)).toEqual(expected)
  },
)
