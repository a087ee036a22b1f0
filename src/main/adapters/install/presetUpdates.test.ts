/*
 * Runs the preset updater with real git against a repository in a temporary folder, so no network
 * is needed. Each test starts with one base and one own folder that hold old presets, and with a
 * repository without commits. It publishes branches there, runs an update, and compares the names
 * in both folders with what they were or should have become.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { createPresetUpdates, type PresetUpdateOptions } from './presetUpdates.ts'

const preset = readFileSync(join(import.meta.dirname, '../../../../modes/base/presets/assistant.json'), 'utf8')
/**
 * A copy of a shipped preset under another name, so that it passes the updater's validation.
 */
const named = (name: string) => JSON.stringify({ ...JSON.parse(preset), name })

let home: string
let repository: string
let base: string
let own: string
beforeEach(() => {
  home = temporaryFolder()
  repository = join(home, 'maker', 'presets')
  base = join(home, 'modes', 'base', 'presets')
  own = join(home, 'modes', 'studio', 'presets')
  mkdirSync(repository, { recursive: true })
  git('init', '--quiet', '--initial-branch', 'main')
  writeTree(base, { 'old.json': named('Old'), 'old.png': 'picture' })
  writeTree(own, { 'mine.json': named('Mode') })
})

function git(...args: string[]) {
  const who = ['-c', 'user.name=a', '-c', 'user.email=a@b']
  execFileSync('git', [...who, ...args], { cwd: repository })
}

function publish(branch: string, files: Record<string, string>) {
  // An orphan branch has no history but keeps the files of the branch before it, so they are
  // removed next; the first time there are none to match.
  git('checkout', '--quiet', '--orphan', branch)
  git('rm', '--quiet', '-r', '-f', '--ignore-unmatch', '.')
  writeTree(repository, { 'README.md': 'All the rest', ...files })
  git('add', '.')
  git('commit', '--quiet', '-m', 'Presets')
}

/**
 * `base` and `own` are read when this is called, so a later change of `own` doesn't reach an
 * update that already runs.
 */
const update = (options: Partial<PresetUpdateOptions> = {}) =>
  createPresetUpdates({
    git: async (args, cwd) => execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe' }),
    repositoryUrl: (name) => join(home, name),
    version: '1.2.0',
    checkoutFolder: join(home, 'presets_dravix'),
    isPackaged: true,
    hasPartnerApplication: async () => false,
    log: { info() {}, warn() {}, error() {} },
    ...options,
  }).updateDravixPresets('maker/presets', 'studio', 'presets', base, own)

const folders = () => ({ base: readdirSync(base).sort(), own: readdirSync(own).sort() })
const before = { base: ['old.json', 'old.png'], own: ['mine.json'] }

test('the presets of the branch take the place of the old ones, which are kept beside them', async () => {
  publish('1.2.0', {
    'modes/base/presets/new.json': named('New'),
    'modes/base/presets/_notes.json': '{}',
    'modes/base/presets/Oskir Sky.json': named('Sky'),
    'modes/essentials/presets/other.json': named('Other'),
  })
  expect(await update()).toEqual({ result: 'success', backupDir: `${base}_bak` })
  // `_notes.json` is parsed but not validated as a preset, so `{}` passes. The Oskir preset goes
  // because the build counts as packaged and the partner's application as absent. The branch has
  // no studio presets, so `mine.json` stays.
  expect(folders()).toEqual({ base: ['_notes.json', 'new.json'], own: ['mine.json'] })
  expect(readdirSync(`${base}_bak`).sort()).toEqual(before.base)
  expect(readdirSync(dirname(base)).sort()).toEqual(['presets', 'presets_bak'])
  expect(existsSync(join(home, 'presets_dravix', 'README.md'))).toBe(false)

  publish('1.3.0', { 'modes/base/presets/newer.json': named('Newer') })
  await update({ version: '1.3.0' })
  expect(folders().base).toEqual(['newer.json'])
})

test('without a branch for this version there is nothing to update', async () => {
  publish('1.1.0', { 'modes/base/presets/new.json': named('New') })
  // The updater asks for `refs/heads/1.2.0`, which a tag of that name doesn't match.
  git('tag', '1.2.0')
  expect(await update()).toEqual({ result: 'noUpdate' })
  expect(folders()).toEqual(before)
})

// In the first case the base preset is valid and only the studio one is broken, yet the base
// folder must stay as it was too.
test.each<[string, Record<string, string>, Partial<PresetUpdateOptions>]>([
  ['a file is cut off', { 'modes/base/presets/a.json': named('A'), 'modes/studio/presets/b.json': '{"name":' }, {}],
  ['a file is no preset', { 'modes/base/presets/a.json': '{"name":"A"}' }, {}],
  ['the repository is gone', {}, { repositoryUrl: () => 'file:///nonesuch' }],
])('nothing changes when %s', async (_case, files, options) => {
  publish('1.2.0', files)
  expect(await update(options)).toEqual({ result: 'error' })
  expect(folders()).toEqual(before)
})

test('an update that breaks off between the two folders puts the first one back', async () => {
  publish('1.2.0', { 'modes/base/presets/new.json': named('New'), 'modes/studio/presets/new.json': named('Own') })
  // Nothing can be renamed to where a file stands.
  const blocked = `${own}_old`
  // The log serves as a hook: this message comes once the base folder is replaced and before the
  // own one is. A file then stands where the parent of `own` was, so the next rename fails and the
  // base folder must come back from its `_old` copy. `own` now points to the copy in `kept`, where
  // `folders()` can still read it.
  const log = {
    info(message: string) {
      if (!message.startsWith(`repopulated preset dir with dravix presets at ${base}`)) return
      cpSync(own, join(home, 'kept'), { recursive: true })
      own = join(home, 'kept')
      rmSync(dirname(blocked), { recursive: true })
      writeFileSync(dirname(blocked), 'in the way')
    },
    warn() {},
    error() {},
  }
  expect(await update({ log })).toEqual({ result: 'error' })
  expect(folders()).toEqual(before)
})
