/*
 * Tests files that go into an agent's workspace and come out of it, on a real temporary folder
 * with links and timestamps. Attachments are copied in under names that are cleaned and unique;
 * generated files are opened, dragged or saved, from the workspace first and from the
 * application's copy after that. The last test is about which files count as generated at all.
 * Each test starts with a new tree, in which `media` and `audio` lie beside the workspace, so a
 * path that leaves it has somewhere to go.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { AgentMediaFileRef } from '../../../common/types/media.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { importAttachment } from './attachments.ts'
import { createGeneratedMedia } from './generatedMedia.ts'
import { createMediaFileActions } from './mediaFileActions.ts'

let folder: string
let workspace: string

beforeEach(() => {
  folder = temporaryFolder()
  workspace = join(folder, 'work')
  for (const name of ['work/generated', 'media', 'audio']) mkdirSync(join(folder, name), { recursive: true })
})

describe('attachments', () => {
  // Only what follows the last slash or backslash counts, on any system. Of ".." nothing is left
  // without its leading dots, so the fallback name is used; "?", the line break and the angle
  // brackets simply drop out.
  test.each([
    ['player.png', 'player.png'],
    ['../../escape.txt', 'escape.txt'],
    ['/etc/passwd', 'passwd'],
    [String.raw`C:\temp\evil.exe`, 'evil.exe'],
    ['..', 'attachment'],
    ['what?\n<now>.txt', 'whatnow.txt'],
  ])('%j is copied as %s', async (name, copied) => {
    expect(await importAttachment(workspace, name, new Uint8Array([1]))).toBe(`attachments/${copied}`)
    expect(readdirSync(join(workspace, 'attachments'))).toEqual([copied])
  })

  test('a second file of a name gets another one, and a folder that leads elsewhere none', async () => {
    const original = join(folder, 'sent.png')
    writeFileSync(original, 'from its path')
    const sources = [new Uint8Array([1]), original, new Uint8Array([3])]
    // All three start at once. Each claims its name before its first `await`, so the numbers
    // follow the order of the sources. Only ".png" counts as the extension, which puts the number
    // after "a.b".
    const names = await Promise.all(sources.map((source) => importAttachment(workspace, 'a.b.png', source)))
    expect(names).toEqual(['attachments/a.b.png', 'attachments/a.b-2.png', 'attachments/a.b-3.png'])
    expect(readFileSync(join(workspace, names[1]), 'utf8')).toBe('from its path')
    // The name is claimed with an empty file before the copying fails, so that file has to be
    // removed again: three remain.
    await expect(importAttachment(workspace, 'gone.png', join(folder, 'gone.png'))).rejects.toThrow('ENOENT')
    expect(readdirSync(join(workspace, 'attachments'))).toHaveLength(3)
    rmSync(join(workspace, 'attachments'), { recursive: true })
    symlinkSync(join(folder, 'media'), join(workspace, 'attachments'))
    await expect(importAttachment(workspace, 'x', new Uint8Array())).rejects.toThrow('outside the workspace')
    expect(readdirSync(join(folder, 'media'))).toEqual([])
  })
})

describe('what a user does with a generated file', () => {
  const window = {} as ShellWindow
  const acts = { open: vi.fn(async () => ''), reveal: vi.fn(), drag: vi.fn(), saveCopy: vi.fn() }

  async function act(ref: Partial<AgentMediaFileRef>, action: 'open' | 'drag' | 'saveAs' = 'open') {
    // Forgets the calls, but not an answer set with `mockResolvedValueOnce`, which the last check
    // of "nothing outside is touched" sets before it calls `act`.
    vi.clearAllMocks()
    const run = createMediaFileActions({
      ...acts,
      sessionWorkspaceDir: async (session) => (session === 's' ? workspace : undefined),
      mediaUrlPath: (url) => join(folder, 'media', url.split('/').at(-1)!),
      audioDir: () => join(folder, 'audio'),
    })
    const answer = await run({ sessionId: 's', appCopy: 'zmbx-media://media/a.png', ...ref }, action, window)
    // Gathers the arguments of all four actions, so a second call or a call of another action
    // would show as a further path.
    const called = Object.values(acts).flatMap((one) => one.mock.calls.flat())
    return answer.success
      ? called.filter((one) => one !== window).map((path) => `/${relative(folder, String(path)).replaceAll(sep, '/')}`)
      : answer.error
  }

  test('it is the one in the workspace, and the copy only once that is gone', async () => {
    for (const file of ['work/generated/a.png', 'media/a.png', 'audio/a.wav']) writeFileSync(join(folder, file), '')
    const workspacePath = 'generated/a.png'
    expect(await act({ workspacePath })).toEqual(['/work/generated/a.png'])
    expect(await act({ workspacePath }, 'drag')).toEqual(['/work/generated/a.png'])
    // An unknown session has no folder, so the copy is used although the file still lies in the
    // workspace.
    expect(await act({ workspacePath, sessionId: 'gone' })).toEqual(['/media/a.png'])
    rmSync(join(workspace, workspacePath))
    expect(await act({ workspacePath })).toEqual(['/media/a.png'])
    expect(await act({ appCopy: join(folder, 'audio/a.wav') }, 'saveAs')).toEqual(['/audio/a.wav'])
  })

  test('nothing outside is touched, and what the system refuses is told', async () => {
    writeFileSync(join(folder, 'secret.txt'), '')
    symlinkSync(join(folder, 'secret.txt'), join(workspace, 'generated/link.png'))
    // The first two leave the workspace by name. The link lies inside by name and is caught only
    // when its real path is compared.
    for (const workspacePath of ['../secret.txt', join(folder, 'secret.txt'), 'generated/link.png']) {
      expect(await act({ workspacePath })).toContain('escapes')
    }
    // No `workspacePath` here, so only the copy is asked for. A path outside the audio folder is
    // treated like a missing file.
    expect(await act({ appCopy: join(folder, 'secret.txt') })).toBe('The file no longer exists.')
    writeFileSync(join(folder, 'media/a.png'), '')
    acts.open.mockResolvedValueOnce('No application for it.')
    expect(await act({})).toBe('No application for it.')
  })
})

test('only files that a tool has reported, or that are older than this run, count as generated', () => {
  const { noteGeneratedMedia, isGeneratedMedia } = createGeneratedMedia()
  noteGeneratedMedia(workspace, ['./generated/a.png'])
  // `createGeneratedMedia` notes the time when it is called. One file is dated a second after now,
  // the other to 1970, so only the second is older than this run.
  for (const [name, seconds] of Object.entries({ 'new.png': Date.now() / 1000 + 1, 'old.png': 1 })) {
    writeFileSync(join(workspace, 'generated', name), '')
    utimesSync(join(workspace, 'generated', name), seconds, seconds)
  }
  // The first was noted as "./generated/a.png" and is found in another spelling, although it was
  // never written to disk. The last lies outside the generated folder and wasn't noted, so its age
  // doesn't matter.
  const asked = [String.raw`generated\a.png`, 'generated/new.png', 'generated/old.png', 'generated/none.png', 'a.png']
  expect(asked.map((path) => isGeneratedMedia(workspace, path))).toEqual([true, false, true, false, false])
})
