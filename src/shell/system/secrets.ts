/**
 * Encrypts texts so that only this user can read them. One key is kept where the system keeps secrets, and everything
 * is encrypted with it here: a stored text costs no program, and no secret but that key ever leaves this process.
 *
 * On a machine without such a place the user can choose plain text. What was stored that way says so in its first byte.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { succeeds } from '../../common/lib/succeeds.ts'
import { systemKeyStore, type KeyStore } from './keyStore.ts'

export interface Secrets {
  isAvailable(): Promise<boolean>
  /** Where the key is kept, for the log. */
  readonly backend: string
  /** Rejects while secrets aren't available. */
  encrypt(text: string): Promise<Uint8Array>
  decrypt(bytes: Uint8Array): Promise<string>
  /** From now on texts are stored as they are. */
  usePlainText(): void
}

const PLAIN = 0
const ENCRYPTED = 1
const IV_BYTES = 12
const TAG_BYTES = 16
const KEY_BYTES = 32

/** `folder` is where the application keeps its own data. */
export function createSecrets(folder: string, store: KeyStore = systemKeyStore(folder)): Secrets {
  let plainText = false
  let key: Promise<Buffer> | undefined

  function loadKey(): Promise<Buffer> {
    key ??= readOrCreateKey(store).catch((error) => {
      // A key ring that is locked now may be open at the next try.
      key = undefined
      throw error
    })
    return key
  }

  return {
    isAvailable: async () => plainText || succeeds(loadKey()),
    get backend() {
      return plainText ? 'basic_text' : store.name
    },
    async encrypt(text) {
      if (plainText) return Buffer.concat([Buffer.of(PLAIN), Buffer.from(text)])
      const iv = randomBytes(IV_BYTES)
      const cipher = createCipheriv('aes-256-gcm', await loadKey(), iv)
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(ENCRYPTED), iv, cipher.getAuthTag(), content])
    },
    async decrypt(bytes) {
      const [kind] = bytes
      const rest = Buffer.from(bytes).subarray(1)
      if (kind === PLAIN) return rest.toString()
      if (kind !== ENCRYPTED || rest.length < IV_BYTES + TAG_BYTES) throw new Error('This is no stored secret')
      const decipher = createDecipheriv('aes-256-gcm', await loadKey(), rest.subarray(0, IV_BYTES))
      decipher.setAuthTag(rest.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
      return Buffer.concat([decipher.update(rest.subarray(IV_BYTES + TAG_BYTES)), decipher.final()]).toString()
    },
    usePlainText() {
      plainText = true
    },
  }
}

/** Secrets that end with this process. */
export function createMemorySecrets(): Secrets {
  let known: string | undefined
  return createSecrets('', {
    name: 'memory',
    read: async () => known,
    write: async (key) => {
      known = key
    },
  })
}

async function readOrCreateKey(store: KeyStore): Promise<Buffer> {
  const known = await store.read()
  if (known !== undefined) return Buffer.from(known, 'base64')
  const key = randomBytes(KEY_BYTES)
  await store.write(key.toString('base64'))
  return key
}
