/**
 * A tracing service that takes spans as the OpenTelemetry protocol sends them, and tells them as a tree. Of the messages it
 * reads only what traces of ours hold.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gunzipSync } from 'node:zlib'

interface CollectedSpan {
  id: string
  parentId: string
  traceId: string
  name: string
  attributes: Record<string, string | number | boolean>
  error?: string
}

export interface TraceCollector {
  port: number
  spans: CollectedSpan[]
  keys: Set<string | undefined>
  /** One line a span, indented below its parent, in the order in which they began. */
  tree(): string[]
  stop(): Promise<void>
}

export async function startTraceCollector(): Promise<TraceCollector> {
  // Handed out as spans without a copy, so the caller's array grows with each request. The start
  // time stays beside each span for sorting.
  const found: (CollectedSpan & { start: bigint })[] = []
  const keys = new Set<string | undefined>()
  const server = createServer(async (request, response) => {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part as Buffer)
    const body = Buffer.concat(parts)
    keys.add(request.headers.authorization)
    if (request.url === '/v1/traces') {
      found.push(...readRequest(request.headers['content-encoding'] === 'gzip' ? gunzipSync(body) : body))
    }
    response.writeHead(200, { 'Content-Type': 'application/x-protobuf' }).end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  // Calls itself with each span's id to list its children. A span whose parent was not received is
  // missing from the tree, though it is in spans.
  function below(parentId: string, depth: number): string[] {
    return found
      .filter((span) => span.parentId === parentId)
      .sort((a, b) => Number(a.start - b.start))
      .flatMap(({ id, name, error }) => [
        `${'  '.repeat(depth)}${name}${error === undefined ? '' : ` (${error})`}`,
        ...below(id, depth + 1),
      ])
  }
  return {
    port: (server.address() as AddressInfo).port,
    spans: found,
    keys,
    // A root span has no parent field, which is read as empty bytes and so as the id ''.
    tree: () => below('', 0),
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

type Fields = Map<number, (Buffer | bigint)[]>

/** The fields of one message by their numbers: texts and messages as bytes, figures as they are. */
function readMessage(bytes: Buffer): Fields {
  const fields: Fields = new Map()
  let at = 0
  // Reads from the shared position and moves it on. Each byte holds seven bits, lowest group
  // first, and a value of 128 or more means another follows: 172, 2 gives 44 + (2 << 7) = 300.
  const varint = () => {
    let value = 0n
    for (let shift = 0n; ; shift += 7n) {
      const byte = bytes[at++]
      value |= BigInt(byte & 127) << shift
      if (byte < 128) return value
    }
  }
  while (at < bytes.length) {
    const key = Number(varint())
    // The key packs both: 42 is field 5 of kind 2, a span's name.
    const [number, kind] = [key >> 3, key & 7]
    let value: Buffer | bigint
    if (kind === 0) value = varint()
    else {
      // Kind 2 states its length first, kind 1 has eight bytes, and the rest are taken as four.
      // The start is read before the assignment moves the position to the end.
      const length = kind === 2 ? Number(varint()) : kind === 1 ? 8 : 4
      value = bytes.subarray(at, (at += length))
    }
    // A field may occur many times, as spans do, so values are collected in order.
    fields.set(number, [...(fields.get(number) ?? []), value])
  }
  return fields
}

const messages = (fields: Fields, number: number) =>
  (fields.get(number) ?? []).filter((value) => typeof value !== 'bigint').map(readMessage)
/**
 * The first value, or no bytes when the field is missing, so text gives '' then.
 */
const bytes = (fields: Fields, number: number) => {
  const value = fields.get(number)?.[0]
  return typeof value === 'object' ? value : Buffer.alloc(0)
}
const text = (fields: Fields, number: number) => bytes(fields, number).toString()

/**
 * Descends from resources to scopes to their spans, and drops what the outer levels say besides.
 */
function readRequest(body: Buffer) {
  return messages(readMessage(body), 1)
    .flatMap((resource) => messages(resource, 2))
    .flatMap((scope) => messages(scope, 2))
    .map((span) => {
      // A span may come without a status. Only code 2 adds an error, which is '' when the status
      // has no message; otherwise the key stays absent.
      const [status] = messages(span, 15)
      return {
        traceId: bytes(span, 1).toString('hex'),
        id: bytes(span, 2).toString('hex'),
        parentId: bytes(span, 4).toString('hex'),
        name: text(span, 5),
        start: bytes(span, 7).readBigUInt64LE(),
        attributes: Object.fromEntries(
          messages(span, 9).map((entry) => [text(entry, 1), readValue(messages(entry, 2)[0])]),
        ),
        ...(status?.get(3)?.[0] === 2n && { error: text(status, 2) }),
      }
    })
}

/**
 * The field that is present decides the type: 2 boolean, 3 integer, 4 double, else text from field
 * 1.
 */
function readValue(value: Fields): string | number | boolean {
  if (value.has(2)) return value.get(2)![0] === 1n
  if (value.has(3)) return Number(value.get(3)![0])
  return value.has(4) ? bytes(value, 4).readDoubleLE() : text(value, 1)
}
