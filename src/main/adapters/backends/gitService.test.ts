/*
 * Drives GitService through shell scripts named git.exe and a local release server, so the Windows
 * paths run on systems with a POSIX shell. Three of the tests start from windowsWithoutGit, then
 * put files, PATH entries or variables in place before they call the service. What the scripts
 * echo shows which git ran and which settings reached it, and the server's request list shows
 * whether anything was downloaded.
 */
import { createHash } from 'node:crypto'
import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startReleaseServer } from '../../../../tests/fakes/releaseServer.ts'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { portableGit } from '../install/outsideAddresses.ts'
import { GitService } from './gitService.ts'

/** An archive that unpacks itself into the folder of `-o`, as the portable git does, without a question. */
const archive = Buffer.from(`#!/bin/sh
folder=$(echo "$2" | sed -n 's/^-o"\\(.*\\)"$/\\1/p')
[ "$1" = -y ] && mkdir -p "$folder/cmd" || exit 1
printf '#!/bin/sh\\necho "portable $* by $GIT_CONFIG_VALUE_0"\\n' > "$folder/cmd/git.exe"
chmod +x "$folder/cmd/git.exe"
`)
const log = { info() {}, warn() {}, error() {} }

// PATH and GIT_ASKPASS are stubbed for the whole process, so a later test would inherit them.
afterEach(() => void vi.unstubAllEnvs())

async function windowsWithoutGit() {
  const server = await startReleaseServer(archive)
  onTestFinished(server.stop)
  // portableGit is a module-wide object, so its checksum is kept here and put back when the test
  // ends.
  const { sha256 } = portableGit
  onTestFinished(() => void Object.assign(portableGit, { sha256 }))
  // The download is refused unless its digest equals this one.
  portableGit.sha256 = createHash('sha256').update(archive).digest('hex')
  vi.stubEnv('ZMBX_CODE_HOST', server.url)
  // The space in the name exercises the quotes that install puts behind -o.
  const installRoot = join(temporaryFolder(), 'A folder')
  writeTree(installRoot, { 'log/': '' })
  return { server, installRoot, git: new GitService({ installRoot, log, platform: 'win32' }) }
}

// The programs here are shell scripts.
test.skipIf(process.platform === 'win32')(
  'Windows gets a git that unpacks itself, anew if that was broken off',
  async () => {
    const { server, installRoot, git } = await windowsWithoutGit()
    const install = () => git.ensureInstalled().then(() => git.run(['status']))
    expect(await install()).toBe('portable status by schannel\n')
    expect(Object.keys(readTree(installRoot))).toEqual(['log/', 'portable-git/cmd/git.exe'])

    // The state after a broken unpacking: the archive still lies beside a partly written git.exe,
    // and its presence alone makes the portable git count as missing.
    writeTree(installRoot, { 'portable-git.7z.exe': archive.toString(), 'portable-git/cmd/git.exe': 'half of it' })
    // Only a fresh download is made executable by the service, so the archive it reuses must be so
    // already.
    chmodSync(join(installRoot, 'portable-git.7z.exe'), 0o755)
    // Still one request, the one of the first installation: the checksum of the archive on disk
    // matched.
    expect([await install(), server.requests.length]).toEqual(['portable status by schannel\n', 1])
    expect(await git.ensureShell()).toBe(join(installRoot, 'portable-git', 'bin', 'bash.exe'))
  },
)

test.skipIf(process.platform === 'win32')('the git that a user of Windows has will do', async () => {
  const { server, installRoot, git } = await windowsWithoutGit()
  const own = writeTree(temporaryFolder(), {
    'cmd/git.exe': '#!/bin/sh\necho "mine: $GIT_CONFIG_KEY_0"\n',
    'bin/bash.exe': '',
  })
  chmodSync(join(own, 'cmd', 'git.exe'), 0o755)
  // The rest of PATH stays, so the scripts still find the system's programs.
  vi.stubEnv('PATH', `${join(own, 'cmd')}:${process.env.PATH}`)
  await git.ensureInstalled()
  // It knows by itself whom to trust.
  expect(await git.run(['status'])).toBe('mine: core.longpaths\n')
  expect(await git.ensureShell()).toBe(join(own, 'bin', 'bash.exe'))
  // Neither a download nor an unpacking took place.
  expect([server.requests, existsSync(join(installRoot, 'portable-git'))]).toEqual([[], false])
})

test.skipIf(process.platform === 'win32')('a repository that doesn’t exist asks nobody for a password', async () => {
  const server = await startReleaseServer()
  onTestFinished(server.stop)
  // A Basic challenge is what makes git look for credentials, and so for the askpass helper.
  server.answer((_, response) => void response.writeHead(401, { 'www-authenticate': 'Basic realm="Sign in"' }).end())
  const installRoot = writeTree(temporaryFolder(), { ask: '#!/bin/sh\ntouch "$(dirname "$0")/asked"\n' })
  chmodSync(join(installRoot, 'ask'), 0o755)
  vi.stubEnv('GIT_ASKPASS', join(installRoot, 'ask'))
  const git = new GitService({ installRoot, log })
  await expect(git.run(['ls-remote', `${server.url}/owner/mispelt`])).rejects.toThrow('Command failed')
  // The helper would leave this file behind if git had run it.
  expect(existsSync(join(installRoot, 'asked'))).toBe(false)
})

test.skipIf(process.platform === 'win32')(
  'all accounts of Windows can update what one has installed for them',
  async () => {
    const { installRoot, git } = await windowsWithoutGit()
    // Hands everything on to the real git, which reads the settings from its environment.
    const own = writeTree(temporaryFolder(), { 'cmd/git.exe': '#!/bin/sh\nexec git "$@"\n' })
    chmodSync(join(own, 'cmd', 'git.exe'), 0o755)
    vi.stubEnv('PATH', `${join(own, 'cmd')}:${process.env.PATH}`)
    // Git's own test switch: it treats the repository as another account's, which it refuses
    // unless safe.directory allows it.
    vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
    await git.run(['init', '--quiet', installRoot])
    // At the top of a repository the prefix is empty, so only the line break is printed.
    expect(await git.run(['-C', installRoot, 'rev-parse', '--show-prefix'])).toBe('\n')
  },
)
