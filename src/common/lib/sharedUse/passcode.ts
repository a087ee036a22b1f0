/**
 * The Admin Passcode, as a salted hash that takes a moment to try. Both processes check it: the window to answer the
 * user, the main process because the window can be talked into anything.
 */
import { bytesToBase64 } from '../base64.ts'
import { isHashedDemoPasscode } from './passcodeForm.ts'

const PREFIX = 'pbkdf2$'
const ITERATIONS = 600_000
const SALT_BYTES = 16
const HASH_BYTES = 32

/** Differs at every call, as each draws its own salt. */
export async function hashDemoPasscode(passcode: string): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(SALT_BYTES))
  const hash = await derive(passcode, salt, ITERATIONS)
  return `${PREFIX}${ITERATIONS}$${bytesToBase64(salt)}$${bytesToBase64(hash)}`
}

/** A stored value that can't be right matches nothing. */
export async function verifyDemoPasscode(entered: string, stored: string): Promise<boolean> {
  // An administrator has typed it into a file or a policy by hand.
  if (!stored.startsWith(PREFIX)) return entered === stored
  if (!isHashedDemoPasscode(stored)) return false
  const [iterations, saltText, hashText] = stored.slice(PREFIX.length).split('$')
  const [salt, hash] = [decode(saltText), decode(hashText)]
  if (!salt || hash?.length !== HASH_BYTES) return false
  const derived = await derive(entered, salt, Number(iterations))
  // All bytes every time: how long it takes tells nothing.
  return derived.reduce((difference, byte, at) => difference | (byte ^ hash[at]), 0) === 0
}

async function derive(passcode: string, salt: Uint8Array<ArrayBuffer>, iterations: number): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(passcode), 'PBKDF2', false, ['deriveBits'])
  return new Uint8Array(
    await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, key, HASH_BYTES * 8),
  )
}

function decode(base64: string): Uint8Array<ArrayBuffer> | null {
  try {
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  } catch {
    return null
  }
}
