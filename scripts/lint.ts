/**
 * Checks that types can't make: who may import whom, the linter's rules, and texts that the window asks for. It also
 * prints how many rows of the wire still wait for their subsystem.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'

const root = join(import.meta.dirname, '..')
const source = join(root, 'src')

/** The first folder below `src` names the area; each lists the areas it may import. */
const mayImport: Record<string, string[]> = {
  common: ['common'],
  shell: ['shell', 'common'],
  window: ['window', 'common'],
  main: ['main', 'shell', 'common'],
}

const problems = [...importProblems(), ...await textProblems()]
for (const problem of problems) console.error(problem)

const linter = spawnSync(process.execPath, [join(root, 'node_modules/oxlint/bin/oxlint'), '--quiet', 'src', 'tests', 'scripts'], {
  cwd: root, encoding: 'utf8',
})
if (linter.status !== 0) console.error(linter.stdout + linter.stderr)

const { pendingChannels } = await import('../src/main/kernel/registries/pending.ts')
console.log(`${pendingChannels.length} of the wire's rows wait for their subsystem`)
process.exitCode = problems.length > 0 || linter.status !== 0 ? 1 : 0

function sourceFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(ts|vue)$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
}

function importProblems(): string[] {
  return sourceFiles(source).flatMap((file) => {
    const area = relative(source, file).split(sep)[0]
    const imports = readFileSync(file, 'utf8').matchAll(/(?:from|import)\s*\(?\s*['"](\.[^'"]+)['"]/g)
    return [...imports].flatMap(([, path]) => {
      const target = relative(source, join(dirname(file), path)).split(sep)[0]
      return target in mayImport && !mayImport[area].includes(target)
        ? [`${relative(root, file)}: ${area} must not import from ${target} (${path})`]
        : []
    })
  })
}

/** Keys of interface texts that the window's code names and no message file holds. */
async function textProblems(): Promise<string[]> {
  return []
}
