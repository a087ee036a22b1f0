/** A computer on which the application finds the real programs, with the helpers of the tests that use them. */
import { copyFile, cp, mkdir } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { embeddingModel, packageSettings, pathOf } from './programs.ts'

/** An engine waits for its threads in busy loops: with more of them than free cores it is many times slower. */
const THREADS = availableParallelism() > 2 ? '2' : '1'
const engine = { LLAMA_ARG_THREADS: THREADS, LLAMA_ARG_N_PARALLEL: '1', OMP_WAIT_POLICY: 'PASSIVE' }
/** For what waits for a real model. */
export const PATIENCE_MS = 100_000

export async function environment(): Promise<Record<string, string>> {
  return { ...(await packageSettings()), ...engine }
}

/** Models by "maker/repository/file". */
export async function placeChatModel(resources: string, model: string, file: string): Promise<void> {
  await place(file, join(resources, 'models', 'LLM', 'ggufLLM', model.replace('/', '---')))
}

export async function placeEmbeddingModel(resources: string, model: string): Promise<void> {
  await place(embeddingModel, join(resources, 'models', 'LLM', 'embedding', 'llamaCPP', model.replace('/', '---')))
}

export async function placeUv(resources: string): Promise<void> {
  await cp(pathOf('uv'), join(resources, 'uv.exe'))
}

export async function placeLlamaServer(resources: string): Promise<void> {
  await place(pathOf('llamaServer'), join(resources, 'LlamaCPP', 'llama-cpp', 'llama-server'))
}

async function place(file: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true })
  await copyFile(file, target)
}

/** For chats, in their settings. */
export async function chooseModel(page: Page, label: string): Promise<void> {
  await page.getByRole('button', { name: 'Chat Settings', exact: true }).click()
  const settings = page.getByRole('complementary', { name: 'Chat Settings' })
  await settings.getByRole('button', { name: /^Model: / }).click()
  await page.getByRole('menuitemradio', { name: label }).click()
  await settings.getByRole('button', { name: `Model: ${label}` }).waitFor()
  await settings.getByRole('button', { name: 'Close' }).click()
}
