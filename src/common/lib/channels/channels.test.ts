/*
 * Holds the shared channel rules to their edges: which ports, typed replies and media references
 * are accepted, when a message gains an answer button, and how a session is named. The functions
 * keep no state, so the cases run over plain lists, and a refused input comes back as null.
 */
import { expect, test } from 'vitest'
import { withAnswerButton } from './answering.ts'
import { notificationSessionLabel } from './sessionLabel.ts'
import { channelMediaKind, channelMediaType, parseConfirmationReply, parseLocalWebPort } from './vocabulary.ts'

test('only a usable port is taken, however the field holds it', () => {
  expect(['8765', ' 1024 ', 65535, '08080'].map(parseLocalWebPort)).toEqual([8765, 1024, 65535, 8080])
  // The first three fail on the bounds, the others on the digits-only pattern, which also keeps
  // `Number` from reading '0x22' as hexadecimal.
  const wrong = ['80', 1023, '65536', '', '  ', undefined, 'abc', '8765abc', '87.65', '-8765', '+8765', '0x22']
  expect(wrong.map(parseLocalWebPort)).toEqual(wrong.map(() => null))
})

test('a typed yes or no stands alone', () => {
  // Skin tones and closing marks are stripped before the lookup, so '👍🏽' is found as '👍' and
  // 'okay!!' as 'okay'.
  const yes = ['Yes', 'y', 'OK', 'okay!!', 'yes.', '👍', '👍🏽', ' go ahead ', 'Ja', 'はい。']
  expect(yes.map(parseConfirmationReply)).toEqual(yes.map(() => true))
  const no = ['no', 'N', 'STOP', "don't", '👎🏿', 'Nein!']
  expect(no.map(parseConfirmationReply)).toEqual(no.map(() => false))
  // A question mark isn't stripped, and the curly apostrophe differs from the straight one in the
  // list.
  expect(['', 'maybe', 'yes?', 'yes, but later', 'don’t'].map(parseConfirmationReply)).toEqual(Array(5).fill(null))
})

// '.png' has its only dot at the start and so counts as having no extension. The dot in
// 'generated/cover.png' keeps it from matching the MIME pattern, so it is judged by its extension.
test.each([
  [
    'photo',
    [
      'COVER.PNG',
      'zmbx-media://outputs/cover.png?v=2',
      'generated/cover.png',
      'image/webp',
      'data:image/png;base64,AA',
    ],
  ],
  ['video', ['C:\\clips\\clip.WebM', 'video/mp4']],
  ['voice', ['/a/speech.ogg', 'audio/x-wav', 'AUDIO/WAV', 'data:audio/wav;base64,AA']],
  ['model3d', ['ship.glb', 'model/gltf-binary']],
  [null, ['spin.gif', 'notes', '.png', 'image/gif', 'application/pdf', 'data:image/gif;base64,AA', 'model/gltf+json']],
])('what channels carry: %s', (kind, references) => {
  expect(references.map(channelMediaKind)).toEqual(references.map(() => kind))
})

test('types come from names alone', () => {
  expect(['a.jpeg', 'a.mp3', 'a.txt', 'image/png'].map(channelMediaType)).toEqual([
    'image/jpeg',
    'audio/mpeg',
    null,
    null,
  ])
})

test('only the page needs a button to answer with', () => {
  const message = { buttons: [[{ text: 'Open', callback_data: 'open' }]] }
  expect(withAnswerButton('local-web', message, 'Answer').buttons).toHaveLength(2)
  // `toBe` because a channel without the button gesture gets the very same object back, not a
  // copy.
  expect(withAnswerButton('telegram', message, 'Answer')).toBe(message)
})

test('a session is called by what it works on', () => {
  const texts = { sessionLabel: '“{title}”', taskLabel: '“{task}” (step {step}/{steps})', untitled: 'An agent run' }
  // With three steps, index 2 is shown as 2/3, while 4 lies past the end and leaves just the
  // task's name.
  const running = (stepIndex: number) => [{ name: 'Scans', activeRun: { sessionId: 's', stepIndex, stepCount: 3 } }]
  expect([
    notificationSessionLabel(texts, 's', 'Title', running(2)),
    notificationSessionLabel(texts, 's', 'Title', running(4)),
    notificationSessionLabel(texts, 'other', 'Title', running(2)),
    notificationSessionLabel(texts, 'other', '', []),
  ]).toEqual(['“Scans” (step 2/3)', '“Scans”', '“Title”', '“An agent run”'])
})
