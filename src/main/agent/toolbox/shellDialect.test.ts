/*
 * Runs commands in the emulated shell over freshly written files and compares what is left on
 * disk, and what is printed, with what a shell would give. The table of cases is read from a JSON
 * file; two further tests cover text in latin1 and two commands at once. A test makes its own
 * folder, and `shellIn` fills it before the first command runs, so what one test deletes is
 * missing in no other.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import * as emulator from 'just-bash'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { CommandResult } from './fileTools.ts'
import { createSandboxFiles } from './sandboxFiles.ts'

const before = {
  'notes.txt': 'apple 3\nbanana 12\n',
  'my notes.txt': 'mine\n',
  'towns.csv': 'id;town\n1;Köln\n',
  'Köln.md': 'town\n',
  'photos/a.jpg': 'a\n',
  '.env': 'PORT=80\n',
}
/**
 * In `leaves`, `null` means that no file of that name may exist afterwards. Files that a case
 * doesn't name are not compared.
 */
type Case = [command: string, leaves: Record<string, string | null>, says?: string]
const cases: Case[] = JSON.parse(readFileSync(join(import.meta.dirname, 'shellDialect.cases.json'), 'utf8'))

function shellIn(workspaceDir: string) {
  for (const [name, text] of Object.entries(before)) {
    mkdirSync(dirname(join(workspaceDir, name)), { recursive: true })
    writeFileSync(join(workspaceDir, name), text)
  }
  utimesSync(join(workspaceDir, 'photos/a.jpg'), new Date(2021, 6), new Date(2021, 6))
  const answer = createSandboxFiles(emulator, { workspaceDir, skills: [], unfinishedNotes: temporaryFolder() })
  return async (command: string): Promise<string> => {
    const ran = answer({ to: 'run', command, timeout: 10 }, new AbortController().signal) as Promise<CommandResult>
    // A command that is refused resolves to the text of its error, so both outcomes can be
    // searched in the same way.
    return ran.then((result) => result.output, String)
  }
}

test.each(cases)(
  'the sandbox leaves what a shell would leave, or says what it lacks: %s',
  async (command, leaves, says) => {
    const workspaceDir = temporaryFolder()

    const output = await shellIn(workspaceDir)(command)

    for (const [name, text] of Object.entries(leaves)) {
      const file = join(workspaceDir, name)
      expect(existsSync(file) ? readFileSync(file, 'utf8') : null, name).toBe(text)
    }
    expect(output).toContain(says ?? '')
  },
)

test('what is added to a table of an older program is written as the rest of it', async () => {
  const workspaceDir = temporaryFolder()
  const run = shellIn(workspaceDir)
  const file = join(workspaceDir, 'old.csv')
  writeFileSync(file, Buffer.from('Müller;Hauptstraße\n', 'latin1'))

  await run("echo 'Jäger;Weg' >> old.csv; echo 'Groß;Gasse' | tee -a old.csv")

  // Read as latin1, an `ä` added in UTF-8 would show up as the two letters `Ã¤`.
  expect(readFileSync(file, 'latin1')).toBe('Müller;Hauptstraße\nJäger;Weg\nGroß;Gasse\n')
})

test('of two commands at once, only the one that lacks something ends early', async () => {
  const workspaceDir = temporaryFolder()
  const run = shellIn(workspaceDir)

  const outputs = await Promise.all([
    run('sort notes.txt > x; sort x > y; zip p.zip photos; rm -r photos'),
    run('for i in 1 2 3 4 5 6 7 8 9; do cat towns.csv; done | wc -l; echo end'),
  ])

  // Nine times the two lines of `towns.csv` make 18. Both commands share one `run`, so an end must
  // hit its own command only.
  expect(outputs).toEqual([expect.stringContaining('zip: command not found'), expect.stringMatching(/18\s+end/)])
  expect(existsSync(join(workspaceDir, 'photos'))).toBe(true)
})
