/*
 * Follows spans from the calls that describe work to the events that the host receives. The module
 * keeps its active flag and its span counter between calls, so the steps of this one test build on
 * each other and their order matters.
 */
import { expect, test, vi } from 'vitest'
import { fakeHostApi } from '../testing/hostApi.ts'
import { initLaminarTelemetry, startTraceSpan, withTraceSpan } from './tracing.ts'

test('work is described only while somebody traces, and fails as it would without', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  const config = { projectApiKey: 'k', baseUrl: 'http://a', httpPort: 8000, grpcPort: 8001, maxChars: 1 }
  // The first start finds no configuration and leaves tracing off; the second one turns it on.
  const getLaminarConfig = vi.fn().mockResolvedValueOnce(null).mockResolvedValue(config)
  const { callsOf } = fakeHostApi({ getLaminarConfig })
  const told = () => callsOf('laminarTelemetryEvent').map(([name, event]) => [name, JSON.parse(event)])
  await initLaminarTelemetry()
  expect(await withTraceSpan('models.download', async () => 5)).toBe(5)
  expect(told()).toEqual([])

  await initLaminarTelemetry()
  const attributes = { 'zmbx.models': 'a/b' }
  const failing = withTraceSpan('models.download', () => Promise.reject(new Error('Offline')), { attributes })
  await expect(failing).rejects.toThrow('Offline')
  // JSON leaves out the function, and the reference to itself becomes `[circular]` instead of
  // making the event fail.
  const loop: Record<string, unknown> = { call() {} }
  loop.self = loop
  const span = startTraceSpan('run', { input: loop, parentId: 'r1' })
  span.setAttributes({ steps: 2 })
  span.setAttributes({ steps: 4 })
  span.end({ output: { images: 2 } })
  span.end({ error: 'Too late' })
  // The untraced download used up no id, so counting starts at `r1`. Later attributes replace
  // earlier ones, and the second end of `r2` sends nothing.
  expect(told()).toEqual([
    ['zmbxSpanStart', { id: 'r1', name: 'models.download', attributes }],
    ['zmbxSpanEnd', { id: 'r1', error: 'Offline' }],
    ['zmbxSpanStart', { id: 'r2', name: 'run', input: { self: '[circular]' }, parentId: 'r1' }],
    ['zmbxSpanEnd', { id: 'r2', attributes: { steps: 4 }, output: { images: 2 } }],
  ])
})
