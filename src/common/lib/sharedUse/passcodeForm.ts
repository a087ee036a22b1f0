/** Prefix, iteration count, salt and hash. It must pass a registry write as it is. */
const STORED_FORM = /^pbkdf2\$[1-9][0-9]{0,7}\$[A-Za-z0-9+/]+={0,2}\$[A-Za-z0-9+/]+={0,2}$/

export function isHashedDemoPasscode(stored: string): boolean {
  return STORED_FORM.test(stored)
}
