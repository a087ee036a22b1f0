/**
 * Skills: instructions that a model opens only when a task needs them. They are written as files and announced in the
 * system prompt by the place where the agent's own `read` finds them.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { Log } from '../../observability/log.ts'

export interface SkillSource {
  /** Also the name of its folder. */
  name: string
  /** One line: what the model sees before it opens the skill. */
  description: string
  /** Markdown. */
  body: string
}

export interface AgentSkill extends Pick<SkillSource, 'name' | 'description'> {
  /** Below the folder of all skills, with "/". */
  relativePath: string
  content: string
}

/** A name comes from a file that a model may have written, and becomes a folder. */
const FOLDER_NAME = /^(?!\.{1,2}$)[\w.-]+$/

export async function writeAgentSkills(
  folder: string,
  sources: SkillSource[],
  warn: Log['warn'],
): Promise<AgentSkill[]> {
  const skills = sources
    .filter(({ name }) => FOLDER_NAME.test(name))
    .map(({ name, description, body }) => ({
      name,
      description,
      relativePath: relativePathOf(name),
      content: `---\nname: ${name}\ndescription: ${description}\n---\n${body}\n`,
    }))
  for (const { name, content } of skills) {
    try {
      await mkdir(join(folder, name), { recursive: true })
      await writeFile(join(folder, name, 'SKILL.md'), content)
    } catch (error) {
      warn(`failed to write skill '${name}': ${extractMessage(error)}`, 'piCustomTools')
    }
  }
  return skills
}

/** `root`: where the agent reads its skills. */
export function skillLocation(name: string, root: string): string {
  return root.startsWith('/') ? `${root}/${relativePathOf(name)}` : join(root, relativePathOf(name))
}

const relativePathOf = (name: string) => `${name}/SKILL.md`

export function buildSkillsPromptSection(skills: AgentSkill[], root: string): string {
  if (skills.length === 0) return ''
  return [
    'The following skills provide specialized instructions for specific tasks.',
    "Use the read tool to load a skill's file when the task matches its description.",
    '',
    '<available_skills>',
    ...skills.flatMap((skill) => [
      '  <skill>',
      `    <name>${skill.name}</name>`,
      `    <description>${skill.description}</description>`,
      `    <location>${skillLocation(skill.name, root)}</location>`,
      '  </skill>',
    ]),
    '</available_skills>',
  ].join('\n')
}
