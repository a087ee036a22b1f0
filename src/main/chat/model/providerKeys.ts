/**
 * The API keys of cloud providers: one file each, encrypted with the secret store of the user's system. The window reads
 * them for the fields in which the user edits them; requests get theirs in this process. A key belongs to the server that it
 * was given for: when its provider gets the address of another one, there is no key for that.
 */
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { READING, withPatience } from '../../../common/lib/patience.ts'
import type { Secrets } from '../../../shell/system/secrets.ts'
import { replaceFileSync } from '../../kernel/files/atomicFile.ts'
import { assertSafeFileId, isSafeFileId } from '../../kernel/files/jsonFiles.ts'

export type ProviderKeys = ReturnType<typeof createProviderKeys>

const KeyFileSchema = z.object({ data: z.array(z.int().min(0).max(255)), origin: z.string().optional() })

/** `isVisiting`: this is a Shared Use run whose data isn't kept. */
export function createProviderKeys(
  folder: string,
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>,
  isVisiting: () => boolean,
) {
  /** What a visitor types reaches no file, and is gone with the visitor. */
  const ofVisitor = new Map<string, { key: string; origin?: string }>()

  /** The id comes from the window and names a file. */
  function pathOf(providerId: string): string {
    assertSafeFileId(providerId, 'cloud provider')
    return join(folder, `cloud-provider-${providerId}.json`)
  }

  /**
   * null: there is none, or none that this user on this machine can read, or it belongs to another server than the address's.
   * One that belongs to none yet is that server's from now on.
   */
  async function readCloudProviderKey(providerId: string, baseUrl?: string): Promise<string | null> {
    const asked = originOf(baseUrl)
    const typed = ofVisitor.get(providerId)
    if (typed) {
      typed.origin ??= asked
      return isFor(typed.origin, asked) ? typed.key : null
    }
    try {
      const path = pathOf(providerId)
      const { data, origin } = KeyFileSchema.parse(
        JSON.parse(await withPatience(() => readFile(path, 'utf8'), READING)),
      )
      if (!isFor(origin, asked)) return null
      const key = await secrets.decrypt(Uint8Array.from(data))
      if (asked && !origin) write(path, Buffer.from(data), asked)
      return key
    } catch {
      return null
    }
  }

  /** An empty key removes the stored one. */
  async function saveCloudProviderKey(providerId: string, key: string, baseUrl?: string): Promise<void> {
    const trimmed = key.trim()
    if (!trimmed) return deleteCloudProviderKey(providerId)
    const origin = originOf(baseUrl)
    if (isVisiting()) return void ofVisitor.set(providerId, { key: trimmed, origin })
    const path = pathOf(providerId)
    write(path, Buffer.from(await secrets.encrypt(trimmed)), origin)
  }

  /** Without a key ring, and with the user's consent, this is plain text. */
  function write(path: string, encrypted: Buffer, origin: string | undefined): void {
    replaceFileSync(path, JSON.stringify({ ...encrypted.toJSON(), origin }), 0o600)
  }

  async function deleteCloudProviderKey(providerId: string): Promise<void> {
    if (isVisiting()) return void ofVisitor.delete(providerId)
    if (isSafeFileId(providerId)) await rm(pathOf(providerId), { force: true })
  }

  return {
    readCloudProviderKey,
    saveCloudProviderKey,
    deleteCloudProviderKey,
    forgetVisitor: () => ofVisitor.clear(),
  }
}

function originOf(baseUrl: string | undefined): string | undefined {
  return baseUrl ? (URL.parse(baseUrl)?.origin ?? baseUrl) : undefined
}

function isFor(origin: string | undefined, asked: string | undefined): boolean {
  return origin === undefined || asked === undefined || origin === asked
}
