/**
 * What the window may do with the network. Its pages talk to the services on this computer directly, and those send no
 * cross-origin headers: they are added here. Nothing else is touched.
 */
import { isLoopbackUrl } from '../../../common/lib/isLoopbackUrl.ts'
import type { WebRequestPolicy } from '../../../shell/types.ts'

type ResponseHeaders = Record<string, string[]>

const ADDED_VALUES: [header: string, values: string[]][] = [
  ['Access-Control-Allow-Methods', ['GET', 'POST']],
  ['Access-Control-Allow-Headers', ['x-requested-with', 'Content-Type', 'Authorization', 'X-ZMBX-Auth']],
]

export const webRequestPolicy: WebRequestPolicy = {
  permissions: ['audioCapture', 'videoCapture', 'clipboardSanitizedWrite', 'loopbackNetwork'],
  requestHeaders({ headers }) {
    const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'origin')
    return { ...Object.fromEntries(others), Origin: '*' }
  },
  responseHeaders: ({ url, headers }) => (isLoopbackUrl(url) ? allowCrossOrigin(headers) : headers),
}

function allowCrossOrigin(headers: ResponseHeaders): ResponseHeaders {
  const joined = new Map<string, { name: string; value: string }>()
  for (const [name, values] of Object.entries(headers)) {
    const known = joined.get(name.toLowerCase())
    const value = values.join(', ')
    joined.set(name.toLowerCase(), known ? { ...known, value: `${known.value}, ${value}` } : { name, value })
  }
  const find = (name: string) => joined.get(name.toLowerCase())
  const set = (name: string, value: string) => void joined.set(name.toLowerCase(), { name, value })

  // A service that names an origin itself keeps it alone: browsers refuse a list.
  if (!find('Access-Control-Allow-Origin')) set('Access-Control-Allow-Origin', '*')
  for (const [name, values] of ADDED_VALUES) {
    for (const value of values) {
      const present = find(name)?.value
      if (!present) set(name, value)
      else if (!present.includes(value)) set(name, `${present}, ${value}`)
    }
  }
  return Object.fromEntries([...joined.values()].map(({ name, value }) => [name, [value]]))
}
