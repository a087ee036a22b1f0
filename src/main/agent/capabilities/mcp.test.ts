import { expect, test } from 'vitest'
import { createMcpCapability } from './mcp.ts'

const log = { info() {}, warn() {}, error() {} } as never

async function answerOf(answer: unknown) {
  const execute = async () => answer
  const getMcpServerTools = async () => [{ name: 'look', inputSchema: {}, execute }]
  const [tool] = (await createMcpCapability({ getMcpServerTools, log })('eyes').buildTools?.({} as never)) ?? []
  return tool!.execute('1', {}, undefined)
}

test('what a server answers comes as it is, but its pictures as pictures, and its failures as failures', async () => {
  const text = { type: 'text', text: 'A fox' }
  const image = { type: 'image', data: 'AAAA', mimeType: 'image/png' }
  expect(await answerOf({ content: [text] })).toMatchObject({
    content: [{ type: 'text', text: '{"content":[{"type":"text","text":"A fox"}]}' }],
  })
  expect(await answerOf({ content: [{ ...image, annotations: {} }, text] })).toMatchObject({
    content: [{ type: 'text', text: '{"content":[{"type":"text","text":"A fox"}]}' }, image],
  })
  await expect(answerOf({ isError: true, content: [text] })).rejects.toThrow('A fox')
})
