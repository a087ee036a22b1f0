/*
 * Runs the library and the arcade on real files and checks what they return as well as what they
 * leave on the disk. Each test gets its own root, which doesn't exist until something writes to
 * it. The arcade's tests put sample games beside that root, then read the list of games back out
 * of the finished page. Links in the tree show that neither listing nor copying follows them to
 * other places.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { createArcade, type Arcade } from './arcade.ts'
import { createGame, listGames, provisionalName, setGameIcon, slugify, updateGame } from './library.ts'
import { SCAFFOLD_ANCHORS } from './scaffold.ts'

let root: string
const text = (...path: string[]) => readFileSync(join(root, ...path), 'utf8')
/**
 * The last part is the file, so the joined `..` is its folder. Leading `..` parts write beside the
 * root, where the samples are.
 */
const put = (content: string, ...path: string[]) => {
  mkdirSync(join(root, ...path, '..'), { recursive: true })
  writeFileSync(join(root, ...path), content)
}

beforeEach(() => {
  // Only named, not made: the last test relies on a refused call leaving no root behind.
  root = join(temporaryFolder(), 'games')
})

// In the second row "-dodge" would make 41 characters, one more than allowed, so the cut comes
// before it. The loop never cuts the first word, so a single long one is shortened by the final
// slice.
test.each([
  ['  A one-button, endless RUNNER!  ', 'a-one-button-endless-runner'],
  ['a one-button endless runner where I dodge asteroids', 'a-one-button-endless-runner-where-i'],
  ['a'.repeat(120), 'a'.repeat(40)],
  ['🎮🎮', 'game'],
  ['Con', 'game-con'],
])('a folder is named after the request: %s', (name, folder) => expect(slugify(name)).toBe(folder))

test('a title is short, and says when words are missing', () => {
  expect(['  \n', '  space  dodger ', 'one two three four five six seven'].map(provisionalName)).toEqual([
    'New game',
    'space dodger',
    'one two three four five six…',
  ])
})

test('a new game runs at once, and a second one of its name takes nothing from it', () => {
  // The blank backend must vanish from the card, and the prompt must lose its outer spaces.
  const first = createGame(root, { name: 'Space Dodger', backend: ' ', initialPrompt: ' dodge! ' })
  const second = createGame(root, { name: 'Space Dodger', scaffold: false })
  expect(first).toMatchObject({
    id: 'space-dodger',
    published: false,
    entryPath: join(root, 'space-dodger/index.html'),
  })
  expect(JSON.parse(text('space-dodger', 'game.json'))).toEqual({
    id: 'space-dodger',
    name: 'Space Dodger',
    description: '',
    entry: 'index.html',
    published: false,
    createdAt: first.createdAt,
    updatedAt: first.createdAt,
    initialPrompt: 'dodge!',
  })
  // The folder is taken, so two random bytes are appended as four hex digits.
  expect(second.id).toMatch(/^space-dodger-[0-9a-f]{4}$/)
  expect(readdirSync(second.dir)).toEqual(['game.json'])
  const script = text('space-dodger', 'game.js')
  // Splitting gives two pieces only if an anchor occurs exactly once in the script.
  expect(SCAFFOLD_ANCHORS.map((anchor) => script.split(anchor).length)).toEqual(SCAFFOLD_ANCHORS.map(() => 2))
})

test('what is no game reads as none, and a card needs little more than a name', () => {
  // Each entry fails for its own reason: no JSON, an icon of the wrong type, a file instead of a
  // folder, and a link. Only "small" counts, its unknown key ignored.
  put('{ not json', 'broken', 'game.json')
  put('{"id":"x","name":"X","icon":7}', 'odd', 'game.json')
  put('{"id":"x","name":"X","more":1}', 'small', 'game.json')
  put('{}', 'library.json')
  symlinkSync(join(root, 'small'), join(root, 'linked'))
  expect(listGames(root).map(({ dir }) => dir)).toEqual([join(root, 'small')])
  expect(listGames(join(root, 'nowhere'))).toEqual([])
  expect(() => updateGame(join(root, 'broken'), {})).toThrow(`Not a game folder: ${join(root, 'broken')}`)
})

test('the game worked on last comes first', () => {
  // Only the date is faked. "one" is older but was changed at 3000, after "two" at 2000, so it
  // leads.
  vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
  const { dir } = createGame(root, { name: 'one' })
  vi.setSystemTime(2000)
  createGame(root, { name: 'two' })
  vi.setSystemTime(3000)
  updateGame(dir, { description: 'Better.' })
  vi.useRealTimers()
  expect(listGames(root).map(({ name, createdAt }) => [name, createdAt])).toEqual([
    ['one', 1000],
    ['two', 2000],
  ])
})

test('a cover is a copy of a picture in the folder, and never one from elsewhere', () => {
  const { dir } = createGame(root, { name: 'Game' })
  put('picture', 'game', 'generated', 'cover art.PNG')
  put('secret', 'secret.png')
  symlinkSync(join(root, 'secret.png'), join(dir, 'link.png'))
  // The target itself is a link to the outside. Copying without removing it first would overwrite
  // `secret.png`.
  symlinkSync(join(root, 'secret.png'), join(dir, 'icon.png'))
  expect(setGameIcon(dir, 'generated/cover art.PNG')).toMatchObject({
    icon: 'icon.png',
    iconUrl: 'zmbx-media://games/game/icon.png',
  })
  expect([text('game', 'icon.png'), text('secret.png')]).toEqual(['picture', 'secret'])
  // The first path fails by its name, the second only once its link is resolved.
  for (const path of ['../secret.png', 'link.png']) {
    expect(() => setGameIcon(dir, path)).toThrow(`Icon must be a file inside the game folder, got '${path}'.`)
  }
  expect(() => setGameIcon(dir, 'none.png')).toThrow('Icon file does not exist: none.png')
})

describe('the arcade', () => {
  let arcade: Arcade
  let samples: string

  beforeEach(() => {
    samples = join(root, '..', 'samples')
    arcade = createArcade({ root: () => root, samplesFolder: () => samples })
  })
  const ship = (...slugs: string[]) => {
    for (const slug of slugs) {
      const card = { id: slug, name: slug, icon: 'icon.png', published: true, backend: 'cloud' }
      put(JSON.stringify(card), '..', 'samples', slug, 'game.json')
      put('picture', '..', 'samples', slug, 'icon.png')
    }
    // The first name would lead out of the samples' folder and must be dropped. The others aren't
    // sorted by name, so their order on the page shows that the index was followed.
    put(JSON.stringify({ games: ['../../etc', ...slugs] }), '..', 'samples', 'samples.json')
  }
  // The match ends at the first closing tag, so a prompt with an unescaped one would break the
  // JSON here.
  const shown = (): { id: string; entry: string }[] =>
    JSON.parse(/id="library">(.*?)<\/script>/s.exec(text('index.html'))?.[1] ?? '')
  const ids = () => shown().map(({ id }) => id)

  test('lists what was published, with the words as data', () => {
    const { dir } = createGame(root, { name: 'draft', initialPrompt: '</script><img src=x>' })
    createGame(root, { name: 'other' })
    // A blank name keeps the title the game had.
    const game = arcade.publishGame(dir, { name: ' ', description: 'Dodge <b>rocks</b>.' })
    expect(game).toMatchObject({ name: 'draft', description: 'Dodge <b>rocks</b>.', published: true })
    expect(shown()).toEqual([
      {
        id: 'draft',
        name: 'draft',
        description: 'Dodge <b>rocks</b>.',
        entry: 'draft/index.html',
        createdAt: game.createdAt,
        updatedAt: game.updatedAt,
        initialPrompt: '</script><img src=x>',
      },
    ])
    expect(text('index.html')).not.toMatch(/<img|Oskir|fetch\(/)
    expect(JSON.parse(text('library.json'))).toMatchObject({ vendor: null, games: shown() })
  })

  test('has samples behind the games only on the machines of one maker', () => {
    ship('pong', 'neon-drift')
    arcade.publishGame(createGame(root, { name: 'Mine' }).dir, {}, 'dell')
    expect([ids(), existsSync(join(root, '_arcade-samples')), arcade.arcadeCatalog('dell').length]).toEqual([
      ['mine'],
      false,
      1,
    ])
    // The capital letter shows that case doesn't count.
    arcade.writeArcade('Oskir')
    expect(shown().map(({ entry }) => entry)).toEqual([
      'mine/index.html',
      '_arcade-samples/pong/index.html',
      '_arcade-samples/neon-drift/index.html',
    ])
    expect(text('index.html')).toContain('<title>My Oskir Arcade</title>')
    // Samples lie below the root, but their parent folder has no card, so they don't count as the
    // user's games.
    expect([listGames(root).length, JSON.parse(text('library.json')).games.length]).toEqual([1, 1])
  })

  test('keeps off the page what the user took off, also when a sample is refreshed', () => {
    ship('pong', 'neon-drift')
    const { id } = createGame(root, { name: 'Mine' })
    arcade.setArcadeShown({ kind: 'user', id, shown: true }, 'oskir')
    arcade.setArcadeShown({ kind: 'sample', id: 'pong', shown: false }, 'oskir')
    // The hidden sample is still copied anew. It stays off the page because the choice is kept in
    // a file of its own in the root.
    put('new', '..', 'samples', 'pong', 'index.html')
    arcade.writeArcade('oskir')
    expect([ids(), text('_arcade-samples', 'pong', 'index.html')]).toEqual([['mine', 'neon-drift'], 'new'])
    expect(arcade.arcadeCatalog('oskir').map((row) => [row.kind, row.id, row.shown, row.iconUrl])).toEqual([
      ['user', 'mine', true, undefined],
      ['sample', 'pong', false, 'zmbx-media://games/_arcade-samples/pong/icon.png'],
      ['sample', 'neon-drift', true, 'zmbx-media://games/_arcade-samples/neon-drift/icon.png'],
    ])
    // An unreadable list counts as empty, so the hidden sample comes back instead of the page
    // failing.
    put('not json', 'arcade-hidden.json')
    arcade.writeArcade('oskir')
    expect(ids()).toEqual(['mine', 'pong', 'neon-drift'])
  })

  test.each([
    ['user', '../elsewhere', 'Not a game in the library'],
    ['user', '', 'Not a game in the library'],
    ['user', 'no-game', 'Not a game folder'],
    ['sample', '../..', 'Not a sample game'],
  ] as const)('refuses the %s id "%s" and writes nothing', (kind, id, reason) => {
    // "no-game" is a proper place in the library but has no card, so it is the update that throws,
    // before any page is written.
    expect(() => arcade.setArcadeShown({ kind, id, shown: true })).toThrow(reason)
    expect(existsSync(root)).toBe(false)
  })
})
