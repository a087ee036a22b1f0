/*
 * Drives the gallery store on real files: it saves, uploads, damages and deletes records, then
 * checks both what the store answers and what lies in media/records. Each test gets a new store
 * over an empty home, so neither files nor a remembered index carry over. Warnings and stored
 * notices go into one list, which also fixes their order.
 */
import { mkdir } from 'node:fs/promises'
import { beforeEach, expect, test } from 'vitest'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { createMediaItemFiles } from './mediaItemFiles.ts'

const data = useTestUserData()
const events: string[] = []

let files: ReturnType<typeof createMediaItemFiles>

beforeEach(() => {
  // Emptied in place, because the array is shared by all tests of the file.
  events.length = 0
  files = createMediaItemFiles(
    testDeps({
      logger: { warn: (message) => void events.push(message) },
      emitStored: (kind, id) => void events.push(`stored ${kind} ${id}`),
    }),
  )
})

/**
 * Items are compared whole, so a schema that dropped ofALaterVersion would fail the tests.
 */
const image = (id: string, createdAt: number, rest: object = {}) => ({
  id,
  type: 'image',
  state: 'done',
  mode: 'imageGen',
  imageUrl: `zmbx-media://media/${id}.png`,
  createdAt,
  settings: { seed: 1 },
  ofALaterVersion: true,
  ...rest,
})
const shownIds = async () => {
  const answer = await files.bootstrapMediaItems()
  return answer.status === 'ok' ? answer.items.map(({ id }) => id) : answer.status
}

test('finished items come back whole, without the pixels of their settings', async () => {
  const settings = [{ label: 'Mask', current: 'data:image/png;base64,AAAA' }, { label: 'Steps', current: 6 }, 'odd']
  // One isn't done and the other fails the schema, so the save returns before it touches the disk
  // or emits anything.
  await files.saveMediaItems([image('running', 1, { state: 'generating' }), { id: 'no item' }])
  expect({ files: await data.names(), shown: await shownIds() }).toEqual({ files: [], shown: 'empty' })
  await files.saveMediaItems([
    image('b', 20, { dynamicSettings: settings }),
    image('running', 1, { state: 'queued' }),
    image('../x', 3),
  ])
  // b comes twice in one call: the later settings are the ones that come back, and the index lists
  // it once. a goes behind b although it is older, since a save appends and doesn't sort by time.
  await files.saveMediaItems([image('b', 20), image('a', 10), image('b', 20, { dynamicSettings: settings })])
  expect(await files.bootstrapMediaItems()).toEqual({
    status: 'ok',
    items: [image('b', 20, { dynamicSettings: [{ label: 'Mask', current: '' }, settings[1], 'odd'] }), image('a', 10)],
  })
  expect(await data.json('media/records/index.json')).toEqual({ schemaVersion: 1, items: ['b', 'a'] })
  expect(events).toEqual(['skipping unsafe media item id: ../x', 'stored media undefined', 'stored media undefined'])
})

// Before the upload the order is session, stored. Writing old makes the index be rebuilt by
// createdAt: 10, 20, 30. The stored item keeps its seed of 1, as a known id isn't written again.
test('an old gallery joins the stored one in the order of its times', async () => {
  await files.saveMediaItems([image('session', 30), image('stored', 20)])
  const broken = { id: 'broken', type: 'image', state: 'done' }
  const upload = () =>
    files.migrateLegacyMediaItems([
      image('old', 10),
      image('stored', 20, { settings: { seed: 99 } }),
      image('stopped', 5, { state: 'stopped' }),
      broken,
      image('index', 1),
    ])
  const gallery = { status: 'ok', items: [image('old', 10), image('stored', 20), image('session', 30)] }
  expect(await upload()).toEqual(gallery)
  expect(await upload()).toEqual(gallery)
  expect(await data.names('media')).toEqual([
    'records',
    'records-not-uploaded.json',
    'records/index.json',
    'records/old.json',
    'records/session.json',
    'records/stored.json',
  ])
  // The stopped item isn't kept, since it never got its media. An item called index is, because
  // its record would take the index's own file name. The second upload adds no duplicates.
  expect(await data.json('media/records-not-uploaded.json')).toEqual([broken, image('index', 1)])
})

test("a record that can't be used is left out, and an index that can't is put together in time order", async () => {
  await files.saveMediaItems([image('newer', 20), image('older', 10), image('lost', 1)])
  await data.put('media/records/lost.json', { id: 'lost', type: 'image' })
  await data.put('media/records/index.json', '{ not json')
  // Saved as newer, older, lost; the rebuild sorts by time and leaves out lost, which fails the
  // schema.
  expect(await shownIds()).toEqual(['older', 'newer'])
  await data.remove('media/records/older.json')
  // The mended index still names older; an id without a readable record is dropped from the
  // answer.
  expect(await shownIds()).toEqual(['newer'])
})

test('deleting takes all or refuses, and a record that stays keeps its place', async () => {
  await files.saveMediaItems([image('a', 1), image('b', 2), image('c', 3)])
  // All ids are checked before the first removal, so a is still there afterwards.
  await expect(files.deleteMediaItemRecords(['a', '../escape'])).rejects.toThrow('invalid media item id: ../escape')
  expect(await files.deleteMediaItemRecords(['a', 'never-there'])).toEqual({ success: true })
  // A folder in place of the record's file can't be removed as a file, so the delete fails before
  // it changes the index.
  await mkdir(data.path('media/records/held.json/inner'), { recursive: true })
  expect(await files.deleteMediaItemRecords(['held'])).toEqual({ success: false, error: expect.stringMatching(/./) })
  expect(await shownIds()).toEqual(['b', 'c'])
})
