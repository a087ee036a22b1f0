import { expect, test } from 'vitest'
import { parseNameHasOwnerReply, shouldForceBasicPasswordStore } from './linuxPasswordStore.ts'

const bare = {
  platform: 'linux',
  currentDesktop: 'ubuntu:GNOME',
  passwordStoreChosen: false,
  reply: '(false,)\n',
} as const
test.each([
  [bare, true],
  [{ ...bare, currentDesktop: 'XFCE', reply: 'b false' }, true],
  [{ ...bare, currentDesktop: 'X-Cinnamon', reply: '' }, true],
  [{ ...bare, reply: '(true,)\n' }, false],
  [{ ...bare, reply: 'b true\n' }, false],
  [{ ...bare, currentDesktop: 'KDE' }, false],
  [{ ...bare, currentDesktop: 'Hyprland' }, false],
  [{ ...bare, currentDesktop: undefined }, false],
  [{ ...bare, passwordStoreChosen: true }, false],
  [{ ...bare, platform: 'win32' as const }, false],
])('%j forces the basic password store: %s', ({ reply, ...facts }, forced) => {
  const hasSecretService = () => parseNameHasOwnerReply(reply)
  expect(shouldForceBasicPasswordStore({ ...facts, hasSecretService })).toBe(forced)
})
