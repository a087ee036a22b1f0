/*
 * Runs the ComfyUI handlers against a fake service made of plain objects. The first test changes
 * the status between two calls of the same handlers, and the second gives them names that must be
 * refused and then a lookup that finds no service.
 */
import { expect, test, vi } from 'vitest'
import type { BackendStatus } from '../../common/types/services.ts'
import type { RequestContext } from '../../shell/types.ts'
import { buildComfyuiRegistry } from './comfyui.ts'

const context = {} as RequestContext
const id = { username: 'owner', repoName: 'nodes' }

test('the browser is let in with the secret of the present start', async () => {
  const openExternal = vi.fn()
  const baseUrl = 'http://127.0.0.1:49000'
  // The lookup below reads this variable anew at each call, so the change to 'running' reaches
  // handlers that were built earlier.
  let currentStatus: BackendStatus = 'starting'
  const service = { baseUrl, getLoopbackAuthToken: () => 'a&b', customNodes: {} as never }
  const rows = buildComfyuiRegistry({ comfyUi: () => ({ ...service, currentStatus }), openExternal })
  expect(await rows['comfyui:openInBrowser'](context)).toMatchObject({ error: 'ComfyUI is not running' })
  currentStatus = 'running'
  expect(await rows['comfyui:openInBrowser'](context)).toEqual({ success: true })
  // The token's `&` must arrive as `%26`; unescaped, the token would end after `a`.
  expect(openExternal.mock.calls).toEqual([['http://127.0.0.1:49000/zmbx/launch?launch_token=a%26b']])
})

test('a bad name is refused before anybody looks for ComfyUI', async () => {
  const comfyUi = vi.fn()
  const rows = buildComfyuiRegistry({ comfyUi, openExternal: vi.fn() })
  await expect(rows['comfyui:downloadCustomNode'](context, { ...id, repoName: '..' })).rejects.toThrow(
    'Invalid custom node repository name',
  )
  await expect(rows['comfyui:uninstallCustomNode'](context, { ...id, gitRef: '-b' })).rejects.toThrow(
    'Invalid custom node git ref',
  )
  // This must stand before the next two calls, which do look for the service and get undefined
  // from the bare mock.
  expect(comfyUi).not.toHaveBeenCalled()
  await expect(rows['comfyui:isCustomNodeInstalled'](context, id)).rejects.toThrow('ComfyUI backend service not found')
  expect(await rows['comfyui:openInBrowser'](context)).toMatchObject({ error: 'ComfyUI backend service not found' })
})
