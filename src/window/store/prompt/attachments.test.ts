/*
 * Runs files through picking, dropping and pasting and checks three outcomes: what waits for the
 * send, which documents join the searched ones, and what the user is told. Most tests open a chat
 * window with a stubbed host, which numbers the stored media and gives documents a hash made of
 * their name. Refusals that are shown as toasts gather in a shared list that is emptied before
 * each test, while pictures that fail make the call itself reject. Later tests swap single host
 * answers to bring about slow, failing or crashing reads.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { failure } from '../../../common/lib/codedTexts.ts'
import type { ComfyDynamicInputWithCurrent } from '../../../common/types/media.ts'
import { documentProblems } from '../../../common/types/rag.ts'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import { quietStores, standIn } from '../../testing/standIns.ts'
import { openChatWindow, type ChatWindowOptions } from '../chat/testing.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { usePromptStore } from '../prompt.ts'
import { toast } from '../toast.ts'
import { usePromptAttachments } from './attachments.ts'
import { addDocuments } from './documents.ts'
import { documentType, fileNameOf } from './fileKinds.ts'

/** This test environment can't draw. */
vi.mock(import('../../lib/images/drawing.ts'), async (original) => ({
  ...(await original()),
  asModelPicture: async (file) => {
    // An empty file plays the damaged picture: size 0 is refused with the coded failure, and
    // anything else passes unchanged.
    if (file.size === 0) throw failure('picture/damaged')
    return file
  },
  asReferencePicture: async (file) => file,
}))

/**
 * One byte of content, so that the stubbed drawing doesn't take it for damaged.
 */
const png = (name: string) => new File(['.'], name, { type: 'image/png' })
const wav = new File(['.'], 'voice.wav', { type: 'audio/wav' })
/**
 * Has no media type and an extension in capitals, so only its name can show that it is a document.
 */
const pdf = new File(['.'], 'Lease.PDF')
const zip = new File(['.'], 'all.zip', { type: 'application/zip' })

const SUPPORTED = 'Supported documents: TXT, DOC, DOCX, MD, PDF.'
const NO_VISION = 'The current model does not support image attachments. Select a vision model to attach images.'
const NO_CLIPS = 'Audio attachments need the “Speech To Text” tool. Enable it for this preset to attach a clip.'
const NO_DOCUMENTS = 'Document attachments are not enabled for this preset. Use the "Assistant" preset or similar.'

const errors: string[] = []

beforeEach(() => {
  // Emptied in place, because the array is a constant that the toast stub and the tests share.
  errors.length = 0
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Callers may hide a toast later, so the stub has to return a handle as well.
  vi.spyOn(toast, 'error').mockImplementation((text) => {
    errors.push(text)
    return { hide: () => {} }
  })
})

/**
 * canSee decides whether the only model takes pictures. The other options are spread last, so
 * answers given there replace the whole set of defaults and are not merged with it.
 */
async function open({ canSee = true, ...options }: ChatWindowOptions & { canSee?: boolean } = {}) {
  let saved = 0
  const chatWindow = await openChatWindow({
    models: [{ name: 'own/eyes/eyes.gguf', type: 'llamaCPP', downloaded: true, supportsVision: canSee }],
    answers: {
      // Pictures and clips share one counter, so the number in a stored name tells the order in
      // which they were saved.
      saveImageToMediaInput: () => `input/${++saved}.png`,
      saveAudioToMediaInput: () => `input/${++saved}.wav`,
      addDocumentToRAGList: (document) => ({ ...document, hash: `#${document.filename}` }),
    },
    ...options,
  })
  const attachments = usePromptAttachments()
  const chat = useOpenAiCompatibleChat()
  await flushPromises()
  return {
    ...chatWindow,
    attachments,
    settings: chatWindow.chat,
    // Joins the original name with the last part of the stored address: a.png saved first reads
    // “a.png 1.png”.
    pending: () => chat.fileInput.map(({ filename, url }) => `${filename} ${url.split('/').at(-1)}`),
  }
}

// The unknown kind is told first, then pictures, then clips, in the order in which takeWhatFits
// judges them. Only the document passes, and it gets in although three other files were refused.
test('each kind that a chat can’t take is refused by itself', async () => {
  const { attachments, pending, settings } = await open({ canSee: false })
  expect(attachments.accept).toBe('.txt,.doc,.docx,.md,.pdf')
  await attachments.pick([png('a.png'), wav, pdf, zip])
  expect([errors, pending(), settings.ragList.map(({ filepath, isChecked }) => [filepath, isChecked])]).toEqual([
    [`Left out: all.zip. ${SUPPORTED}`, NO_VISION, NO_CLIPS],
    [],
    [['/home/user/Lease.PDF', true]],
  ])
})

// The table has a type that no list knows, and the folder arrives as an empty file without a type.
// Both end up among the others and are named in one message, while the picture goes on.
test('what a chat doesn’t take is told when it is dropped', async () => {
  const { attachments, pending } = await open()
  const [table, folder] = [new File(['a,b'], 'prices.csv', { type: 'text/csv' }), new File([], 'scans')]
  await attachments.drop([png('a.png'), table, folder])
  expect([errors, pending()]).toEqual([[`Left out: prices.csv, scans. ${SUPPORTED}`], ['a.png 1.png']])
})

// The first choice is saved as 1 and 2, the second as 3, and only the latter is left. “Plain”
// doesn't search documents, so the PDF is refused without keeping the picture out.
test('new pictures take the place of what was attached', async () => {
  const { attachments, pending } = await open({ presets: [chatPreset('Plain')] })
  await attachments.pick([png('a.png'), png('b.png')])
  await attachments.pick([png('c.png'), pdf])
  expect([pending(), errors]).toEqual([['c.png 3.png'], [NO_DOCUMENTS]])
})

// A coded failure adds its own sentence to the message; an ordinary error has nothing for the
// user, so only the name of the file is told.
test.each([
  [failure('file/disk-full'), 'Could not attach a.png. The disk is full.'],
  [new Error('no picture'), 'Could not attach a.png.'],
])('a picture that cannot be kept is told with what the user can mend: %s', async (reason, told) => {
  const { attachments, host } = await open()
  host.answer({ saveImageToMediaInput: () => Promise.reject(reason) })
  await expect(attachments.pick([png('a.png')])).rejects.toMatchObject({ userMessage: told })
})

// The refusal is thrown after the good pictures are attached, so the call rejects and still has an
// effect. b.png gets number 2 because the damaged one never reaches the saving.
test('a picture that can’t be read is told with the reason, and the others are attached', async () => {
  const { attachments, pending } = await open()
  const cut = new File([], 'cut.png', { type: 'image/png' })
  await expect(attachments.pick([png('a.png'), cut, png('b.png')])).rejects.toMatchObject({
    userMessage: 'Could not attach cut.png. The image is damaged, incomplete or too large to be opened.',
  })
  expect(pending()).toEqual(['a.png 1.png', 'b.png 2.png'])
})

// Documents are added in the finally block of attach, so the rejection of the picture comes
// through only after they are in.
test.each(['pick', 'drop'] as const)('a document comes in beside a damaged picture: %s', async (way) => {
  const { attachments, settings } = await open()
  const cut = new File([], 'cut.png', { type: 'image/png' })
  await expect(attachments[way]([cut, pdf])).rejects.toThrow()
  expect(settings.ragList.map(({ filename }) => filename)).toEqual(['Lease.PDF'])
})

test('of two choices of pictures the later one stays, however long the first takes', async () => {
  const { attachments, pending, host } = await open()
  const slow = Promise.withResolvers<string>()
  // Answers are handed out in the order of the calls: the first save hangs on the promise, the
  // second ends at once.
  const answers = [slow.promise, 'input/small.png']
  host.answer({ saveImageToMediaInput: () => answers.shift()! })
  const first = attachments.pick([png('large.png')])
  // Waits until the first save has taken its answer. Otherwise the second choice could get the
  // slow one, and the test would prove nothing.
  await expect.poll(() => answers).toHaveLength(1)
  await attachments.pick([png('small.png')])
  // The older choice ends last, finds that it is no longer the newest, and leaves what is attached
  // alone.
  slow.resolve('input/large.png')
  await first
  expect(pending()).toEqual(['small.png small.png'])
})

test('documents that are dropped together are added together or not at all', async () => {
  const { attachments, settings } = await open()
  // An empty path stands for a file whose place on the disk isn't known. One such file holds back
  // the whole drop, also the readable notes.md.
  vi.spyOn(hostApi, 'getFilePath').mockImplementation(async (file) => (file === pdf ? '' : '/home/user/notes.md'))
  await attachments.drop([pdf, new File(['.'], 'notes.md')])
  expect([settings.ragList, errors]).toEqual([[], [`None of the files was added, because of Lease.PDF. ${SUPPORTED}`]])

  await attachments.drop([new File(['.'], 'notes.md')])
  settings.uncheckAllFiles()
  // The same document again gives the same hash, so the list keeps one entry, and the drop checks
  // it again.
  await attachments.drop([new File(['.'], 'notes.md')])
  expect(settings.ragList).toMatchObject([{ isChecked: true }])
})

test('documents that can’t be read are refused with their reasons, and the others are added', async () => {
  const { settings, host } = await open()
  // “gone” is not among the known problems, so its reason isn't passed on and the user gets the
  // general sentence.
  const problems: Record<string, string> = { ...documentProblems, gone: "isn't there any more" }
  host.answer({
    addDocumentToRAGList: ({ filename, ...document }) => {
      const problem = problems[filename.replace('.pdf', '')]
      if (!problem) return { ...document, filename, hash: filename }
      // Electron wraps an error from the main process in this way, so the reason has to be found
      // inside a longer message.
      throw new Error(`Error invoking remote method 'addDocumentToRAGList': Error: “${filename}” ${problem}.`)
    },
  })
  const names = [...Object.keys(problems).map((problem) => `${problem}.pdf`), 'notes.md', 'all.zip']
  await addDocuments(names.map((name) => `/home/user/${name}`))
  // All refusals come in one toast with a line for each file, in the order given; files of an
  // unsupported kind close it.
  expect([errors.at(-1)?.split('\n'), settings.ragList.map(({ filename }) => filename)]).toEqual([
    [
      '“protected.pdf” is protected with a password. Add a copy without one.',
      '“scanned.pdf” holds no text. Scanned pages need text recognition first.',
      '“empty.pdf” holds no text.',
      '“tooOld.pdf” is older than Word 97. Save it as .docx.',
      '“tooLarge.pdf” is too large to be searched. Split it into several documents.',
      "“damaged.pdf” can't be read. It may be damaged, or another kind of file than its name says.",
      'Could not attach gone.pdf.',
      `Left out: all.zip. ${SUPPORTED}`,
    ],
    ['notes.md'],
  ])
})

// Both messages name eight files and count the rest: 60 − 8 = 52. Unsupported files are listed in
// one sentence, unreadable ones a line each, so the second message is checked by its last two
// lines.
test('of a whole folder that can’t be used the first files are named, and the others counted', async () => {
  const { attachments, host } = await open()
  const scans = Array.from({ length: 60 }, (_, index) => `${index}.pdf`)
  await attachments.pick(scans.map((name) => new File(['.'], name.replace('pdf', 'xlsx'))))
  host.answer({
    addDocumentToRAGList: ({ filename }) => Promise.reject(new Error(`“${filename}” ${documentProblems.empty}`)),
  })
  await addDocuments(scans.map((name) => `/home/user/${name}`))
  expect([errors[0], errors.at(-1)?.split('\n').slice(-2)]).toEqual([
    `Left out: 0.xlsx, 1.xlsx, 2.xlsx, 3.xlsx, 4.xlsx, 5.xlsx, 6.xlsx, 7.xlsx, and 52 more. ${SUPPORTED}`,
    ['“7.pdf” holds no text.', 'and 52 more'],
  ])
})

test('a document that is mostly scanned is added, and what can’t be searched is told', async () => {
  const { host } = await open()
  // The document has 21 pages, but only page 1 brought text, which leaves 20 that can't be
  // searched.
  const page = { pageContent: 'Cover', metadata: { source: '/a', pdf: { totalPages: 21 }, loc: { pageNumber: 1 } } }
  host.answer({ addDocumentToRAGList: (document) => ({ ...document, hash: document.filename, splitDB: [page] }) })
  const warning = vi.spyOn(toast, 'warning')
  await addDocuments(['/home/user/file.pdf'])
  expect(warning.mock.calls).toEqual([["20 of 21 pages of “file.pdf” are scanned and can't be searched."]])
})

// The reader is down for a second after huge.txt, so notes.md gets in only if adding waits and
// tries again. huge.txt brings it down at each attempt and is given up in the end.
test('a document that brings the reader down costs only itself', async () => {
  const { settings, host } = await open()
  // Date.now() is faked along with the timers, so the reader comes back as soon as the waiting has
  // been run through.
  vi.useFakeTimers()
  let readerIsBack = 0
  host.answer({
    addDocumentToRAGList(document) {
      if (document.filename === 'huge.txt') readerIsBack = Date.now() + 1000
      if (Date.now() < readerIsBack) throw new Error('Utility process is not running')
      return { ...document, hash: document.filename }
    },
  })
  const adding = addDocuments(['/home/user/huge.txt', '/home/user/notes.md'])
  // Runs the waits between attempts without real time passing; awaiting the adding first would
  // hang, since nothing would move the clock.
  await vi.runAllTimersAsync()
  await adding
  vi.useRealTimers()
  expect([errors, settings.ragList.map(({ filename }) => filename)]).toEqual([
    ['Could not attach huge.txt.'],
    ['notes.md'],
  ])
})

test('documents are for the conversation in which they were attached', async () => {
  const { attachments, conversations, host } = await open()
  const first = conversations.activeKey
  host.answer({
    addDocumentToRAGList: (document) => {
      // Another conversation is opened while each document is being read. Both files must still be
      // selected in the one where the picking began, so its key is noted beforehand.
      conversations.activeKey = conversations.createConversation()
      return { ...document, hash: document.filename }
    },
  })
  await attachments.pick([new File(['.'], 'one.txt'), new File(['.'], 'two.txt')])
  expect(conversations.conversationRagSelection).toEqual({ [first]: ['one.txt', 'two.txt'] })
})

test('a picture becomes the reference of an image mode, which then edits it, if the preset takes one', async () => {
  // The input isn't marked as optional, and this is what makes the image mode take a reference at
  // all.
  const input = { type: 'image' } as ComfyDynamicInputWithCurrent
  const gallery: string[][] = []
  const imagePanel = {
    ...quietStores().imagePanel,
    comfyInputs: [input],
    addReferenceImage: (...added: string[]) => void gallery.push(added),
  }
  const { attachments } = await open({
    presets: [comfyPreset('Draft Image'), comfyPreset('Edit', { category: 'edit-images' })],
  })
  standIn({ imagePanel })
  const prompt = usePromptStore()
  prompt.setModeOnly('imageGen')
  // paste answers at once, before anything is stored, so the result has to be polled for
  // afterwards.
  expect(attachments.paste([png('a.png'), png('b.png')])).toBe(true)
  await expect.poll(() => gallery).toHaveLength(1)
  const url = 'zmbx-media://media/input/1.png'
  // Only the first of the two pasted pictures is used. It becomes the current value of the input,
  // and the mode goes from imageGen to imageEdit.
  expect([input.current, prompt.currentMode]).toEqual([url, 'imageEdit'])
  expect(gallery).toEqual([[url, 'imageEdit']])

  // Without an image input the mode takes no reference: the drop ends in a message, and the
  // gallery keeps its single entry.
  imagePanel.comfyInputs = []
  await attachments.drop([png('a.png')])
  expect([errors, gallery.length]).toEqual([['This preset does not use images. Choose one that does.'], 1])
})

// Both kinds of slashes separate folders, and only the last dot of the name counts. A dot in a
// folder or at the very start of a name gives no type, nor does an extension that isn't a
// document's.
test.each([
  ['C:\\Users\\me\\Report.DOCX', 'Report.DOCX', 'docx'],
  ['/home/me/To be continued...pdf', 'To be continued...pdf', 'pdf'],
  ['/home/me/a.b/notes', 'notes', undefined],
  ['/home/me/.md', '.md', undefined],
  ['', '', undefined],
  ['photo.png', 'photo.png', undefined],
])('the path %j', (path, name, type) => {
  expect([fileNameOf(path), documentType(path)]).toEqual([name, type])
})
