/** What an application holds while it runs, and what is left of it afterwards. */
import { execFileSync } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import type { App, AppFolders } from './app.ts'

/** The processes that work in the application's folders, with their ids: each has them in its command or its variables. */
export function processesOf({ home }: AppFolders): string[] {
  const all = execFileSync('ps', ['axeww', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: 1e9 }).split('\n')
  return all.filter((line) => line.includes(home) && !line.includes('<defunct>')).map((line) => line.trim())
}

export async function waitUntilGone(folders: AppFolders): Promise<string[]> {
  for (let left = 300; left > 0 && processesOf(folders).length > 0; left--) await delay(50)
  return processesOf(folders)
}

/** For the environment of an application whose memory is asked for. */
export const inspectable = { NODE_OPTIONS: '--inspect-port=0' }

/** The bytes that the main process can't do without. */
export async function heldMemory(app: App): Promise<number> {
  app.process.kill('SIGUSR1')
  await app.printed('For help, see: https://nodejs.org')
  const [address] = /ws:\S+/.exec(app.output())!
  const socket = new WebSocket(address)
  await new Promise((resolve) => socket.addEventListener('open', resolve))
  const ask = (method: string, params = {}) =>
    new Promise<{ result: { result: { value: NodeJS.MemoryUsage } } }>((resolve) => {
      socket.addEventListener('message', ({ data }) => resolve(JSON.parse(data)), { once: true })
      socket.send(JSON.stringify({ id: 1, method, params }))
    })
  await ask('HeapProfiler.collectGarbage')
  const { result } = await ask('Runtime.evaluate', { expression: 'process.memoryUsage()', returnByValue: true })
  socket.close()
  const { heapUsed, external } = result.result.value
  return heapUsed + external
}
