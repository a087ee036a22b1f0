/**
 * Keeps two commands, in two terminals or after an impatient second click, from setting up this folder at the same time:
 * the second waits for the first. What it holds is no file but a name of the system's (an abstract socket, or a pipe on
 * Windows), so it is free the moment its process is gone. Plain JavaScript, for the Node.js that the machine has.
 */
import { createHash } from 'node:crypto'
import { createServer } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'

const folder = createHash('sha256')
  .update(import.meta.url)
  .digest('hex')
const name = `zembrix-set-up-${folder}`
const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`

/**
 * @param {() => unknown} work
 * @returns {Promise<void>}
 */
export async function oneAtATime(work) {
  let holder = await hold()
  if (!holder) console.log('Waiting for another command that sets up this folder…')
  while (!holder) {
    await delay(200)
    holder = await hold()
  }
  try {
    await work()
  } finally {
    holder.close()
  }
}

/** Nothing while another process holds the name. Where names can't be held, each command goes its own way. */
function hold() {
  const server = createServer()
  return new Promise((resolve) => {
    server.on('error', (error) => resolve(error.code === 'EADDRINUSE' ? undefined : server))
    server.listen(address, () => resolve(server))
  })
}
