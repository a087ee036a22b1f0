/** A connection to the X server, with promises. Loaded only where there is one. */
import type { XClient } from 'x11'

export interface X11Display {
  client: XClient
  root: number
  keycodes: { first: number; count: number }
  atom(name: string): Promise<number>
  /** The raw value of a window's property; empty when it has none. */
  property(window: number, name: string): Promise<Buffer>
  close(): void
}

const ANY_TYPE = 0
/** In units of four bytes. */
const LONGEST_PROPERTY = 64 * 1024

export async function connectX11(): Promise<X11Display> {
  const { default: x11 } = await import('x11')
  const display = await ask<Parameters<Parameters<typeof x11.createClient>[1]>[1]>((done) => {
    x11.createClient({ shm: false }, done)
  })
  const { client, screen, min_keycode: first, max_keycode: last } = display
  // Windows that are asked about may be gone by then; whoever asked hears of it in the answer.
  client.on('error', () => {})
  const atom = (name: string) => ask<number>((done) => client.InternAtom(false, name, done))
  return {
    client,
    atom,
    root: screen[0].root,
    keycodes: { first, count: last - first + 1 },
    async property(window, name) {
      const id = await atom(name)
      return (
        await ask<{ data: Buffer }>((done) => {
          client.GetProperty(0, window, id, ANY_TYPE, 0, LONGEST_PROPERTY, done)
        })
      ).data
    },
    close: () => client.close(),
  }
}

/** The connection ends with the work. */
export async function connected<Answer>(work: (display: X11Display) => Promise<Answer>): Promise<Answer> {
  const display = await connectX11()
  try {
    return await work(display)
  } finally {
    display.close()
  }
}

type Request<Result> = (done: (error: Error | undefined | null, result: Result) => void) => void

export function ask<Result>(request: Request<Result>): Promise<Result> {
  return new Promise((resolve, reject) => request((error, result) => (error ? reject(error) : resolve(result))))
}
