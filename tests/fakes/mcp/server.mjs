/**
 * An MCP server that misbehaves on demand, over its input and output, or over HTTP when it gets `--port=N` (0: any free
 * one, printed). What it does wrong stands in its arguments:
 * --silent never answers anything; --crash ends at once with a last word; --pages=N lists one tool a page, N times or,
 * with 0, for ever; --tools=N lists that many; --late=MS answers every list late; --stubborn doesn't end with its input.
 * Its tools: `echo` answers its arguments, `flood` answers millions of letters, `exit` ends the server in the middle of the call, `hang` never answers,
 * `add_tool` offers one more tool and says so, `where` answers the folder it runs in.
 */
import { createServer } from 'node:http'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'

const { values: options } = parseArgs({
  options: {
    silent: { type: 'boolean' },
    crash: { type: 'boolean' },
    stubborn: { type: 'boolean' },
    pages: { type: 'string' },
    tools: { type: 'string', default: '0' },
    late: { type: 'string', default: '0' },
    port: { type: 'string' },
  },
})

const schema = { type: 'object', properties: { text: { type: 'string' } } }
const tools = [
  'echo',
  'flood',
  'exit',
  'hang',
  'add_tool',
  'where',
  ...Array.from({ length: Number(options.tools) }, (_, i) => `tool_${i}`),
].map((name) => ({ name, description: `The tool ${name}`, inputSchema: schema }))

if (options.crash) {
  console.error('No calendar at ~/club.ics')
  process.exit(3)
}
if (options.stubborn) {
  process.on('SIGTERM', () => {})
  setInterval(() => {}, 1000)
}

const methods = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: { listChanged: true } },
    serverInfo: { name: 'misbehaving', version: '1' },
  }),
  ping: () => ({}),
  'tools/list': ({ cursor }) => {
    if (options.pages === undefined) return { tools }
    const page = Number(cursor ?? 0) + 1
    const isLast = page === Number(options.pages)
    return { tools: [{ ...tools[0], name: `page_${page}` }], ...(!isLast && { nextCursor: String(page) }) }
  },
  'tools/call': ({ name, arguments: args }, notify) => {
    if (name === 'exit') process.exit(1)
    if (name === 'flood') return { content: [{ type: 'text', text: 'x'.repeat(2_000_000) }] }
    if (name === 'where') return { content: [{ type: 'text', text: process.cwd() }] }
    if (name === 'hang') return new Promise(() => {})
    if (name === 'add_tool') {
      tools.push({ name: 'added', inputSchema: schema })
      notify({ method: 'notifications/tools/list_changed' })
    }
    return { content: [{ type: 'text', text: JSON.stringify(args) }] }
  },
}

async function answer({ id, method, params = {} }, notify) {
  if (id === undefined || options.silent) return undefined
  if (method === 'tools/list') await new Promise((resolve) => setTimeout(resolve, Number(options.late)))
  const known = methods[method]
  if (!known) return { jsonrpc: '2.0', id, error: { code: -32601, message: `Unknown method ${method}` } }
  return { jsonrpc: '2.0', id, result: await known(params, notify) }
}

if (options.port === undefined) {
  const write = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const reply = await answer(JSON.parse(line), write)
    if (reply) write(reply)
  })
} else {
  const server = createServer(async (request, response) => {
    if (request.method !== 'POST') return response.writeHead(405).end()
    let body = ''
    for await (const chunk of request) body += chunk
    const reply = await answer(JSON.parse(body), () => {})
    if (!reply) return response.writeHead(202).end()
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(reply))
  })
  server.listen(Number(options.port), '127.0.0.1', () => console.log(server.address().port))
}
