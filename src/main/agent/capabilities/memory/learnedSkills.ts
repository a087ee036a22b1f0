/** Procedures that an agent has written down for later sessions, one folder each, as all skills are. */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../../kernel/files/atomicFile.ts'
import { isDeviceName } from '../../../kernel/files/windowsNames.ts'
import type { SkillSource } from '../../tools/skills.ts'

/** The skills of the memory folder first, then those of each project. Of two with one name the first counts. */
export function readLearnedSkills(agentDir: string): SkillSource[] {
  // Each folder in here belongs to one project and may hold a "skills" folder; where it has none,
  // foldersIn gives an empty list.
  const projects = join(agentDir, 'projects-memory')
  const roots = [
    join(agentDir, 'memory', 'skills'),
    ...foldersIn(projects).map((name) => join(projects, name, 'skills')),
  ]
  const skills = roots.flatMap((root) =>
    foldersIn(root).flatMap((name) => readSkill(join(root, name, 'SKILL.md')) ?? []),
  )
  // findIndex gives the first place of a name, so a later skill of that name has another index and
  // drops out.
  return skills.filter(({ name }, index) => skills.findIndex((one) => one.name === name) === index)
}

export function writeLearnedSkill(folder: string, { name, description, body }: SkillSource) {
  // "Fix: CSS Grid!" becomes "fix-css-grid-" and then "fix-css-grid". If nothing is left, the
  // error comes before a folder is made.
  const plain = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  if (!plain) throw new Error('A skill needs a name of letters or digits.')
  const slug = isDeviceName(plain) ? `skill-${plain}` : plain
  // readSkill takes a field only up to the end of its line, so a description with line breaks
  // would lose its rest.
  const line = description.replace(/\s+/g, ' ').trim()
  mkdirSync(join(folder, 'skills', slug), { recursive: true })
  replaceFileSync(
    join(folder, 'skills', slug, 'SKILL.md'),
    `---\nname: ${slug}\ndescription: ${line}\n---\n\n${body.trim()}\n`,
  )
  // The name the skill is found under later, which can differ from the one passed in.
  return slug
}

function readSkill(file: string): SkillSource | undefined {
  if (!existsSync(file)) return undefined
  // The front matter ends at the first closing line of dashes; later ones stay in the body.
  // Without a match both parts are empty, no field is found, and the skill is passed over.
  const [, front = '', body = ''] = /^---\r?\n([^]*?)\r?\n---\r?\n([^]*)$/.exec(readFileSync(file, 'utf8')) ?? []
  const field = (name: string) => {
    const value = new RegExp(`^${name}:(.*)$`, 'm').exec(front)?.[1].trim() ?? ''
    return value.replace(/^["']/, '').replace(/["']$/, '')
  }
  const [name, description] = [field('name'), field('description')]
  return name && description ? { name, description, body: body.trim() } : undefined
}

/**
 * A folder that is missing or can't be read counts as empty, as before anything was learned.
 */
function foldersIn(path: string): string[] {
  try {
    return readdirSync(path, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? [entry.name] : []))
  } catch {
    return []
  }
}
