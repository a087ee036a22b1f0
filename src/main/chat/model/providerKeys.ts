/**
 * The API keys of cloud providers: one file each, encrypted with the secret store of the user's system. The window reads
 * them for the fields in which the user edits them; requests get theirs in this process.
 */
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { Secrets } from '../../../shell/system/secrets.ts'
import { replaceFileSync } from '../../kernel/files/atomicFile.ts'
import { assertSafeFileId, isSafeFileId } from '../../kernel/files/jsonFiles.ts'

export type ProviderKeys = ReturnType<typeof createProviderKeys>

const KeyFileSchema = z.object({ data: z.array(z.int().min(0).max(255)) })

/** `isVisiting`: this is a Shared Use run whose data isn't kept. */
export function createProviderKeys(
  folder: string,
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>,
  isVisiting: () => boolean,
) {
  /** What a visitor types reaches no file, and is gone with the visitor. */
  const ofVisitor = new Map<string, string>()

  /** The id comes from the window and names a file. */
  function pathOf(providerId: string): string {
    assertSafeFileId(providerId, 'cloud provider')
    return join(folder, `cloud-provider-${providerId}.json`)
  }

  /** null: there is none, or none that this user on this machine can read. */
  async function readCloudProviderKey(providerId: string): Promise<string | null> {
    const typed = ofVisitor.get(providerId)
    if (typed !== undefined) return typed
    try {
      const { data } = KeyFileSchema.parse(JSON.parse(await readFile(pathOf(providerId), 'utf8')))
      return await secrets.decrypt(Uint8Array.from(data))
    } catch {
      return null
    }
  }

  /** An empty key removes the stored one. */
  async function saveCloudProviderKey(providerId: string, key: string): Promise<void> {
    const trimmed = key.trim()
    if (!trimmed) return deleteCloudProviderKey(providerId)
    if (isVisiting()) return void ofVisitor.set(providerId, trimmed)
    const path = pathOf(providerId)
    const stored = JSON.stringify(Buffer.from(await secrets.encrypt(trimmed)))
    // Without a key ring, and with the user's consent, this is plain text.
    replaceFileSync(path, stored, 0o600)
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
