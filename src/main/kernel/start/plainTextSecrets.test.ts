import { expect, test } from 'vitest'
import { createMemorySecrets, createSecrets } from '../../../shell/system/secrets.ts'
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

test('a key ring that is back encrypts again, whatever was allowed without it', async () => {
  const secrets = createMemorySecrets()
  await applyLinuxPlaintextStorageOptIn(secrets, { allowPlaintextSecretStorage: true }, { warn: () => {} }, 'linux')
  expect(Buffer.from(await secrets.encrypt('secret')).includes('secret')).toBe(false)
})
