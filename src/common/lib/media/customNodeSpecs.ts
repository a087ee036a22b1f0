/**
 * Custom nodes as presets name them: "owner/repository", or "owner/repository@ref". The parts end up in a clone address,
 * in git commands and in a folder's name, so each must be a plain name, and a ref may not read as an option.
 */
import type { ComfyUICustomNodeRepoId } from '../../types/media.ts'
import { isRecord } from '../isRecord.ts'

/** Forgives two blanks: one anywhere, one more before the "@". */
export function parseCustomNodeSpec(spec: string): ComfyUICustomNodeRepoId {
  const [repository = '', gitRef, ...rest] = spec.replace(' ', '').split('@')
  const [username = '', repoName, ...more] = repository.replace(' ', '').split('/')
  if (rest.length > 0 || repoName === undefined || more.length > 0) {
    throw new Error(`Could not extract comfyUI node description from ${spec}`)
  }
  const id = { username, repoName, ...(gitRef && { gitRef }) }
  assertSafeCustomNodeRepoId(id)
  return id
}

/** Also for what the window sends, whose ids never went through the parser. */
export function assertSafeCustomNodeRepoId(id: unknown): asserts id is ComfyUICustomNodeRepoId {
  if (!isRecord(id)) throw new Error('Invalid custom node id')
  assertSafeCustomNodeName(id.username, 'username')
  assertSafeCustomNodeName(id.repoName, 'repository name')
  assertSafeGitRef(id.gitRef)
}

export function assertSafeCustomNodeName(value: unknown, label: 'username' | 'repository name'): void {
  if (!isSafeSegment(value)) throw new Error(`Invalid custom node ${label}`)
}

/** An absent or empty ref stands for the default branch. */
export function assertSafeGitRef(ref: unknown): void {
  if (ref === undefined || ref === '') return
  if (!isSafeSegment(ref) || ref.startsWith('-')) throw new Error('Invalid custom node git ref')
}

function isSafeSegment(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.-]+$/.test(value) && value !== '.' && value !== '..'
}
