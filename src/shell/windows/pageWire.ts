/**
 * The main process's half of the bridge to one window's page. Only the application's own document in the window's main
 * frame is heard. What is said to the page in one turn of the event loop, or while the page still takes in what came
 * before, crosses together and in order; what was meant for a document that is gone is dropped with it.
 */
import { setImmediate as letOthersIn } from 'node:timers/promises'
import { decodeWire, encodeWire, encodeWireInSteps } from '../../common/lib/wireCodec.ts'
import type { DevToolsSession } from '../browser/devTools.ts'
import { MESSAGE_SEPARATOR, pieceEnd, type FromPage, type PageSetup, type ToPage } from '../page/messages.ts'

/** The document that a message came from. What is told to it never reaches its successor. */
export interface PageDocument {
  tell(message: ToPage): void
  /** The path on disk of a file that the document holds, or nothing when it has none. */
  filePath(id: number): Promise<string>
}

interface PageWireOptions {
  page: DevToolsSession
  /** The window's main frame. */
  frameId: string
  setup: PageSetup
  script: string
  receive(message: FromPage, from: PageDocument): void
  /** The answers to the setup's first questions, for each document anew. */
  firstAnswers(): Promise<ToPage>[]
}

/** A long message crosses twice as fast in small pieces as in large ones, and holds nobody up here. */
const PIECE_LENGTH = 128 * 1024

interface PageWire {
  /** Documents that arrive before it settles may miss the bridge: their process learns of it late. */
  ready: Promise<unknown>
  /** Says it to the document that is there now, if there is one. */
  tell(message: ToPage): void
}

export function connectPage({ page, frameId, setup, script, receive, firstAnswers }: PageWireOptions): PageWire {
  /** `arrived`: the pieces of a long text that isn't whole yet. */
  let current: { context: number; document: PageDocument; arrived: string } | undefined

  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== frameId || !context.auxData.isDefault) return
    current = undefined
    if (context.origin !== setup.origin) return
    const document = meetDocument(page, setup.handover, context.uniqueId)
    current = { context: context.id, document, arrived: '' }
    for (const answer of firstAnswers()) void answer.then(document.tell)
  })
  page.on('Runtime.executionContextsCleared', () => {
    current = undefined
  })
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== setup.binding || executionContextId !== current?.context) return
    const { document, arrived } = current
    if (payload.endsWith(MESSAGE_SEPARATOR)) {
      current.arrived += payload.slice(0, -1)
      return
    }
    current.arrived = ''
    for (const text of (arrived + payload).split(MESSAGE_SEPARATOR)) receive(decodeWire(text) as FromPage, document)
  })
  const ready = Promise.all([
    page.send('Runtime.addBinding', { name: setup.binding }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(() => { const pageSetup = ${JSON.stringify(setup)};\n${script}\n})()`,
    }),
  ])
  // A window that ends at once needs no bridge.
  ready.catch(() => {})
  return { ready, tell: (message) => current?.document.tell(message) }
}

function meetDocument(page: DevToolsSession, handover: string, uniqueContextId: string): PageDocument {
  /** Encoded messages, some of them still in the making. */
  let queue: Iterable<string>[] = []
  let talking = true
  /** The browser's name for what the document's script hands over. */
  let objectId: string | undefined

  async function meet() {
    // The browser asks before it closes a page only when the page was used; `userGesture` counts as use.
    const { result } = await page.send('Runtime.evaluate', {
      expression: takeShellSide(handover),
      uniqueContextId,
      userGesture: true,
    })
    objectId = result.objectId
    await talk()
  }

  async function talk() {
    while (queue.length > 0) {
      const batch = queue
      queue = []
      let last: Promise<unknown> = Promise.resolve()
      for (const { piece, isLast } of cutToPieces(joinMessages(batch), PIECE_LENGTH)) {
        last = cross(piece, isLast)
        if (!isLast) await letOthersIn()
      }
      await last
    }
    talking = false
  }

  function cross(piece: string, isLast: boolean): Promise<unknown> {
    const taken = page.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: 'function(piece, isLast) { this.receive(piece, isLast) }',
      arguments: [{ value: piece }, { value: isLast }],
    })
    // Only the last piece is waited for, and it fails with the others.
    taken.catch(ignoreEnd)
    return taken
  }

  /** Talking fails when the document is gone. Then nobody is left to hear the rest. */
  const ignoreEnd = () => {}

  meet().catch(ignoreEnd)
  return {
    tell(message) {
      // A handler is done with what it answers; what is pushed may change any moment.
      queue.push(message[0] === 'answer' ? encodeAnswer(message) : [encodeWire(message)])
      if (talking) return
      talking = true
      setImmediate(() => talk().catch(ignoreEnd))
    },
    async filePath(id) {
      const { result } = await page.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: 'function(id) { return this.file(id) }',
        arguments: [{ value: id }],
      })
      if (!result.objectId) return ''
      const { path } = await page.send('DOM.getFileInfo', { objectId: result.objectId })
      page.tell('Runtime.releaseObject', { objectId: result.objectId })
      return path
    },
  }
}

/** Somebody waits for it, so what can't be told, such as a value that nests without end, becomes a failure. */
function* encodeAnswer(message: Extract<ToPage, ['answer', ...unknown[]]>): Generator<string> {
  let begun = false
  try {
    for (const part of encodeWireInSteps(message)) {
      yield part
      begun = true
    }
  } catch (error) {
    // What has crossed of it ends here, and the page reports it.
    if (begun) yield MESSAGE_SEPARATOR
    yield encodeWire(['failure', message[1], `The answer can't be told: ${error}`, undefined])
  }
}

function* joinMessages(messages: Iterable<string>[]): Generator<string> {
  for (const [position, message] of messages.entries()) {
    if (position > 0) yield MESSAGE_SEPARATOR
    yield* message
  }
}

/** Never cuts between the two halves of a character. */
function* cutToPieces(texts: Iterable<string>, length: number): Generator<{ piece: string; isLast: boolean }> {
  let rest = ''
  for (const text of texts) {
    rest += text
    while (rest.length > length) {
      const end = pieceEnd(rest, length)
      yield { piece: rest.slice(0, end), isLast: false }
      rest = rest.slice(end)
    }
  }
  yield { piece: rest, isLast: true }
}

function takeShellSide(handover: string): string {
  return `(() => { const event = new Event(${JSON.stringify(handover)}); dispatchEvent(event); return event.shellSide })()`
}
