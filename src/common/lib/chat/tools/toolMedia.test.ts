/*
 * Feeds parts of a transcript to the extraction and compares the list of media, which is empty for
 * running, failed, unrelated or missing parts. The parts are loose objects, because the function
 * takes unknown input and must not throw on it.
 */
import { expect, test } from 'vitest'
import { extractToolMedia } from './toolMedia.ts'

const done = (type: string, output: unknown) => ({ type, state: 'output-available', output })

// In the first row the video also has an `imageUrl`, but only the field that belongs to its type
// is read, so `b.mp4` comes out and `b.png` doesn't. The blank address and the `null` entry vanish
// without disturbing the order of the others.
test.each([
  [
    'a media run, without entries that have no medium',
    done('tool-media', {
      images: [
        { type: 'image', imageUrl: 'a.png' },
        { type: 'image', imageUrl: ' ' },
        { type: 'video', videoUrl: 'b.mp4', imageUrl: 'b.png' },
        { type: 'model3d', model3dUrl: 'c.glb' },
        null,
      ],
    }),
    [
      { kind: 'image', url: 'a.png' },
      { kind: 'video', url: 'b.mp4' },
      { kind: 'model3d', url: 'c.glb' },
    ],
  ],
  ['a screenshot', done('tool-captureScreenshot', { ok: true, dataUri: 'data:x' }), [{ kind: 'image', url: 'data:x' }]],
  ['a failed screenshot', done('tool-screenshotWebPage', { ok: false, dataUri: 'data:x' }), []],
  [
    'marked objects',
    done('tool-visualizeObjectDetections', { annotatedImageUrl: 'd.png' }),
    [{ kind: 'image', url: 'd.png' }],
  ],
  [
    'a speech clip',
    done('tool-synthesizeTextToSpeech', { ok: true, savedFilePath: '/a.wav' }),
    [{ kind: 'audio', url: '/a.wav' }],
  ],
  ['a call that still runs', { type: 'tool-comfyUI', state: 'input-available', output: { images: [{}] } }, []],
  ['any other part', done('tool-browseWeb', { dataUri: 'data:x' }), []],
  ['no part at all', undefined, []],
])('the media of %s', (_, part, media) => {
  expect(extractToolMedia(part)).toEqual(media)
})
