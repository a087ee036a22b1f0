/*
 * Checks how refused tools are found and left out, with a model server that is only a function in
 * memory. `send` passes a body through one sieve to that server, which refuses as the test's
 * callback decides. The sieve's memory, `told` and `asked` last for the whole test, so a later
 * `send` shows what an earlier one taught it.
 */
import { expect, test } from 'vitest'
import { ENGLISH } from '../../../common/lib/codedTexts.ts'
import { readReply } from './refusal.ts'
import { createToolSieve } from './refusedTools.ts'

const tool = (name: string, description = '') => ({ type: 'function', function: { name, description } })
const bodyOf = (...tools: object[]) =>
  JSON.stringify({ model: 'm', messages: [{ role: 'user', content: 'Hello' }], tools })
const GRAMMAR = { error: { code: 400, message: 'Failed to initialize samplers: failed to parse grammar' } }

/** A model server that refuses what `refuse` answers for. */
function world(refuse: (names: string[], body: string) => object | undefined) {
  const told: string[] = []
  const asked: string[][] = []
  const sendUsable = createToolSieve({
    originOfTool: async (name) => ({ tool: name, server: name.split('_')[0]! }),
    tellRefusedTool: ({ tool: name, server }) => void told.push(`${name} of ${server}`),
  })
  const server = async (body: string) => {
    const { tools = [] }: { tools?: ReturnType<typeof tool>[] } = JSON.parse(body)
    const names = tools.map(({ function: { name } }) => name)
    asked.push(names)
    const refusal = refuse(names, body)
    return readReply(body, Response.json(refusal ?? { answered: names }, { status: refusal ? 400 : 200 }))
  }
  // `shorten` changes the real request but not the probes. Without `isLocal` there is no probe,
  // and only the refusal's words can tell which tool it is.
  const send = async (body: string, isLocal = true, shorten = (usable: string) => usable) => {
    const { response } = await sendUsable('m', body, (all) => server(shorten(all)), isLocal ? server : undefined)
    return response.json()
  }
  return { send, told, asked }
}

test('tools that a local server refuses are found, named, and left out from then on', async () => {
  const { send, told, asked } = world((names) => (names.some((name) => name.endsWith('bad')) ? GRAMMAR : undefined))
  const body = bodyOf(...['a_1', 'a_bad', 'a_2', 'b_1', 'b_bad', 'b_2', 'b_3'].map((name) => tool(name)))
  expect(await send(body)).toEqual({ answered: ['a_1', 'a_2', 'b_1', 'b_2', 'b_3'] })
  expect(told).toEqual(['a_bad of a', 'b_bad of b'])
  // Forgets the first request, the halving probes and the repeat, so that what follows shows a
  // single request.
  asked.length = 0
  await send(body)
  expect(asked).toEqual([['a_1', 'a_2', 'b_1', 'b_2', 'b_3']])
  // Its server describes it anew.
  expect(await send(bodyOf(tool('a_bad', 'Better')))).toEqual({ answered: [] })
  // The memory compares whole tools as JSON, so another description gets a_bad sent, refused and
  // told once more.
  expect(told).toHaveLength(3)
})

test('a refused conversation costs no tool', async () => {
  // Probes ask 'Hi' instead of 'Hello', so they pass, and the search finds no tool to blame.
  const { send, told } = world((_names, body) => (body.includes('Hello') ? GRAMMAR : undefined))
  expect(await send(bodyOf(tool('a_1')))).toEqual(GRAMMAR)
  expect(told).toEqual([])
})

test.each([
  "Invalid schema for function 'a_2': array schema missing items",
  'tools.1.custom.input_schema: JSON schema is invalid',
])('a provider says which: %s', async (message) => {
  const { send, told, asked } = world((names) => (names.includes('a_2') ? { error: { message } } : undefined))
  // Both messages point at a_2: one quotes its name, the other gives its place, counted from zero.
  expect(await send(bodyOf(tool('a_1'), tool('a_2'), tool('a_3')), false)).toEqual({ answered: ['a_1', 'a_3'] })
  expect([told, asked.length]).toEqual([['a_2 of a'], 2])
})

test('tools that fill the context are blamed, not the conversation', async () => {
  const error = { type: 'exceed_context_size_error', n_prompt_tokens: 40_000, n_ctx: 32_768 }
  const { send } = world(() => ({ error }))
  const full = JSON.parse(bodyOf(tool('mail_all', 'x'.repeat(9000)), tool('b_1')))
  // The page adds 45,000 letters that `shorten` takes out before the server sees them. Counted in,
  // they would bring the tools down to about 6,700 of the 40,000 tokens, far below the 26,214 (0.8
  // of 32,768) from which tools are blamed.
  const withPage = JSON.stringify({ ...full, messages: ['page '.repeat(9000)] })
  for (const asked of [send(JSON.stringify(full)), send(withPage, true, (all) => all.replaceAll('page ', ''))]) {
    await expect(asked).rejects.toMatchObject({
      coded: { code: 'answer/tools-too-long', values: { server: 'mail', size: 32_768 } },
    })
  }
  // Here the tool is under one percent of the body, so the refusal comes back as it was.
  const long = JSON.stringify({ ...JSON.parse(bodyOf(tool('b_1'))), messages: ['x'.repeat(9000)] })
  expect(await send(long)).toEqual({ error })
  expect(ENGLISH['answer/tools-too-long']).toContain('{server}')
})
