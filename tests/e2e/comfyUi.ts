/** The small ComfyUI that the application has started. */
import type { FakeComfyBehaviour } from '../fakes/comfyui/start.ts'
import type { App } from './app.ts'

/**
 * Asks the application anew on each call, so a poll sees the present status.
 */
export async function comfyUiOf({ hostApi }: App) {
  return (await hostApi.getServices()).find(({ serviceName }) => serviceName === 'comfyui-backend')!
}

/**
 * Talks to the fake directly, so ComfyUI must be listening already.
 */
export async function behave(app: App, change: FakeComfyBehaviour): Promise<void> {
  const { baseUrl } = await comfyUiOf(app)
  await fetch(`${baseUrl}/fake/behaviour`, { method: 'POST', body: JSON.stringify(change) })
}
