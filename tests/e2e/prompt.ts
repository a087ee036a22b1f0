/** The prompt of the window: what a test types there, and which preset shall answer. */
import type { Page } from 'playwright-core'
import { vi } from 'vitest'
import type { App } from './app.ts'

export function promptField(page: Page) {
  return page.getByRole('textbox', { name: 'Prompt', exact: true })
}

export async function ask(page: Page, ...lines: string[]): Promise<void> {
  await promptField(page).fill(lines.join('\n'))
  await promptField(page).press('Enter')
}

/** The same, until nothing more comes. */
export async function askAndWait(page: Page, ...lines: string[]): Promise<void> {
  await ask(page, ...lines)
  // From the key on, and until the answer has ended, there is another button in its place.
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
}

/** By the keyboard: a page that is still filling moves the buttons away from a resting pointer. */
export async function choosePreset(page: Page, mode: string, name: string): Promise<void> {
  const presets = page.getByRole('toolbar', { name: `${mode} presets`, exact: true })
  // A button that went with its click leaves the keyboard to the prompt, a moment later: the key may go there as well.
  await vi.waitUntil(
    async () => {
      await page.getByRole('button', { name: mode, exact: true }).press('ArrowUp')
      return presets.isVisible()
    },
    { timeout: 20_000 },
  )
  await presets.getByRole('button', { name, exact: true }).click()
}

interface ChatRequest {
  messages: object[]
  tools?: { function: { name: string } }[]
}

/** What the model server was given last. */
export async function lastRequest({ hostApi }: App): Promise<ChatRequest> {
  const services = await hostApi.getServices()
  const { baseUrl } = services.find(({ serviceName }) => serviceName === 'llamacpp-backend')!
  const requests = (await (await fetch(`${baseUrl}/fake/requests`)).json()) as { path: string; body: ChatRequest }[]
  return requests.findLast(({ path }) => path.includes('chat'))!.body
}
