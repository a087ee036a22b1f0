/** A whole day in one run of the application, from set-up to the question at closing: what falls between the subsystems. */
import { chmod, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ComfyUiPreset } from '../../src/common/types/preset.ts'
import { comfyRepositories, fakePython } from '../fakes/comfyui/install.ts'
import { startHub, type FakeHub, type FakeRepository } from '../fakes/hub/hub.ts'
import { startReleaseServer, type ReleaseServer } from '../fakes/releaseServer.ts'
import { speechEnvironment } from '../fakes/speechEngines/install.ts'
import { writeTree } from '../fakes/tree.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { startApp, type App } from './app.ts'
import { paintOver } from './maskEditor.ts'

const presets = join(import.meta.dirname, '../../modes/base/presets')

let app: App
let page: Page
let hub: FakeHub
let releases: ReleaseServer

beforeAll(async () => {
  hub = await startHub({
    'unsloth/Qwen3.5-9B-GGUF': { files: { 'Qwen3.5-9B-Q4_K_M.gguf': 2_000_000, 'mmproj-F16.gguf': '{}' } },
    ...(await repositoriesOf('draft-image', 'inpaint')),
  })
  releases = await startReleaseServer()
  const env: Record<string, string> = { ...speechEnvironment, ZMBX_CODE_HOST: releases.url }
  app = await startApp({
    fresh: true,
    env,
    async prepare({ home, resources }) {
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ huggingfaceEndpoint: hub.url }))
      installFakeUv(resources).behave({ python: { ComfyUI: fakePython } })
      const host = comfyRepositories(join(home, 'host'))
      const programs = writeTree(join(home, 'programs'), {
        // The system's packages are all there.
        'dpkg-query': '#!/bin/sh\necho installed\n',
        // Archives come from the code host by itself, repositories out of this folder.
        '../.gitconfig': `[url "${host}/"]\n\tinsteadOf = ${releases.url}/\n`,
      })
      await chmod(join(programs, 'dpkg-query'), 0o755)
      env.PATH = `${programs}:${process.env.PATH}`
    },
  })
  page = app.page
})
afterAll(async () => {
  await app?.stop()
  hub?.stop()
  releases?.stop()
})

/** Where the models of these shipped presets come from. */
async function repositoriesOf(...names: string[]): Promise<Record<string, FakeRepository>> {
  const repositories: Record<string, FakeRepository> = {}
  for (const name of names) {
    const { requiredModels = [] } = JSON.parse(await readFile(join(presets, `${name}.json`), 'utf8')) as ComfyUiPreset
    for (const { model } of requiredModels) {
      const [owner, repository, ...path] = model.split('/')
      const { files } = (repositories[`${owner}/${repository}`] ??= { files: {} })
      files[path.join('/')] = 1_000_000
    }
  }
  return repositories
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = () => page.getByRole('textbox', { name: 'Prompt', exact: true })
const consent = () => page.getByRole('dialog', { name: 'Model download' })
const newest = () => page.getByRole('article', { name: 'Assistant response' }).last()

async function ask(...lines: string[]) {
  await field().fill(lines.join('\n'))
  await field().press('Enter')
}

async function agreeToDownload() {
  await consent().getByRole('checkbox').check()
  await consent().getByRole('button', { name: 'Confirm' }).click()
}

/** What the model server has been sent last, as text. */
async function lastRequest(): Promise<{ tools?: { function: { name: string } }[]; messages: unknown[] }> {
  const services = await app.hostApi.getServices()
  const { baseUrl } = services.find(({ serviceName }) => serviceName === 'llamacpp-backend')!
  const requests = (await (await fetch(`${baseUrl}/fake/requests`)).json()) as { path: string; body: never }[]
  return requests.findLast(({ path }) => path.includes('chat'))!.body
}
const picturesMade = async () => (await readdir(app.folders.media)).filter((name) => name.endsWith('.png')).length
const toolsOf = ({ tools = [] }: Awaited<ReturnType<typeof lastRequest>>) => tools.map((tool) => tool.function.name)

test('everything is installed in one go', async () => {
  await button('Install & Continue').click()
  await field().waitFor()
})

test('the first chat fetches its model', async () => {
  await ask('Good morning')
  await agreeToDownload()
  await newest().getByText('You said: Good morning').waitFor()
  expect(toolsOf(await lastRequest())).toContain('media')
})

test('the chat makes a picture, which is painted over', async () => {
  const request = '!call comfyUI {"workflow":"Draft Image","prompt":"a lion"}\n!then\n!say One lion.'
  await ask(`!call media ${JSON.stringify({ request })}`)
  await agreeToDownload()
  // Its model has no eyes yet.
  await newest().getByText('You said: Here is the generated image to inspect:').waitFor()
  await newest().getByRole('img', { name: 'Generated result' }).waitFor()

  await button('Post To Image Edit Mode').click()
  await button('Image Edit').hover()
  await button('Inpaint').click()
  await button('Image Edit Settings').click()
  await button('Open Mask Editor').click()
  await paintOver(page)
  await ask('A dragon')
  await agreeToDownload()
  await expect.poll(picturesMade).toBe(2)
})
