import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { linkSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'

const SIZE = 5_000_000

/** A program of its own, which can be killed: it fills the file with one letter after another. */
function program(file: string, rounds: number): string {
  const module = pathToFileURL(join(import.meta.dirname, 'replaceContent.ts')).href
  return `
    const { replaceContent } = await import(${JSON.stringify(module)})
    for (let round = 0; round < ${rounds}; round += 1) {
      console.log('next')
      await replaceContent(${JSON.stringify(file)}, Buffer.alloc(${SIZE}, 'bc'[round % 2]), { keepShared: true })
    }`
}

test('whoever is killed while he changes a file leaves it whole', async () => {
  const file = join(temporaryFolder(), 'large.txt')
  writeFileSync(file, Buffer.alloc(SIZE, 'a'))
  for (let kill = 0; kill < 10; kill += 1) {
    const writer = spawn(process.execPath, ['--input-type=module', '-e', program(file, 1000)])
    for (let round = 0; round < 2 + kill; round += 1) await once(writer.stdout, 'data')
    writer.kill('SIGKILL')
    await once(writer, 'exit')
    const content = readFileSync(file)
    expect(content.equals(Buffer.alloc(SIZE, content[0]))).toBe(true)
  }
})

test.runIf(process.platform === 'linux').each([
  ['a file', false],
  ['a file that has two names', true],
])('%s stays as it was when there is no room for what is new', (_, isShared) => {
  const folder = temporaryFolder()
  const file = join(folder, 'a.txt')
  writeFileSync(file, 'a'.repeat(3000))
  if (isShared) linkSync(file, join(folder, 'b.txt'))
  // As on a full disk, a part of it can still be written.
  const limited = `trap '' XFSZ; ulimit -f 100; exec "$0" --input-type=module -e "$1"`
  const { stderr } = spawnSync('bash', ['-c', limited, process.execPath, program(file, 1)], { encoding: 'utf8' })
  expect(stderr).toContain('EFBIG')
  expect(readFileSync(file, 'utf8')).toBe('a'.repeat(3000))
  expect(readdirSync(folder)).toEqual(isShared ? ['a.txt', 'b.txt'] : ['a.txt'])
})
