/*
 * Checks the stored form of the passcode and how an entry is compared with it. The fixture hash
 * comes from Node's own PBKDF2, so `verifyDemoPasscode` has to agree with a second implementation
 * and not just with `hashDemoPasscode`.
 */
import { pbkdf2Sync } from 'node:crypto'
import { expect, test } from 'vitest'
import { hashDemoPasscode, verifyDemoPasscode } from './passcode.ts'
import { isHashedDemoPasscode } from './passcodeForm.ts'

const salt = Buffer.from('sixteen bytes ok')
/**
 * The count of 1000 differs from the 600000 of new hashes and shows that the stored count is used.
 * The umlaut and the ß make both sides agree on UTF-8.
 */
const hash = pbkdf2Sync('Größe 1', salt, 1000, 32, 'sha256')
const stored = `pbkdf2$1000$${salt.toString('base64')}$${hash.toString('base64')}`

test('a new passcode is stored as a salted hash that only it opens', async () => {
  const [first, second] = await Promise.all([hashDemoPasscode('1234'), hashDemoPasscode('1234')])
  // In base64, 16 bytes of salt give 22 characters and two `=`, 32 bytes of hash give 43 and one.
  expect(first).toMatch(/^pbkdf2\$600000\$[\w+/]{22}==\$[\w+/]{43}=$/)
  expect([first === second, isHashedDemoPasscode(first)]).toEqual([false, true])
  expect(await Promise.all(['1234', '123', ''].map((entered) => verifyDemoPasscode(entered, first)))).toEqual([
    true,
    false,
    false,
  ])
})

test.each<[string, string, string, boolean]>([
  ['another iteration count keeps working', 'Größe 1', stored, true],
  ['letters count with their case', 'größe 1', stored, false],
  ['what was typed in by hand is compared as it stands', 'open sesame', 'open sesame', true],
  ['nothing is trimmed', 'open sesame ', 'open sesame', false],
  ['without a passcode only nothing fits', '', '', true],
])('%s', async (_, entered, value, fits) => {
  expect(await verifyDemoPasscode(entered, value)).toBe(fits)
})

const text = salt.toString('base64')
// Most rows fail the pattern. The salt `a` passes it but can't be decoded, and a 16-byte hash is
// too short.
test.each([
  'pbkdf2$',
  `pbkdf2$1000$${text}`,
  `pbkdf2$many$${text}$${text}`,
  `pbkdf2$0$${text}$${hash.toString('base64')}`,
  `pbkdf2$1000$a b!$${hash.toString('base64')}`,
  `pbkdf2$1000$a$${hash.toString('base64')}`,
  `pbkdf2$1000$${text}$${text}`,
  `${stored}$more`,
])('the damaged value %s opens with nothing, not even itself', async (value) => {
  // The prefix rules out the plain comparison, so entering the value itself doesn't match.
  expect(await Promise.all([value, 'Größe 1', ''].map((entered) => verifyDemoPasscode(entered, value)))).toEqual([
    false,
    false,
    false,
  ])
})
