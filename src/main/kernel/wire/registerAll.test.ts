/*
 * Checks which channels still reach their handlers while registerAll's lock is on. wire()
 * registers a handler for every row of CHANNELS, and the function it returns calls one channel and
 * tells whether its handler ran. The table pairs channels with the outcome expected under the
 * lock.
 */
import { expect, test } from 'vitest'
import { CHANNELS, type ChannelName } from '../../../common/types/manifest.ts'
import { createIpc } from '../../../shell/ipc.ts'
import { registerAll } from './registerAll.ts'

const context = { sender: {} as never }

/** Every channel, each with a handler that notes its call. */
function wire(isLocked: boolean) {
  const reached: string[] = []
  const ipc = createIpc(() => {})
  // Names come from CHANNELS at run time, so their types are lost; the cast lets the result pass
  // as either registry.
  const handlers = (kind: string) =>
    Object.fromEntries(
      Object.entries(CHANNELS)
        .filter(([, row]) => row.kind === kind)
        .map(([name]) => [name, () => reached.push(name)]),
    ) as never
  registerAll(ipc, () => isLocked, { invokes: handlers('invoke'), sends: handlers('send') })
  return async (channel: ChannelName) => {
    // A send has no answer to wait for. An invoke is awaited, so its handler has had its turn
    // before the list is read.
    if (CHANNELS[channel].kind === 'send') ipc.hear(context, channel, [])
    else await ipc.answer(context, 1, channel, [])
    return reached.includes(channel)
  }
}

test.each<[what: string, channel: ChannelName, isForVisitors: boolean]>([
  ['a program of one’s own as a tool server', 'mcp:addServer', false],
  ['another program for a tool server', 'mcp:updateServer', false],
  ['the file that names the programs', 'mcp:openConfig', false],
  ['program code for ComfyUI', 'comfyui:downloadCustomNode', false],
  ['packages for ComfyUI', 'comfyui:installPypiPackage', false],
  ['ComfyUI’s own page, which installs both', 'comfyui:openInBrowser', false],
  ['a component', 'setUpService', false],
  ['the machine’s settings', 'updateLocalSettings', false],
  ['the owner’s keys', 'cloudProvider:saveKey', false],
  ['the owner’s models', 'deleteModelPath', false],
  ['whether the owner’s phone is answered', 'channel:savePrefs', false],
  ['what needs no question any more', 'permissions:grant', false],
  ['the browser’s tools', 'openDevTools', false],
  ['a tool server of the owner', 'mcp:startServer', true],
  ['a component that is there', 'startService', true],
  ['a question', 'chat:submitTurn', true],
  ['a picture', 'artifact:run', true],
  ['the way out, which asks for the passcode itself', 'demoMode:leave', true],
])('a locked station and %s', async (_what, channel, isForVisitors) => {
  // Each wire() has its own list, so the two runs can't mix. The unlocked one must get through,
  // which shows that the lock alone made the difference.
  expect([await wire(true)(channel), await wire(false)(channel)]).toEqual([isForVisitors, true])
})
