/*
 * Applies the plaintext opt-in to secrets whose key ring fails at every read, and checks for each
 * platform and choice whether storage becomes available and what the log is told.
 */
import { expect, test } from 'vitest'
import { createSecrets } from '../../shell/system/secrets.ts'
import { applyLinuxPlaintextStorageOptIn } from './plainTextSecrets.ts'

const noKeyRing = {
  name: 'none',
  read: async () => {
    throw new Error('No key ring')
  },
  write: async () => {},
}

test.each([
  { platform: 'linux', allowed: true, available: true, warned: /none.*not encrypted/ },
  { platform: 'linux', allowed: false, available: false, warned: /none.*stays disabled until the user opts in/ },
  { platform: 'win32', allowed: true, available: false, warned: /^$/ },
] as const)('no key ring on $platform, allowed: $allowed', async ({ platform, allowed, available, warned }) => {
  const secrets = createSecrets('', noKeyRing)
  // Stays empty unless something is warned, which is what the pattern `/^$/` of the win32 case
  // demands.
  let warning = ''
  const log = {
    warn: (text: string) => {
      warning = text
    },
  }
  await applyLinuxPlaintextStorageOptIn(secrets, { allowPlaintextSecretStorage: allowed }, log, platform)

  expect(await secrets.isAvailable()).toBe(available)
  expect(warning).toMatch(warned)
})
