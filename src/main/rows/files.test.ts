/*
 * Runs the file handlers on real temporary folders and compares the tree left on disk with the
 * answers given. `registry` lays out the starting files and builds handlers whose media and audio
 * folders lie side by side below one root, so files next to them can serve as forbidden targets.
 * It also collects the paths that were revealed or noted, for the tests to compare at the end.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { RequestContext, ShellWindow } from '../../shell/types.ts'
import { buildFilesRegistry } from './files.ts'

/**
 * The handlers called in these tests don't read the context; it is there to satisfy their
 * signature.
 */
const context: RequestContext = { sender: { destroyed: false } as ShellWindow }
const base64 = (text: string) => Buffer.from(text).toString('base64')

function registry(files: Record<string, string> = {}) {
  // Keys are paths below the root, so 'media/a.png' lands in the media folder and 'secret.png'
  // outside both folders.
  const root = writeTree(temporaryFolder(), files)
  const [media, audio] = [join(root, 'media'), join(root, 'audio')]
  const revealed: string[] = []
  const noted: string[] = []
  const handlers = buildFilesRegistry({
    revealFileInFolder: (path) => revealed.push(path),
    getMediaDir: () => media,
    getAudioDir: () => audio,
    log: { error: () => {} },
    noteVisitorFile: async (path) => void noted.push(path),
    saveGeneratedAudioFile: async (_data, name) => join(audio, name),
    getLocalPathFromZmbxMediaUrl: (url) =>
      String(url).startsWith('zmbx-media://') ? join(media, String(url).slice(13)) : undefined,
  })
  return { root, handlers, revealed, noted }
}

const uuid = '[0-9a-f-]{36}'

// The third case has its type partly in capitals, which must find the same ending as
// `audio/x-wav`.
test.each([
  ['saveImageToMediaInput', `data:image/jpeg;base64,${base64('x')}`, 'jpg'],
  ['saveImageToMediaInput', `data:image/webp;base64,${base64('x')}`, 'webp'],
  ['saveAudioToMediaInput', `data:audio/X-WAV;base64,${base64('x')}`, 'wav'],
] as const)('%s of %s stores a .%s under a name of its own', async (channel, uri, ending) => {
  const { root, handlers } = registry()
  const path = await handlers[channel](context, uri)
  expect(path).toMatch(new RegExp(`^input/${uuid}\\.${ending}$`))
  expect(readTree(root)).toEqual({ [`media/${path}`]: 'x' })
})

test('a recording is copied from where it lies, and one that is gone leaves nothing', async () => {
  const { root, handlers } = registry({ 'talk.wav': 'x' })
  const path = await handlers.copyAudioToMediaInput(context, join(root, 'talk.wav'), 'audio/x-wav')
  expect(path).toMatch(new RegExp(`^input/${uuid}\\.wav$`))
  // The type is fine here, so the refusal comes from the copying itself, after the target folder
  // has been made. The tree below must show no trace of the second name.
  await expect(handlers.copyAudioToMediaInput(context, join(root, 'gone.wav'), 'audio/wav')).rejects.toThrow()
  expect(readTree(root)).toEqual({ 'talk.wav': 'x', [`media/${path}`]: 'x' })
})

test('a folder that is out of reach is told as what the user can mend', async () => {
  // With a plain file called `media`, no `input` folder can be made below it, so the write fails
  // on any platform.
  const { handlers } = registry({ media: 'a file in the place of the folder' })
  const saving = handlers.saveImageToMediaInput(context, `data:image/jpeg;base64,${base64('x')}`)
  await expect(saving).rejects.toThrow('If it lies on another drive, connect that drive.')
})

// Each handler refuses in two ways: the address has the wrong form, or its type is not taken. The
// `;codecs=opus` parameter breaks the expected form, so that case gets the complaint about the
// form and not about the type. AIFF is named in the spelling it came in, although the lookup uses
// small letters.
test.each([
  ['saveImageToMediaInput', 'https://example.org/a.png', 'expected a data URI (data:image/...)'],
  ['saveImageToMediaInput', 'data:image/gif;base64,eA==', 'unsupported image type or malformed data URI'],
  [
    'saveAudioToMediaInput',
    'data:audio/webm;codecs=opus;base64,eA==',
    'expected a data URI (data:audio/...;base64,...)',
  ],
  ['saveAudioToMediaInput', 'data:audio/AIFF;base64,eA==', 'unsupported audio type audio/AIFF'],
] as const)('%s refuses %s', async (channel, uri, complaint) => {
  const { handlers } = registry()
  // The URI is read before there is a promise, so the handler throws at once. The async wrapper
  // turns that into a rejection, which `rejects` needs.
  await expect((async () => handlers[channel](context, uri))()).rejects.toThrow(`${channel}: ${complaint}`)
})

test('speech clips are read, shown and deleted in their folder and nowhere else', async () => {
  // `audio-old` begins with the name of the audio folder, so a check that merely compared the
  // beginnings of the paths would let it in.
  const { root, handlers, revealed } = registry({ 'audio/a.MP3': 'x', 'audio/b.wav': 'y', 'audio-old/c.wav': 'z' })
  const outside = { success: false, error: 'path outside audio directory' }
  // The calls run one after another on the same tree. Reading a clip that is gone fails, but
  // deleting one succeeds, since the wanted state is already there. A full path is accepted as
  // long as it lies in the folder.
  expect([
    await handlers.readLocalAudioAsDataUri(context, 'a.MP3'),
    await handlers.readLocalAudioAsDataUri(context, 'gone.wav'),
    await handlers.showGeneratedAudioInFolder(context, 'a.MP3'),
    await handlers.deleteGeneratedAudio(context, join(root, 'audio/b.wav')),
    await handlers.deleteGeneratedAudio(context, 'gone.wav'),
    await handlers.deleteGeneratedAudio(context, '../audio-old/c.wav'),
    await handlers.readLocalAudioAsDataUri(context, join(root, 'audio-old/c.wav')),
    await handlers.showGeneratedAudioInFolder(context, '../audio-old/c.wav'),
    await handlers.deleteGeneratedAudio(context, ' '),
  ]).toEqual([
    { success: true, dataUri: `data:audio/mpeg;base64,${base64('x')}` },
    expect.objectContaining({ success: false, coded: { code: 'file/gone' } }),
    { success: true },
    { success: true },
    { success: true },
    outside,
    outside,
    outside,
    { success: false, error: 'invalid path' },
  ])
  // Just `b.wav` is gone, the neighbour folder is untouched, and the one clip shown was revealed
  // by its full path.
  expect([Object.keys(readTree(root)), revealed]).toEqual([
    ['audio/a.MP3', 'audio-old/c.wav'],
    [join(root, 'audio/a.MP3')],
  ])
})

test('a document from a channel keeps only its own name', async () => {
  const { root, handlers } = registry()
  // The folders are cut off and the space becomes an underscore, while the capitals of the ending
  // stay: `../../my notes.PDF` is kept as `my_notes.PDF`.
  const answer = await handlers.saveHomeAgentDocument(context, '../../my notes.PDF', base64('x'))
  const [path] = Object.keys(readTree(root))
  expect(path).toMatch(new RegExp(`^media/rag-documents/${uuid}-my_notes\\.PDF$`))
  expect(answer).toEqual({ success: true, filepath: join(root, path!) })
  // A name without a dot has an empty type, hence the bare `.` in its message. Empty contents are
  // no reason for refusal, so these two fail by their type alone.
  const refused = await Promise.all(
    ['report.ods', 'README'].map((name) => handlers.saveHomeAgentDocument(context, name, '')),
  )
  expect(refused).toEqual(
    ['.ods', '.'].map((type) => ({ success: false, error: `unsupported document type (${type})` })),
  )
})

test('a media address is read, or its refusal told', async () => {
  const { handlers } = registry({ 'media/a.png': 'x' })
  const read = (url: string) => handlers.readZmbxMediaAsBase64(context, url)
  // The second address is well formed but has no file, and its message gives the bare name without
  // the folder. The third is turned down by the address lookup, before the disk is asked.
  expect([
    await read('zmbx-media://a.png'),
    await read('zmbx-media://b.png'),
    await read('file:///etc/passwd'),
  ]).toEqual([
    { success: true, data: base64('x') },
    { success: false, error: 'file not found (b.png)' },
    { success: false, error: 'invalid or unsafe zmbx-media URL' },
  ])
})

test('a small picture lies below its original’s name, and none is made for what isn’t there', async () => {
  const { root, handlers, noted } = registry({ 'media/input/a.png': 'x', 'secret.png': 'y' })
  const small = `data:image/webp;base64,${base64('small')}`
  const save = (path: string) => handlers.saveSmallPicture(context, `zmbx-media://${path}`, small)
  // `secret.png` does exist beside the media folder, so its refusal shows that the place is
  // checked and not just the presence of a file.
  expect([await save('input/a.png'), await save('gone.png'), await save('../secret.png')]).toEqual([
    { success: true },
    { success: false, error: 'no such media file' },
    { success: false, error: 'no such media file' },
  ])
  // The original is still in the tree, so this compares just the new file.
  expect(readTree(root)).toMatchObject({ 'media/small/input/a.png.webp': 'small' })
  // It goes with the visitor of a station, as its original does.
  expect(noted).toEqual([join(root, 'media/small/input/a.png.webp')])
})
